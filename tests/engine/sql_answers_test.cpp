/*
 * Compares the engine's answers with those of sqlite3 on thousands of random statements. Author
 * writes each statement in two wordings, and the fixture fills the same tables in the engine and
 * in a script for sqlite3. The whole script runs first and its output is cut at separators; then
 * the engine executes its statements one by one in the same order. That order matters, because
 * some statements create, fill or empty the table "mine" that later ones read.
 */
#include <algorithm>
#include <random>
#include <sstream>

#include "base/sstring.h"
#include "engine/sql/ksql_query.h"
#include "engine/table_fixture.h"

namespace {

using std::string;
using Texts = std::vector<string>;

// A statement for the engine, and for sqlite3 where that needs other words.
struct Statement {
  string ours, theirs;
  // GetRows keeps the order of the lines only when this is set.
  bool hasOrder = false;

  void Add(const string& both) { Add(both, both); }
  void Add(const string& forUs, const string& forThem) {
    ours += forUs;
    theirs += forThem;
  }
};

// What statements can read, and its columns.
struct Source {
  string from;
  // Neither list may be empty, since Pick takes a remainder by its size.
  Texts numbers, texts;
};

// Writes statements at random, the same ones in each run.
class Author {
 public:
  // True once in oneIn calls on average, so Chance(2) is an even chance; zero is not allowed.
  bool Chance(unsigned oneIn) { return random() % oneIn == 0; }
  template <class Value>
  const Value& Pick(const std::vector<Value>& values) {
    return values[random() % values.size()];
  }

  // Joins one or more terms, going on with an even chance after each. "and" and "or" are mixed
  // without parentheses, so their precedence is tested too. Nesting stops at depth 3, which bounds
  // the recursion.
  string Condition(const Source& source, int depth = 0) {
    string text;
    do {
      if (!text.empty()) text += Chance(2) ? " and " : " or ";
      if (Chance(5)) text += "not ";
      text += depth < 3 && Chance(4) ? "(" + Condition(source, depth + 1) + ")" : Comparison(source);
    } while (Chance(2));
    return text;
  }

  Statement Select(const Source& source) {
    Statement statement;
    // Both helpers write everything up to the where or group by clause and return the names that
    // AddOrder may use.
    const Texts columns = Chance(3) ? AddGroups(statement, source) : AddRows(statement, source);
    if (Chance(3)) AddOrder(statement, columns);
    return statement;
  }

 private:
  const string& AnyColumn(const Source& source) { return Pick(Chance(3) ? source.texts : source.numbers); }
  const string& Number() { return Pick(numbers); }

  // Texts are compared only for equality, numbers also by size. Cases 6 and 7 fall to the default,
  // a column against a constant.
  string Comparison(const Source& source) {
    const string equality = Pick(equalities), any = Chance(2) ? equality : Pick(orders);
    switch (random() % 8) {
      case 0:
        return AnyColumn(source) + (Chance(2) ? " is null" : " is not null");
      case 1:
        return Pick(source.texts) + equality + Pick(source.texts);
      case 2:
      case 3:
        return Pick(source.texts) + equality + Pick(texts);
      case 4:
        return Pick(source.numbers) + any + Pick(source.numbers);
      case 5:
        // Constants stay unquoted here: with no column beside it, sqlite3 would compare a quoted
        // number as text.
        return Number() + any + (Chance(5) ? Number() : Pick(source.numbers));
      default:
        // A quoted number, as in n < '2', must still be compared as a number, which sqlite3 does
        // because the column is numeric.
        return Pick(source.numbers) + any + (Chance(4) ? "'" + Number() + "'" : Number());
    }
  }

