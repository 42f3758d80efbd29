/*
 * Goes through the words of a statement once and sorts its names into those that it may change,
 * those whose rows it changes, databases and named parts. A stack of scopes, one for each open
 * parenthesis, keeps the last verb, and this verb decides where a name goes. When parentheses
 * close, their names also go to the scope around them, so the outermost one ends up with all.
 * Columns, aliases and keywords such as "from" can land in the sets too, so a name in them need
 * not be a table.
 */
#include "net/sql/statement_tables.h"

#include <algorithm>
#include <vector>

#include "net/sql/statement_words.h"

namespace {

using Words = std::set<std::string, std::less<>>;
const Words readingVerbs = {"select", "show", "explain", "describe", "desc"};
const Words rowVerbs = {"insert", "update", "delete", "replace", "merge", "truncate"};
const Words tableVerbs = {"create", "alter", "drop", "rename"};
const Words functions = {"insert", "replace", "truncate"};  // with parentheses behind them
// Also these can stand in the middle of a statement. MS SQL needs no semicolon between two.
const Words furtherVerbs = {"select", "exec", "execute", "bulk"};
const Words endsOfTargets = {"set", "where", "using", "values", "join", "on"};

class TableFinder {
 public:
  TableFinder(SQLServerType server, std::string_view statement)
      : server(server), words(SplitStatement(server, statement)) {}

  // Needs the word of kind End at the back of the list, which stops the loop. It moves the results
  // out, so it can run only once for an object.
  StatementTables Find() {
    for (place = 0; words[place].kind != StatementWord::End; place++) {
      const StatementWord& word = words[place];
      if (word.kind == StatementWord::Text) {
        TakeText(word.text);
      } else if (word.kind == StatementWord::Sign) {
        if (!word.mayBeComment) TakeSign(word.text);
      } else if (word.kind != StatementWord::Word || !TakeVerb(word)) {
        TakeName(word.text);
      }
    }
    while (scopes.size() > 1) CloseParentheses();
    tables.all = std::move(scopes[0].names);
    return std::move(tables);
  }

 private:
  // A statement, or what stands in parentheses.
  struct Scope {
    std::string verb;         // the last one; empty at the beginning of a statement
    bool isTarget = false;    // its rows are changed: the verb has just been there
    bool isColumns = false;   // as in "insert into mine (page, hits)"
    bool isDatabase = false;  // as in "drop database if exists test"
    std::string part;         // the last name
    std::set<std::string> names;
  };

  static bool Is(const StatementWord& word, StatementWord::Kind kind, std::string_view text) {
    return word.kind == kind && word.text == text && !word.mayBeComment;
  }
  const StatementWord& Previous(size_t distance = 1) const {
    static const StatementWord nothing;
    return place >= distance ? words[place - distance] : nothing;
  }
  const StatementWord& Next() const { return words[place + 1]; }

  void TakeSign(const std::string& sign) {
    const Scope& scope = scopes.back();
    if (sign == "(") {
      // The verb also holds inside: in "delete from a where id in (b)" the name b counts as
      // changed. Behind insert, replace, create or with, the parentheses hold columns until a verb
      // such as "select" in them ends that.
      const bool hasColumns = Words{"insert", "replace", "create", "with"}.contains(scope.verb);
      scopes.push_back({.verb = scope.verb, .isColumns = scope.isColumns || hasColumns});
    } else if (sign == ")" && scopes.size() > 1) {
      CloseParentheses();
    } else if (sign == ";") {
      // With no verb, IsVerb takes whatever word comes next as the verb of a new statement.
      scopes.back().verb.clear();
    }
  }

  void CloseParentheses() {
    // TakeName may still need these names for an alias behind the parentheses.
    closedNames = std::move(scopes.back().names);
    scopes.pop_back();
    Scope& scope = scopes.back();
    scope.names.insert(closedNames.begin(), closedNames.end());
    if (scope.verb == "with") tables.parts[scope.part].insert(closedNames.begin(), closedNames.end());
  }

  bool IsVerb(const StatementWord& word) const {
    const std::string& text = word.text;
    const std::string& present = scopes.back().verb;
    if (word.mayBeComment && readingVerbs.contains(text)) return false;
    // The first word counts whatever it is, so names behind a verb that no list has, such as
    // "call", go into the changed ones.
    if (present.empty()) return true;
    if (present == "show" && text == "create") return false;  // "show create table"
    const bool hasParentheses = Is(Next(), StatementWord::Sign, "(");
    if (hasParentheses && functions.contains(text)) return false;
    if (text == "with") return !hasParentheses && !readingVerbs.contains(present);  // not "with rollup"
    // "desc" and "show" are not looked for here, as they are verbs only at the beginning: in
    // "order by hits desc" the last word is taken as a mere name.
    return rowVerbs.contains(text) || tableVerbs.contains(text) || furtherVerbs.contains(text);
  }

  bool TakeVerb(const StatementWord& word) {
    if (!IsVerb(word)) return false;
    Scope& scope = scopes.back();
    scope.verb = word.text;
    scope.isTarget = rowVerbs.contains(word.text);
    scope.isColumns = false;
    scope.isDatabase = tableVerbs.contains(word.text) &&
                       (Is(Next(), StatementWord::Word, "database") || Is(Next(), StatementWord::Word, "schema"));
    return true;
  }

  // Behind other verbs it may be a statement, as in "execute immediate 'truncate main_table'".
  void TakeText(const std::string& text) {
    const std::string& verb = scopes.back().verb;
    if (readingVerbs.contains(verb) || rowVerbs.contains(verb) || tableVerbs.contains(verb)) return;
    // All words of the text count as changed, so 'drop table a' adds "drop", "table" and "a".
    for (const StatementWord& word : SplitStatement(server, text)) tables.changed.insert(word.text);
  }

  // Nothing that is compared or counted with is a table.
  bool IsInExpression() const {
    auto isOperator = [](const StatementWord& word) {
      return word.kind == StatementWord::Sign && !word.mayBeComment && Contains("=<>!+-/%|&", word.text);
    };
    return isOperator(Previous()) || isOperator(Next());
  }

  void TakeName(const std::string& name) {
    Scope& scope = scopes.back();
    const bool hasAs = Is(Previous(), StatementWord::Word, "as");
    if (Is(Previous(hasAs ? 2 : 1), StatementWord::Sign, ")")) {  // "(select ...) as o"
      tables.parts[name].insert(closedNames.begin(), closedNames.end());
    }
    // In "update a set hits = 1 where b" the name a is a target, while b is only among the changed
    // ones.
    if (endsOfTargets.contains(name)) scope.isTarget = false;
    // In "with o as (" the o has to stay here, as CloseParentheses files the names of the part
    // under it.
    if (name != "as") scope.part = name;
    scope.names.insert(name);
    if (scope.isColumns || readingVerbs.contains(scope.verb) || IsInExpression()) return;
    (scope.isDatabase ? tables.databases : tables.changed).insert(name);
    if (scope.isTarget) tables.targets.insert(name);
  }

  const SQLServerType server;
  const std::vector<StatementWord> words;
  size_t place = 0;
  // The first one is for what stands outside of parentheses. It is never closed, even by a ")" too
  // many.
  std::vector<Scope> scopes{1};
  std::set<std::string> closedNames;  // of the last parentheses
  StatementTables tables;
};

}  // namespace

StatementTables FindStatementTables(SQLServerType server, std::string_view statement) {
  return TableFinder(server, statement).Find();
}
