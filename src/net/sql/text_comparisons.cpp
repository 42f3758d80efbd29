/*
 * Finds a column of a given list that a statement compares with a text. The words are read once,
 * with a stack of selections, each with its tables and the columns compared in it. Since "from"
 * stands behind the selected columns, the columns are looked up only when their selection ends, by
 * EndSelection. A column whose alias is unknown there moves to the selection around it.
 */
#include "net/sql/text_comparisons.h"

#include <algorithm>
#include <vector>

#include "net/sql/statement_words.h"

namespace {

class ComparisonFinder {
 public:
  ComparisonFinder(SQLServerType server, std::string_view statement, const TableColumns& columns)
      : columns(columns), words(SplitStatement(server, statement)) {}

  std::string Find() {
    for (place = 0; words[place].kind != StatementWord::End && found.empty(); place++) {
      const StatementWord& word = words[place];
      if (IsSign("(")) {
        depth++;
      } else if (IsSign(")")) {
        depth--;
        // A selection ends with the parentheses that it began in, not with those of a function in
        // it: in "(select lower(a) from b)" only the last ")" goes below depth 1.
        if (selections.size() > 1 && depth < selections.back().depth) EndSelection();
      } else if (IsOneOf(word, {"select", "union", "intersect", "except", "minus"}) || IsSign(";")) {
        // At the same depth a new one follows the last, as behind "union". Deeper down it stands
        // inside the other, which waits on the stack.
        if (depth == selections.back().depth) EndSelection();
        selections.push_back({.depth = depth});
      } else if (IsName(word)) {
        TakeName(word.text);
      }
    }
    while (!selections.empty()) EndSelection();
    return found;
  }

 private:
  struct Column {
    std::string table;  // or its alias; empty when the statement leaves it out
    std::string name;
  };
  // "select ...", which may stand in another one.
  struct Selection {
    int depth = 0;                              // of the parentheses
    bool isAtTables = false;                    // behind "from"
    std::string lastTable;                      // empty: the next name is that of a table
    std::map<std::string, std::string> tables;  // by their aliases, too
    std::vector<Column> compared;               // with texts
  };

  // Beyond the end this is the End word, so that loops which look ahead come to a stop.
  const StatementWord& At(size_t index) const { return words[std::min(index, words.size() - 1)]; }
  bool IsSign(std::string_view sign) const { return IsSign(words[place], sign); }
  static bool IsSign(const StatementWord& word, std::string_view signs) {
    return word.kind == StatementWord::Sign && Contains(signs, word.text);
  }
  static bool IsOneOf(const StatementWord& word, std::initializer_list<std::string_view> texts) {
    return word.kind == StatementWord::Word && std::ranges::find(texts, word.text) != texts.end();
  }
  static bool IsName(const StatementWord& word) {
    return word.kind == StatementWord::Word || word.kind == StatementWord::QuotedName ||
           word.kind == StatementWord::TextOrName;
  }
  static bool IsText(const StatementWord& word) {
    return word.kind == StatementWord::Text || word.kind == StatementWord::TextOrName;
  }
  static bool IsOperator(const StatementWord& word) {
    return IsSign(word, "=<>!") || IsOneOf(word, {"like", "not", "in", "between", "regexp", "rlike"});
  }

  void TakeName(const std::string& name) {
    Selection& selection = selections.back();
    const StatementWord& word = words[place];
    if (IsOneOf(word, {"from", "join"})) {
      selection.isAtTables = true;
      selection.lastTable.clear();
    } else if (IsOneOf(word, {"on", "using", "where", "group", "order", "having", "limit"})) {
      selection.isAtTables = false;
    } else if (selection.isAtTables) {
      // In "from stats.visits v, pages p" the names visits and v stand for visits, and p for
      // pages: a name behind a comma or a point is a table, another one an alias of the last
      // table.
      if (place > 0 && (IsSign(words[place - 1], ",.") || selection.lastTable.empty())) selection.lastTable = name;
      selection.tables[name] = selection.lastTable;
    } else if (IsComparedWithText()) {
      const bool hasTable = place >= 2 && IsSign(words[place - 1], ".");
      selection.compared.push_back({hasTable ? words[place - 2].text : "", name});
    }
  }

  bool IsComparedWithText() const {
    size_t next = place + 1;
    while (IsSign(At(next), ")")) next++;  // lower(page) = '/a'
    // In "page not in ('a', 'b')" this passes "not", "in" and "(" and comes to 'a'.
    if (IsOperator(At(next))) {
      while (IsOperator(At(next)) || IsSign(At(next), "(")) next++;
      return IsText(At(next));
    }
    // The other way round, as in "'/a' = v.page": steps back over the table and the operators to
    // the text.
    size_t before = place;
    if (before >= 2 && IsSign(words[before - 1], ".")) before -= 2;
    size_t operators = 0;
    while (before > operators && IsOperator(words[before - operators - 1])) operators++;
    return operators > 0 && before > operators && IsText(words[before - operators - 1]);
  }

  // A column whose table the statement leaves out is in only one of the tables, or else the server refuses it.
  void EndSelection() {
    const Selection selection = std::move(selections.back());
    selections.pop_back();
    for (const Column& column : selection.compared) {
      bool isKnown = column.table.empty();
      for (const auto& [alias, table] : selection.tables) {
        if (!column.table.empty() && column.table != alias) continue;
        isKnown = true;
        auto ofTable = columns.find(table);
        if (ofTable != columns.end() && ofTable->second.contains(column.name)) found = column.name;
      }
      // In "from visits v where exists (select 1 from pages where v.url = 'a')" only the outer
      // selection knows v.
      if (!isKnown && !selections.empty()) selections.back().compared.push_back(column);  // of the selection around it
    }
  }

  // Only a reference: the map of the caller has to live as long as this object.
  const TableColumns& columns;
  const std::vector<StatementWord> words;
  size_t place = 0;
  int depth = 0;
  std::vector<Selection> selections{1};
  std::string found;
};

}  // namespace

std::string FindTextComparison(SQLServerType server, std::string_view statement, const TableColumns& columns) {
  return ComparisonFinder(server, statement, columns).Find();
}