  // They return what can stand in ORDER BY.
  Texts AddRows(Statement& statement, const Source& source) {
    Texts columns;
    do {
      // The count of columns so far keeps the names apart: name0, name1 and so on.
      const string column = AnyColumn(source), name = "name" + std::to_string(columns.size());
      const bool hasName = Chance(4);
      statement.Add((columns.empty() ? "select " : ", ") + column + (hasName ? " as " + name : ""));
      columns.push_back(hasName ? name : column);
    } while (Chance(2));
    // The constant column is not among the returned names. It is the same in each row, so rows
    // that are equal in the other columns stay equal.
    statement.Add((Chance(9) ? ", -7 as seven from " : " from ") + source.from);
    if (!Chance(5)) statement.Add(" where " + Condition(source));
    return columns;
  }

  Texts AddGroups(Statement& statement, const Source& source) {
    // May stay empty; then there is no group by, and the whole source forms one group.
    Texts keys;
    while (Chance(2)) keys.push_back(AnyColumn(source));
    Texts columns = keys;
    statement.Add("select ");
    for (const string& key : keys) statement.Add(key + ", ");
    do {
      // Keys count as well, so after two keys the first value is called value2.
      const string name = "value" + std::to_string(columns.size()), number = Pick(source.numbers);
      const string value = Pick<string>({"count(*)", "count(" + AnyColumn(source) + ")", "max(" + number + ")",
                                         "count(distinct " + AnyColumn(source) + ")", "min(" + number + ")"});
      // Each key has brought its own comma, so only the second and later values need one in front.
      if (columns.size() > keys.size()) statement.Add(", ");
      // With nothing but nulls to add, the engine is expected to answer 0 where sqlite3 answers
      // null, hence the coalesce.
      Chance(4) ? statement.Add("sum(" + number + ")", "coalesce(sum(" + number + "), 0)") : statement.Add(value);
      statement.Add(" as " + name);
      columns.push_back(name);
    } while (Chance(2));
    statement.Add(" from " + source.from);
    if (!Chance(4)) statement.Add(" where " + Condition(source));
    for (size_t i = 0; i < keys.size(); i++) statement.Add((i > 0 ? ", " : " group by ") + keys[i]);
    return columns;
  }

  // By all columns, so that only equal rows may change places.
  void AddOrder(Statement& statement, const Texts& columns) {
    statement.hasOrder = true;
    for (size_t i = 0; i < columns.size(); i++) {
      statement.Add((i > 0 ? ", " : " order by ") + columns[i]);
      // The engine is expected to treat null as larger than any value, while sqlite3 treats it as
      // smaller, so sqlite3 is told where nulls go in both directions.
      Chance(2) ? statement.Add(Chance(2) ? " asc" : "", " nulls last") : statement.Add(" desc", " desc nulls first");
    }
    // A limit is written only after an order, since without one each program could rightly pick
    // other rows.
    if (Chance(2)) return;
    const unsigned skipped = random() % 5;
    const string count = std::to_string(1 + random() % 9);
    // The engine counts the first row from 1, sqlite3 counts skipped rows. With skipped 2 and
    // count 4 this gives "limit 3, 4" and "limit 4 offset 2".
    statement.Add(" limit " + (skipped > 0 ? std::to_string(skipped + 1) + ", " : "") + count,
                  " limit " + count + " offset " + std::to_string(skipped));
  }

  const Texts equalities = {" = ", " != ", " <> "}, orders = {" < ", " <= ", " > ", " >= "};
  // The last one does not fit into 32 bits.
  const Texts numbers = {"0", "1", "2", "3", "-1", "-2.5", "0.5", "1.25", "7000000000"};
  const Texts texts = {"'/a'", "'/b'", "'/it''s'", "''", "'nowhere'"};
  std::mt19937 random{42};
};

struct SqlAnswersTest : TableFixture {
  // The cells are written as in SQL.
  void MakeTable(const char* name, const TableSchema& schema, const std::vector<Texts>& rows) {
    auto table = NewLocalFileTable(*database, schema, name);
    string columns;
    for (const TableColumn& column : schema)
      columns += (columns.empty() ? "" : ", ") + column.name +
                 (column.HoldsItems()        ? " text"
                  : column.type == tct_float ? " real"
                                             : " integer");
    script += string("create table ") + name + " (" + columns + ");\n";
    for (const Texts& row : rows) {
      string cells;
      // Taken once per row, because setting the first cell already makes the table longer.
      const rownum_t number = table->GetNumRows();
      for (colnum_t col = 0; col < row.size(); col++) {
        SetCell(*table, number, col, row[col]);
        cells += (col > 0 ? ", " : "") + row[col];
      }
      script += string("insert into ") + name + " values (" + cells + ");\n";
    }
    table->Close();
  }

