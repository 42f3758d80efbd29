/*
 * Runs whole statements against one small table and compares the results as text. Run parses a
 * statement, executes it on the fixture's database and gives the rows, or "no table" for
 * statements without a result. The tests go from plain selects over statements that build on each
 * other's tables to inserts that fail halfway and statements that must be refused. After a failure
 * they read the tables again, since a refused or broken insert must leave the old rows as they
 * were.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "engine/sql/ksql_query.h"
#include "engine/sql/ksql_select.h"
#include "engine/table_fixture.h"
#include "support/full_disk.h"

using testing::HasSubstr;

namespace {

// Six hits with nulls in bytes and seconds and a byte count beyond 32 bits. The page texts are
// first numbered here, in the order b, a, c, so sorting by number differs from sorting by text.
// The visitors 1 and 2 also occur as loadorder, which the join of the table with itself uses.
struct KSQLExecuteTest : TableFixture {
  KSQLExecuteTest() {
    auto table = NewTable({{"loadorder", "int"},
                           {"page", "database_itemnum"},
                           {"bytes", "int64"},
                           {"seconds", "float"},
                           {"visitor", "int"},
                           {"browser", "custom_itemnum"}},
                          "main_table");
    struct Hit {
      const char* page;
      int64_t bytes;
      double seconds;
      int64_t visitor;
      const char* browser;
    } hits[] = {
        {"/b", 3'000'000'000, 0.5, 1, "Firefox"}, {"/a", 20, 1.5, 2, "Chrome"},        {"/b", nullInt, 1, 1, "Chrome"},
        {"/c", 1, nullFloat, 0, "Safari"},        {"/b", 3'000'000'000, 2, 9, "Lynx"}, {"/a", 30, 1.5, 2, "Chrome"},
    };
    for (const Hit& hit : hits) {
      // Taken before the first cell is set, because setting cells in this row makes the table
      // longer.
      rownum_t row = table->GetNumRows();
      table->SetIntCell(row, 0, row + 1);
      table->SetIntCell(row, 1, ItemNum("page", hit.page));
      table->SetIntCell(row, 2, hit.bytes);
      table->SetFloatCell(row, 3, hit.seconds);
      table->SetIntCell(row, 4, hit.visitor);
      table->SetCellText(row, 5, hit.browser);
    }
    table->Close();
  }

  // The result as "a b|c d|".
  std::string Run(const std::string& statement) {
    SCOPED_TRACE(statement);
    // Statements that only change the database give a null pointer here.
    std::unique_ptr<LocalFileTable> table = KSQLQuery(statement).Execute(*database);
    return table ? GetText(*table) : "no table";
  }
  // Each row ends with a bar, so an empty result is an empty string and differs from "no table".
  std::string GetText(LocalFileTable& table) {
    std::ostringstream text;
    for (rownum_t row = 0; row < table.GetNumRows(); row++) {
      for (colnum_t col = 0; col < table.GetNumColumns(); col++)
        text << (col ? " " : "") << table.GetCellText(row, col, ItemsAs::Texts);
      text << '|';
    }
    return text.str();
  }
};

// Several rules show in the expected rows. The first number of "limit 2, 3" counts from 1, so it
// starts with the second row and gives three. Null sorts above the numbers and comes first in
// descending order. Without an order, groups appear in the order of their first row.
TEST_F(KSQLExecuteTest, SelectsRows) {
  // Aggregates skip nulls: count(bytes) is 5 of 6 rows, and sum(seconds) is 0.5 + 1.5 + 1 + 2 +
  // 1.5 = 6.5. Over no rows a sum is 0, but min and max are NULL. In sum(*) the columns that hold
  // texts give 0.
  struct Case {
    // In "order by", a bare name means the alias of a selected column before the column of the
    // table: with "page as bytes", ordering by bytes sorts by page. A name with a table alias,
    // such as m.bytes, means the table's own column.
    const char* query;
    const char* rows;
  } cases[] = {
      {"select * from main_table limit 2", "1 /b 3000000000 0.5 1 Firefox|2 /a 20 1.5 2 Chrome|"},
      {"select page, 7 as seven, browser from main_table x where visitor = 2", "/a 7 Chrome|/a 7 Chrome|"},
      {"select loadorder from main_table where bytes > 10 limit 2, 2", "2|5|"},
      {"select loadorder from main_table where bytes > 10 limit 9, 2", ""},
      {"select loadorder, seconds from main_table order by seconds desc, loadorder",
       "4 NULL|5 2|2 1.5|6 1.5|3 1|1 0.5|"},
      {"select page, loadorder from main_table order by page, loadorder desc limit 2, 3", "/a 2|/b 5|/b 3|"},
      {"select page from main_table order by page itemnum limit 4", "/b|/b|/b|/a|"},
      {"select * from main_table x join main_table y on x.visitor = y.loadorder order by y.bytes desc limit 1",
       "1 /b 3000000000 0.5 1 Firefox 1 /b 3000000000 0.5 1 Firefox|"},

      {"select count(*) from main_table", "6|"},
      {"select count(*) from main_table where page = '/a'", "2|"},
      {"select count(*) from main_table where page = '/none'", "0|"},
      {"select sum(bytes), max(seconds), min(bytes), count(bytes), sum(seconds) from main_table",
       "6000000051 2 1 5 6.5|"},
      {"select sum(bytes), max(seconds), min(bytes), count(bytes) from main_table where 1=0", "0 NULL NULL 0|"},
      {"select count(*), sum(bytes) as bytes from main_table", "6 6000000051|"},
      {"select sum(*) from main_table", "21 0 6000000051 6.5 15 0|"},
      {"select page, count(*) as n from main_table group by page order by n desc", "/b 3|/a 2|/c 1|"},
      {"select count(distinct bytes), count(distinct seconds), count(distinct browser) from main_table", "4 4 4|"},

      {"select page, sum(bytes) as bytes, count(page), count(distinct visitor) from main_table group by page",
       "/b 6000000000 3 2|/a 50 2 1|/c 1 1 1|"},
      {"select x.page, x.browser from main_table x group by x.page, x.browser order by browser",
       "/a Chrome|/b Chrome|/b Firefox|/b Lynx|/c Safari|"},
      {"select seconds, count(loadorder) from main_table group by seconds", "0.5 1|1.5 2|1 1|NULL 1|2 1|"},
      {"select sum(bytes) as seconds, page as bytes from main_table group by page order by bytes limit 1", "50 /a|"},
      {"select page as bytes, bytes as size from main_table m order by m.bytes limit 1", "/c 1|"},
      {"select page, max(bytes) as most from main_table group by page order by most desc limit 1", "/b 3000000000|"},
  };
  for (const Case& test : cases) EXPECT_EQ(Run(test.query), test.rows) << test.query;
  // Both * and % stand for any run of characters and _ for a single one, with or without quotes.
  for (const char* pattern : {"'m*'", "'m%'", "main_tabl_"})
    EXPECT_EQ(Run(std::string("show tables like ") + pattern), "main_table|");
  // A pattern has to match the whole name, not its beginning.
  EXPECT_EQ(Run("show tables like 'main'"), "");
  // The selects above must not leave tables behind whose names fit this pattern.
  EXPECT_EQ(Run("show tables like '_select*'"), "");
}

// The statements build on each other, so their order matters. Two temporary tables take the hits 1
// to 4 and 5 to 6, xref collects the sums of both, and filter holds the number of the page /b,
// which is 2.
TEST_F(KSQLExecuteTest, FillsTables) {
  for (const char* statement : {
           "use test",
           "create temporary table update1 (page int, bytes int, visitors set) select x.page, sum(x.bytes) as bytes, "
           "set(x.visitor) as visitors from main_table x where x.loadorder >= 1 and x.loadorder <= 4 group by x.page",
           "create temporary table update2 (page int, bytes int, visitors set) select x.page, sum(x.bytes) as bytes, "
           "set(x.visitor) as visitors from main_table x where x.loadorder >= 5 and x.loadorder <= 6 group by x.page",
           "create table xref (page int, bytes int64, visitors set)",
           "insert into xref  select page, sum(bytes) as bytes, visitors from update1 group by page",
           "insert into xref  select page, sum(bytes) as bytes, visitors from update2 group by page",
           "create index www.example.com_pages on xref (page, bytes)",
           "create table filter (itemnum int) select x.page as itemnum from main_table x where page = '/b' group by "
           "x.page",
       })
    EXPECT_EQ(Run(statement), "no table");
  // Page 2 appears once from each half. A set is shown by its size: both hits on /b in the first
  // half come from visitor 1, so it counts one.
  EXPECT_EQ(Run("select * from xref"), "2 3000000000 1|3 20 1|4 1 1|2 3000000000 1|3 30 1|");
  // Counting distinct values of a set column joins the sets of a group: visitor 1 from one row and
  // 9 from the other make 2.
  EXPECT_EQ(Run("select x.page, sum(x.bytes), count(distinct x.visitors) from xref x left join filter f on x.page = "
                "f.itemnum where not (f.itemnum is null) group by x.page"),
            "2 6000000000 2|");

  // Integers of one byte have no null, but the rows of a join do.
  EXPECT_EQ(Run("create table kinds (item int, kind int8) select itemnum, 5 from filter"), "no table");
  // Pages 3 and 4 have no partner in kinds and must show NULL instead of some number of the int8
  // column.
  EXPECT_EQ(Run("select x.page, k.kind from xref x left join kinds k on x.page = k.item limit 3"),
            "2 5|3 NULL|4 NULL|");
  EXPECT_EQ(Run("select max(kind) from kinds where 1=0"), "NULL|");
  // A column can have the name of the one that another column comes from.
  EXPECT_EQ(Run("create table swapped select kind as item, item as kind from kinds"), "no table");
  // In swapped, kind holds the former item, 2, which both rows of that page find.
  EXPECT_EQ(Run("select x.page from xref x join swapped s on x.page = s.kind"), "2|2|");

  EXPECT_EQ(Run("insert into xref select page, bytes, visitors from update1 order by page desc, bytes"), "no table");
  // An insert with an order sorts the whole target: the five old rows and the three new ones are
  // mixed.
  EXPECT_EQ(Run("select page, bytes from xref"), "4 1|4 1|3 20|3 20|3 30|2 3000000000|2 3000000000|2 3000000000|");
  // The left join with a test for a partner deletes the three rows of page 2 and keeps those that
  // the filter does not know.
  EXPECT_EQ(Run("delete from xref x left join filter f on x.page = f.itemnum where !(f.itemnum is null)"), "no table");
  EXPECT_EQ(Run("select page, visitors from xref"), "4 1|4 1|3 1|3 1|3 1|");

  EXPECT_EQ(Run("create table copy select browser, loadorder as n from main_table where loadorder > 3"), "no table");
  EXPECT_EQ(Run("insert into copy select browser, loadorder from main_table where loadorder = 1"), "no table");
  // The rows added later come behind the old ones, and their browser texts are readable in the new
  // table too.
  EXPECT_EQ(Run("select * from copy c"), "Safari 4|Lynx 5|Chrome 6|Firefox 1|");
  EXPECT_EQ(Run("select a.n, b.browser from copy a join copy b on a.n = b.n where a.n < 5"), "4 Safari|1 Firefox|");
  EXPECT_EQ(Run("drop index www.example.com_pages on xref"), "no table");
  EXPECT_EQ(Run("drop table xref"), "no table");
  EXPECT_FALSE(Table::TableExists(*database, "xref"));
}

// The result must not depend on how many groups are formed at once. The queries make up to five
// groups, more than the limits tried here, and include null keys, sets, a total without groups,
// and a limit that has to apply to the final order.
TEST_F(KSQLExecuteTest, FormsGroupsInParts) {
  for (const char* statement : {
           "select page, sum(bytes), count(page), set(visitor) from main_table group by page",
           "select page, browser, max(seconds) from main_table group by page, browser",
           "select seconds, min(bytes) from main_table where loadorder != 2 group by seconds",
           "select sum(bytes) from main_table",
           "select bytes, browser from main_table group by bytes order by bytes desc limit 2",
       }) {
    KSQLQuery query(statement);
    // The same query object runs three times, so executing it must not change it. The comparison
    // covers the order of the rows as well.
    for (uint32_t groupsAtOnce : {1, 2, 3})
      EXPECT_EQ(GetText(*SelectIntoNewTable(*database, query, "parts", true, groupsAtOnce)), Run(statement))
          << statement;
  }
}

// Repeats an insert with a little more room each time, so that it breaks off at many different
// points, until it succeeds. After each failure the table must hold its ten old rows, and the same
// insert must work once there is room.
TEST_F(KSQLExecuteTest, InsertsAllRowsOrNone) {
  {
    auto source = NewTable({{"text", "custom_itemnum"}, {"n", "int"}}, "source");
    for (rownum_t row = 0; row < 20'000; row++) {
      source->SetCellText(row, 0, "text " + std::to_string(row));
      source->SetIntCell(row, 1, row + 1);
    }
    source->Close();
  }
  auto count = [&](const char* table) { return Run(std::string("select count(*) from ") + table); };
  // Each text has one n, so every group has ns = 1, and any other value in the table shows a
  // damaged or doubled row.
  const std::string select = " select text, count(distinct n) as ns from source where n ";
  int failures = 0;
  for (rlim_t room = 30'000;; room += 30'000) {
    SCOPED_TRACE(room);
    // From the second round on, t still has the 20,000 rows of the round before. Creating it from
    // a select replaces them with ten.
    Run("create table t" + select + "<= 10 group by text");
    std::string result;
    {
      // The limit ends with this block, so the statements below have room to write again.
      FullDisk disk(room);
      result = ErrorOf([&] { Run("insert into t" + select + "> 10 group by text"); });
    }
    // The insert got through, so more room would show nothing new.
    if (result == "no error") break;
    failures++;
    EXPECT_LT(std::filesystem::file_size(TableFile("data.tbl")), 200) << "what was written must not fill the disk";
    EXPECT_EQ(Run("select text, ns from t where ns = 1 limit 2"), "text 0 1|text 1 1|");
    EXPECT_EQ(count("t"), "10|");
    Run("insert into t" + select + "> 10 group by text");
    // Ten old rows and 19,990 inserted ones. Rows left from the failed attempt would raise the
    // count.
    EXPECT_EQ(count("t"), "20000|");
    EXPECT_EQ(Run("select count(*) from t where ns != 1"), "0|");
  }
  // Guards the test itself: with few failures the insert would have been interrupted at too few
  // points to mean much.
  EXPECT_GT(failures, 10);
}

TEST_F(KSQLExecuteTest, RefusesWhatWouldLoseData) {
  Run("create table small (n int16, f float)");
  Run("create table sets (n int, v set)");
  Run("create table browsers select browser from main_table");
  // Two of these values together already exceed a signed 64-bit integer, and the table gets six.
  Run("create table large select 9000000000000000000 as n from main_table");
  Run("create table orders select loadorder from main_table where loadorder > 3");
  // The table holds 4, 5 and 6, so inserting the loadorders 1 to 6 would break the unique index.
  Run("create unique index loadorder on orders (loadorder)");
  // Each statement must fail with a message that contains the given text. Some would change
  // values: 3,000,000,000 and null do not fit into int16, and numbers of pages would mean other
  // texts in a browser column. Others read the table they write, name files outside the place of a
  // table, or sort by a column that the result does not have.
  struct Case {
    const char* statement;
    const char* error;
  } cases[] = {
      {"insert into small select bytes, seconds from main_table", "ERROR_KSQL_NUMBER_TOO_LARGE"},
      {"insert into small select seconds, loadorder from main_table", "ERROR_KSQL_COLUMN_TYPES"},
      {"insert into sets select loadorder, 1 from main_table", "ERROR_KSQL_COLUMN_TYPES"},
      {"insert into small select loadorder from main_table", "ERROR_KSQL_COLUMN_COUNT"},
      {"create table small (a int) select n, f from main_table", "no n in the table main_table"},
      {"insert into small select loadorder, seconds from main_table order by seconds limit 2",
       "ERROR_KSQL_LIMIT_OF_INSERT"},
      {"create table Main_Table select * from main_table", "ERROR_KSQL_READS_ITS_TARGET"},
      {"insert into main_table select * from small s join main_table m on s.n = m.page", "ERROR_KSQL_READS_ITS_TARGET"},
      {"delete from main_table m join small s on s.n = m.page where 1=1", "ERROR_KSQL_JOIN_OF_DELETE"},
      {"select avg(bytes) from main_table", "AVG aggregation operator is not yet implemented"},
      {"select set(bytes) from main_table", "ERROR_KSQL_SET_OF_VALUES"},
      {"select min(page) from main_table", "ERROR_KSQL_NEEDS_NUMBERS: MIN, page"},
      {"select sum(n) from large", "ERROR_KSQL_SUM_TOO_LARGE"},
      {"insert into small select bytes, seconds from main_table where bytes is null",
       "ERROR_KSQL_NUMBER_TOO_LARGE: NULL"},
      {"insert into browsers select page from main_table", "ERROR_KSQL_OTHER_TEXTS: page, browser"},
      {"insert into browsers select 3 from main_table", "ERROR_KSQL_OTHER_TEXTS: 3, browser"},
      {"insert into browsers select count(browser) from main_table", "ERROR_KSQL_OTHER_TEXTS"},
      {"insert into orders select loadorder from main_table order by loadorder", "ERROR_KSQL_SEVERAL_PARTNERS: orders"},
      {"create table small (n int)", "ERROR_KSQL_TABLE_EXISTS: small"},
      {"create unique index pages on main_table (page)", "ERROR_KSQL_SEVERAL_PARTNERS: main_table, page"},
      {"select page from main_table order by bytes", "ERROR_KSQL_ORDER_OF_UNSELECTED_COLUMN"},
      {"select page, sum(bytes) from main_table group by page order by bytes", "ERROR_KSQL_ORDER_OF_UNSELECTED_COLUMN"},
      {"select x.page from main_table x join main_table y on x.visitor = y.loadorder order by y.page",
       "ERROR_KSQL_ORDER_OF_UNSELECTED_COLUMN"},
      {"drop table nothing", "Trying to drop table nothing, but it doesn't exist"},
      {"drop table \"../main\"", "ERROR_NOT_A_FILE_NAME"},
      {"create table \"a/b\" select * from main_table", "ERROR_NOT_A_FILE_NAME"},
      {"drop index \"..\" on main_table", "ERROR_NOT_A_FILE_NAME"},
  };
  for (const Case& test : cases)
    EXPECT_THAT(ErrorOf([&] { Run(test.statement); }), HasSubstr(test.error)) << test.statement;
  // The refused statements must have left no trace: main_table keeps its six rows, small is still
  // empty, and orders has just its first three.
  EXPECT_EQ(Run("select count(*) from main_table"), "6|");
  EXPECT_EQ(Run("select n from small"), "");
  EXPECT_EQ(Run("select loadorder from orders"), "4|5|6|");
}

}  // namespace
