// Operands, operators and calls.

#include <algorithm>
#include <charconv>

#include "config/installation.h"
#include "config/log_fields.h"
#include "script/interp/interpreter.h"
#include "script/interp/subroutines.h"
#include "script/interp/variables.h"
#include "script/parser/script_reader.h"

namespace {

// How tightly operators bind. All of them take the operands to their left together first.
enum Level { assigning, oring, anding, comparing, ordering, adding, multiplying, stepping, subnode };

// ReadOperator tries these in order against the text at the cursor. `kind` names the parse node to
// make, except for ".", whose node ReadJoinedTexts makes.
struct BinaryOperator {
  std::string_view text;
  Level level;
  const char* kind;
};

// The longer of two that begin alike stands first. Those made of letters need no blank behind them.
constexpr BinaryOperator binaryOperators[] = {
    {"==", comparing, "numerical_equal"},
    {"!=", comparing, "numerical_not_equal"},
    {"<=", ordering, "numerical_less_than_or_equal"},
    {"<", ordering, "numerical_less_than"},
    {">=", ordering, "numerical_greater_than_or_equal"},
    {">", ordering, "numerical_greater_than"},
    {"eq", comparing, "string_equal"},
    {"ne", comparing, "string_not_equal"},
    {"le", ordering, "string_less_than_or_equal"},
    {"lt", ordering, "string_less_than"},
    {"ge", ordering, "string_greater_than_or_equal"},
    {"gt", ordering, "string_greater_than"},
    {"+", adding, "add"},
    {"-", adding, "subtract"},
    {".", adding, "concatenate"},
    {"*", multiplying, "multiply"},
    {"/", multiplying, "divide"},
    {"%", multiplying, "modulus"},
    {"and", anding, "and"},
    {"or", oring, "or"},
};

}  // namespace

// Reads an operand, then takes in operators as long as they bind at least as tightly as `level`.
// In "1 + 2 * 3" the right side of "+" is read one level higher, which still admits "*", giving 1
// + (2 * 3). In "a - b - c" that same step refuses the second "-", so the result is (a - b) - c.
ParseNode* ScriptReader::ReadExpression(int level) {
  // Parentheses, prefixes and right sides all come back here, so the depth of the recursion
  // follows the nesting of the text.
  CheckStackDepth();
  ParseNode* left = ReadOperand();
  while (!AtExpressionEnd()) {
    ParseNode* combined = ReadOperator(left, level);
    // Null means that the operator binds more loosely than `level`. The cursor still stands before
    // it, and a caller with a lower level reads it.
    if (!combined) break;
    left = combined;
    cursor.SkipWhitespace();
  }
  return left;
}

// Whatever may rightly follow an expression has to be listed here, because ReadOperator raises on
// what it doesn't know. "=}" is tested as a pair, or its "=" would be read as an assignment.
bool ScriptReader::AtExpressionEnd() const {
  return std::string_view("),}];").find(*cursor) != std::string_view::npos || cursor.AtEnd() ||
         cursor.StartsWith("=}") || cursor.StartsWith("then") || cursor.StartsWith("else");
}

// --- Operands

ParseNode* ScriptReader::ReadOperand() {
  cursor.SkipWhitespace();
  ParseNode* operand = ReadPrimary();
  cursor.SkipWhitespace();
  return operand;
}

ParseNode* ScriptReader::ReadPrimary() {
  char c = *cursor;
  // Digits are tested before names, and a dot starts a number only with a digit behind it: ".5".
  if (IsDigit(c) || (c == '.' && IsDigit(cursor[1]))) return ReadNumber();
  if (IsNameCharacter(c)) return ReadNamed();
  switch (c) {
    case '(': {
      cursor.Advance(1);
      // Parentheses hold a whole list of statements, which is how the body of an "if" or a loop
      // can have several.
      ParseNode* statements = ReadStatements();
      Expect(')');
      return statements;
    }
    case '"':
    case '\'':
    case '`':
      return ReadText();
    case '$':
      cursor.Advance(1);
      return ReadDereference();
    case '!':
      cursor.Advance(1);
      // A prefix takes its operand at the tightest level: "!a == b" means (!a) == b, while
      // "!a{'x'}" negates the subnode. The same holds for the prefixes below.
      return New("not", {ReadExpression(subnode)});
    case '?':
      cursor.Advance(1);
      return New("node_exists", {ReadExpression(subnode)});
    case '@':
      cursor.Advance(1);
      return New("node_value", {ReadExpression(subnode)});
    case '+':
    case '-':
      if (cursor[1] == c) RaiseSyntaxError(std::string(2, c) + " must stand behind the variable");
      if (c == '+') RaiseUnexpected();
      cursor.Advance(1);
      return New("negate", {ReadExpression(subnode)});
    default:
      // An operand may be left out before a closing parenthesis, so "f()" passes an empty text to
      // a built-in with one argument. The cursor stays, and the caller takes the closing sign.
      if (c == ')' || cursor.StartsWith("=}")) return tree->NewText("", cursor.Line());
      RaiseUnexpected();
  }
}