  // Takes a cell as it is written in SQL. Quotes are stripped and doubled ones halved, so '/it''s'
  // is stored as /it's.
  void SetCell(LocalFileTable& table, rownum_t row, colnum_t col, const string& value) {
    const bool isNull = value == "null";
    if (table.GetColumnType(col) == tct_float) {
      table.SetFloatCell(row, col, isNull ? nullFloat : std::stod(value));
    } else if (value.starts_with('\'')) {
      table.SetCellText(row, col, ReplaceAll(value.substr(1, value.size() - 2), "''", "'"));
    } else {
      // An item column can hold null as item number 0 or as nullInt. Even rows get the first and
      // odd rows the second, and both have to act as null.
      const bool isItem0 = isNull && table.GetColumn(col).HoldsItems() && row % 2 == 0;
      table.SetIntCell(row, col, isItem0 ? 0 : isNull ? nullInt : std::stoll(value));
    }
  }

  void MakeTables(Author& author) {
    const Texts texts = {"'/a'", "'/b'", "'/it''s'", "''", "null"};
    std::vector<Texts> hits;
    for (int row = 0; row < 60; row++) {
      // The few small values make matches, repeats and nulls frequent in joins and groups.
      hits.push_back(
          {std::to_string(row - 1), author.Pick<string>({"-2", "-1", "0", "1", "2", "3", "null"}),
           author.Pick<string>({"7000000000", "-5", "0", "null"}), author.Pick<string>({"-1", "0", "1", "2"}),
           author.Pick<string>({"-0.5", "0", "0.25", "1.25", "2", "null"}), author.Pick(texts), author.Pick(texts)});
    }
    MakeTable("hits",
              {MakeColumn("id", "int"), MakeColumn("n", "int"), MakeColumn("big", "int64"), MakeColumn("tiny", "int8"),
               MakeColumn("f", "float"), MakeColumn("page", "database_itemnum", "page"),
               MakeColumn("referrer", "database_itemnum", "page")},
              hits);
    // Apart from null, no number or name comes twice, so a join finds at most one partner. Some
    // rows of hits find none, such as those with n = 2.
    MakeTable("pages",
              {MakeColumn("number", "int"), MakeColumn("name", "database_itemnum", "page"), MakeColumn("weight", "int"),
               MakeColumn("half", "float")},
              {{"-1", "'/a'", "5", "0.5"},
               {"0", "''", "null", "1.5"},
               {"1", "null", "1", "null"},
               {"3", "'/b'", "0", "2"},
               {"null", "null", "2", "0"}});
  }

  // What sqlite3 prints: the cells with "|" between them.
  string Answer(const string& statement) {
    std::ostringstream text;
    const std::unique_ptr<LocalFileTable> table = KSQLQuery(statement).Execute(*database);
    // Statements that only change a table may return no table, and their answer is then empty, as
    // in sqlite3.
    for (rownum_t row = 0; table && row < table->GetNumRows(); row++) {
      for (colnum_t col = 0; col < table->GetNumColumns(); col++)
        text << (col > 0 ? "|" : "") << table->GetCellText(row, col, ItemsAs::Texts);
      text << '\n';
    }
    return text.str();
  }

  // Makes sqlite3 print nulls as NULL, where it would otherwise print nothing and they would look
  // like empty texts.
  string script = ".nullvalue NULL\n";
};

// The rows of an answer, in any order unless the statement asks for one.
Texts GetRows(const string& answer, bool hasOrder) {
  std::istringstream lines(answer);
  Texts rows;
  for (string line; std::getline(lines, line);) {
    // The added bar lets the last cell match too: "1|2.0" becomes "1|2.0|" and then "1|2|".
    line = ReplaceAll(line + "|", ".0|", "|");  // 2.0 is 2 here
    rows.push_back(line);
  }
  if (!hasOrder) std::ranges::sort(rows);
  return rows;
}

// Statements mean what they mean to another program that knows SQL.
TEST_F(SqlAnswersTest, AreThoseOfSqlite) {
  Author author;
  MakeTables(author);
  const Source hits = {"hits", {"id", "n", "big", "tiny", "f"}, {"page", "referrer"}};
  const Texts ofBoth = {"h.id", "n", "tiny", "f", "weight", "half", "p.number"};
  const std::vector<Source> sources = {
      hits,
      {"mine m", {"m.id", "n", "big", "tiny", "m.f"}, {"page", "m.referrer"}},
      {"hits h join pages p on h.page = name", ofBoth, {"page", "name", "h.referrer"}},
      {"hits h left join pages p on p.number = h.n", ofBoth, {"h.page", "p.name"}},
      {"hits h left join pages on tiny = number and (n > 0 or weight = 5)", {"half", "weight", "n"}, {"page", "name"}},
      {"hits h inner join hits on h.n = hits.id left join pages p on hits.page = p.name",
       {"h.n", "hits.n", "hits.f", "weight", "h.big"},
       {"hits.page", "h.page", "p.name"}},
  };
  // Chosen for the delete below, because there "hits" occurs only as the table name and the
  // columns use the alias h.
  const Source& joined = sources[3];
  const string columns = "select id, n, big, tiny, f, page, referrer from hits where ";
  std::vector<Statement> statements;
  for (int n = 0; n < 6000; n++) {
    Statement& statement = statements.emplace_back();
    // Each run of 40 statements makes "mine" anew, adds to it at 15 and deletes from it at 25 and
    // 35. The first statement of all creates it, so the selects can read it from the start.
    if (n % 40 == 0) {
      // The engine's create table replaces an existing table, while sqlite3 needs it dropped
      // first.
      statement.Add("", "drop table if exists mine; ");
      statement.Add("create table mine ", "create table mine as ");
      statement.Add(columns + author.Condition(hits));
    } else if (n % 40 == 15) {
      statement.Add("insert into mine " + columns + author.Condition(hits));
    } else if (n % 40 == 25) {
      statement.Add("delete from mine where " + author.Condition(hits));
    } else if (n % 40 == 35) {
      const string from = ReplaceAll(joined.from, "hits", "mine") + " where " + author.Condition(joined);
      // sqlite3 has no join in delete, so there the rows are chosen by rowid in a subquery.
      statement.Add("delete from " + from, "delete from mine where rowid in (select h.rowid from " + from + ")");
    } else {
      statement = author.Select(author.Pick(sources));
    }
  }

  const string separator = "-- next\n";
  // Dot commands have to start on a line of their own.
  for (const Statement& statement : statements) script += statement.theirs + ";\n.print " + separator;
  directory.Write("script", script);
  // Error messages go into the answers as well, where they make a comparison fail and show up in
  // its output.
  const string files = "<" + (directory + "script") + " >" + (directory + "answers") + " 2>&1";
  EXPECT_EQ(std::system(("sqlite3 :memory: " + files).c_str()), 0);
  string answers = directory.Read("answers");
  size_t position = 0;
  for (const Statement& statement : statements) {
    const size_t end = answers.find(separator, position);
    // A missing separator means that sqlite3 stopped early; the start of its output should tell
    // why.
    ASSERT_NE(end, answers.npos) << answers.substr(0, 1000);
    const string answer = answers.substr(position, end - position);
    position = end + separator.size();
    ASSERT_EQ(GetRows(Answer(statement.ours), statement.hasOrder), GetRows(answer, statement.hasOrder))
        << statement.ours;
  }
}

}  // namespace