ParseNode* ScriptReader::ReadText() {
  // Taken before the text is read, since a quoted text can run over several lines.
  const int line = cursor.Line();
  const char quote = *cursor;
  const std::optional<std::string> text = cursor.TakeQuotedText();
  if (!text) RaiseSyntaxError(std::string("Missing closing ") + quote + " in expression");
  return tree->NewText(*text, line);
}

ParseNode* ScriptReader::ReadNumber() {
  size_t start = cursor.position;
  while (IsDigit(*cursor) || (*cursor == '.' && IsDigit(cursor[1]))) cursor.Advance(1);
  std::string_view digits = cursor.text.substr(start, cursor.position - start);
  int32_t integer = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), integer);
  // An Int needs the whole run of digits to fit 32 bits. "7" does; "2147483648" overflows and
  // "1.5" stops at the dot, so both become Float.
  if (error == std::errc() && end == digits.data() + digits.size()) return tree->NewConstant(integer, cursor.Line());
  return tree->NewConstant(Value(digits).Float(), cursor.Line());
}

// "$1" is a group of the last regular expression, "$x" the variable whose name is the value of x.
ParseNode* ScriptReader::ReadDereference() {
  ParseNode* name = ReadExpression(subnode);
  // A plain name comes back as a variable_value node, not as a constant, so "$x" nests one look-up
  // in another. A quoted name is a constant, and it gives the same node as the bare name would.
  if (!name->IsConstant()) return New("variable_value", {name});
  std::string_view text = name->constant.Text(ctx);
  if (IsAllDigits(text)) return New("numerical_variable_value", {name});
  CheckVariable(text);
  return New("variable_value", {tree->NewText(text, name->line)});
}

// A dot belongs to the name only when a name character follows at once: "a.b" is one path, but in
// "a . b" and "a.'x'" the dot joins texts, and in "a.='x'" it is part of the operator.
std::string_view ScriptReader::ReadName() {
  size_t start = cursor.position;
  while (IsNameCharacter(*cursor) || (*cursor == '.' && IsNameCharacter(cursor[1]))) cursor.Advance(1);
  return cursor.text.substr(start, cursor.position - start);
}

std::string_view ScriptReader::ReadIdentifier() {
  cursor.SkipWhitespace();
  if (!IsNameCharacter(*cursor) || IsDigit(*cursor)) RaiseSyntaxError("Expected identifier");
  return ReadName();
}

bool ScriptReader::TakeConstantWord(std::string_view word) {
  char next = cursor[word.size()];
  // The cursor moves only when the test of the next character has passed, so "nullify" stays whole
  // for ReadName.
  return cursor.StartsWith(word) && (next == '_' || !IsNameCharacter(next)) && cursor.Take(word);
}

ParseNode* ScriptReader::ReadNamed() {
  int line = cursor.Line();
  if (TakeConstantWord("true")) return tree->NewConstant(true, line);
  if (TakeConstantWord("false")) return tree->NewConstant(false, line);
  if (TakeConstantWord("null")) return tree->NewConstant(static_cast<ConfigNode*>(nullptr), line);

  std::string_view name = ReadName();
  // Blanks are skipped first, so "f (x)" counts as a call as well.
  cursor.SkipWhitespace();
  // Fields and variables may be called like a keyword or a built-in, unless that is what the "(" behind it means.
  bool isCall = *cursor == '(';
  if (!isCall) {
    if (ParseNode* field = FindField(name, line)) return field;
  }
  if (name.find('.') == name.npos) {
    if (name == "not") return New("not", {ReadExpression(subnode)});
    if (ParseNode* statement = ReadKeyword(name)) return statement;
    const NodeKind* kind = FindNodeKind(name);
    // With "(" the built-in has to be callable; without it, only the form that takes a bare
    // operand is meant. Otherwise the name can still be a subroutine, a field or a variable.
    if (kind && (isCall ? IsCallable(*kind) : kind->form == CallForm::Operand)) {
      return ReadBuiltinCall(*kind, line);
    }
    if (Subroutine* subroutine = isCall ? FindSubroutine(ctx, name) : nullptr) {
      return ReadSubroutineCall(*subroutine, line);
    }
  }
  // This second try matters for a name with "(" behind it that is no keyword, built-in or
  // subroutine; the others were asked for above.
  if (ParseNode* field = FindField(name, line)) return field;
  CheckVariable(name);
  return New("variable_value", {tree->NewText(name, line)});
}

ParseNode* ScriptReader::FindField(std::string_view name, int line) {
  if (fieldNames == FieldNames::Log && name.find('.') == name.npos && FindLogField(ctx, name) >= 0) {
    return New("get_log_field", {tree->NewText(name, line)});
  }
  return nullptr;
}

bool ScriptReader::IsVariable(std::string_view name) {
  // Variables declared in this text get their nodes only when it runs, so while reading they are
  // known from the session alone.
  return session.declaredNames.contains(name) || FindVariable(ctx, name, source);
}

void ScriptReader::CheckVariable(std::string_view name) {
  // A dotted name passes unchecked: its node may be made or read only at run time.
  if (name.find('.') != name.npos || IsAllDigits(name) || IsVariable(name)) return;
  bool isCalled = *cursor == '(';
  // Goes back to the name, so that the excerpt in the message shows it. The name may not stand in
  // the text literally; rfind then gives npos, and the minimum keeps the cursor where it was.
  cursor.position = std::min(cursor.text.rfind(name, cursor.position), cursor.position);
  RaiseUnknownVariable(name, isCalled);
}

// --- Calls

ParseNode* ScriptReader::ReadBuiltinCall(const NodeKind& kind, int line) {
  std::vector<ParseNode*> arguments;
  if (kind.form == CallForm::Operand) {
    arguments.push_back(ReadOperand());
  } else {
    Expect('(');
    for (size_t i = 0; i < kind.argumentCount; ++i) {
      bool isOptional = kind.form == CallForm::OptionalLast && i + 1 == kind.argumentCount;
      // With two arguments of which the last is optional, "f(a)" ends here, and the node gets one
      // argument instead of an empty second one.
      if (isOptional && *cursor != ',') break;
      if (i > 0) Expect(',');
      arguments.push_back(ReadExpression());
    }
    Expect(')');
  }
  // Without debug output, what such a message would say is not worked out.
  if (kind.name == std::string_view("debug_message") && !processSwitches.debug) arguments[0] = tree->NewText("", line);
  return tree->New(kind, line, arguments);
}

ParseNode* ScriptReader::ReadSubroutineCall(Subroutine& subroutine, int line) {
  std::vector<ParseNode*> arguments;
  Expect('(');
  // The declaration fixes the number of arguments: one too few fails at the ",", one too many at
  // the ")".
  while (arguments.size() < subroutine.parameters.size()) {
    if (!arguments.empty()) Expect(',');
    arguments.push_back(ReadExpression());
  }
  Expect(')');
  ParseNode* call = tree->New(*FindNodeKind("subroutine_call"), line, arguments);
  call->prepared = {std::shared_ptr<void>(), &subroutine};  // owned by the interpreter
  return call;
}

// --- Operators

ParseNode* ScriptReader::ReadOperator(ParseNode* left, int level) {
  char c = *cursor;
  char next = cursor[1];
  // No level is tested, so these bind to the operand directly before them, even behind a prefix.
  if (c == '{' || c == '[' || (c == '?' && next == '{')) return ReadSubnodeOperator(left);
  if ((c == '+' || c == '-') && next == c) return level > stepping ? nullptr : ReadStep(left);
  // Steps and assignments have to be recognised before the table is searched, where "+", "-" and
  // "." would match their first character.
  if ((c == '=' && next != '=') || ((c == '.' || c == '+' || c == '-') && next == '=')) {
    return level > assigning ? nullptr : ReadAssignment(left);
  }
  for (const BinaryOperator& candidate : binaryOperators) {
    if (!cursor.StartsWith(candidate.text)) continue;
    // Has to come before the cursor moves, because the caller that accepts this level matches the
    // operator anew.
    if (level > candidate.level) return nullptr;
    cursor.Advance(candidate.text.size());
    if (candidate.text == ".") return ReadJoinedTexts(left);
    ParseNode* right = ReadExpression(candidate.level + 1);
    if (candidate.text == "==" || candidate.text == "!=") CheckNumbers(*left, *right);
    if (candidate.text == "and" || candidate.text == "or") {
      CheckCondition(*left);
      CheckCondition(*right);
    }
    return New(candidate.kind, {left, right});
  }
  RaiseSyntaxError("Unknown operator in expression; perhaps ';' or 'then' is missing before it");
}

void ScriptReader::CheckNumbers(const ParseNode& left, const ParseNode& right) {
  if (fieldNames != FieldNames::Log) return;
  for (const ParseNode* side : {&left, &right}) {
    // Only a constant text can be judged while reading. In a log expression "404" passes as a
    // number, but "abc" raises, and so does "12px", since the number has to fill the whole text.
    if (!side->IsConstant() || !side->constant.IsText()) continue;
    const std::string_view text = side->constant.Text(ctx);
    double number;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error == std::errc() && end == text.data() + text.size()) continue;
    RaiseSyntaxError("Compare texts with eq and ne; == and != compare numbers");
  }
}

void ScriptReader::CheckCondition(const ParseNode& condition) {
  if (fieldNames != FieldNames::Log) return;
  for (const char* statement : {"set", "set_node_value", "set_log_field"}) {
    // Parentheses don't hide the assignment, since ReadStatements returns a single statement
    // without ";" as it is.
    if (condition.KindName() != statement) continue;
    RaiseSyntaxError("A condition compares, but '=' sets a value. Compare texts with eq, numbers with ==");
  }
}

// "a . b . c" behind the first dot: one operation, however many texts there are.
ParseNode* ScriptReader::ReadJoinedTexts(ParseNode* left) {
  std::vector<ParseNode*> texts = {left};
  for (;;) {
    texts.push_back(ReadExpression(adding + 1));
    cursor.SkipWhitespace();
    // ".=" is an assignment and is left to ReadOperator. Another operator ends the chain too: "a .
    // b + c" adds c to the joined text.
    if (cursor.AtEnd() || *cursor != '.' || cursor[1] == '=') break;
    cursor.Advance(1);
  }
  return tree->New(*FindNodeKind("concatenate"), left->line, texts);
}

ParseNode* ScriptReader::ReadSubnodeOperator(ParseNode* left) {
  char open = *cursor;
  // "?{" has two characters, and it closes with "}" like "{".
  cursor.Advance(open == '?' ? 2 : 1);
  ParseNode* name = ReadExpression();
  Expect(open == '[' ? ']' : '}');
  return New(open == '[' ? "subnode_by_number" : open == '?' ? "subnode_exists" : "subnode_by_name", {left, name});
}

// "x++" and "x--"
ParseNode* ScriptReader::ReadStep(ParseNode* left) {
  const char* operation = *cursor == '+' ? "add" : "subtract";
  cursor.Advance(2);
  // "x++" becomes x = x + 1, with the node of x standing in the tree twice.
  return Assign(left, New(operation, {left, tree->NewConstant(1, left->line)}));
}

// "=", ".=", "+=" and "-="
ParseNode* ScriptReader::ReadAssignment(ParseNode* left) {
  for (const char* statement : {"set", "set_node_value", "set_log_field", "concatenate_and_set", "do_all"}) {
    // The right side is read one level above assignments, so in "a = b = c" the second "=" arrives
    // here with "a = b" as its left side and raises.
    if (left->KindName() == statement) RaiseSyntaxError("A value can be assigned to one variable at a time");
  }
  char c = *cursor;
  cursor.Advance(c == '=' ? 1 : 2);
  ParseNode* right = ReadExpression(assigning + 1);
  if (c == '=') return Assign(left, right);
  if (c != '.') return Assign(left, New(c == '+' ? "add" : "subtract", {left, right}));
  bool isStoredElsewhere = left->KindName() == "get_log_field" || left->KindName() == "node_value";
  if (isStoredElsewhere) return Assign(left, New("concatenate", {left, right}));
  // Appending to a variable has a node kind of its own, which takes the name and not the value.
  // Log fields and node values are read, joined and stored by Assign instead.
  return New("concatenate_and_set", {left->KindName() == "variable_value" ? left->arguments[0] : left, right});
}

// Turns a node that reads a value into one that stores it, by passing on the name or node that
// stands in its first argument. Another target, such as "x{'a'}", is kept as the expression it is.
ParseNode* ScriptReader::Assign(ParseNode* target, ParseNode* value) {
  if (target->KindName() == "get_log_field") return New("set_log_field", {target->arguments[0], value});
  if (target->KindName() == "node_value") return New("set_node_value", {target->arguments[0], value});
  if (target->KindName() == "variable_value") target = target->arguments[0];
  return New("set", {target, value});
}
