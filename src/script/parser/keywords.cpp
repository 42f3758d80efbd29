// Declarations, statements with a syntax of their own, and what holds the statements of a text together.

#include <algorithm>
#include <unordered_map>

#include "base/errors.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/node_files.h"
#include "config/process_state.h"
#include "config/rights.h"
#include "script/interp/evaluate.h"
#include "script/interp/interpreter.h"
#include "script/interp/subroutines.h"
#include "script/interp/variables.h"
#include "script/parser/script_reader.h"

// `position` lets the reader start in the middle of a text, as embedded statements need. The
// session is held by reference and shared with the readers of included nodes, so it has to outlive
// them.
ScriptReader::ScriptReader(RunContext& ctx, std::string_view text, size_t position, ConfigNode* source,
                           FieldNames fieldNames, ParseSession& session)
    : tree(std::make_shared<ParseTree>(source)),
      cursor(text, position),
      ctx(ctx),
      source(source),
      fieldNames(fieldNames),
      session(session) {
  tree->givesLastAnswer = fieldNames == FieldNames::Log;
}

ParseNode* ScriptReader::ReadStatements() {
  std::vector<ParseNode*> statements;
  // The closing signs are not taken here; the caller that opened the list expects them.
  auto atEnd = [this] { return cursor.AtEnd() || *cursor == ')' || *cursor == '}' || cursor.StartsWith("=}"); };
  for (cursor.SkipWhitespace(); !atEnd(); cursor.SkipWhitespace()) {
    statements.push_back(ReadExpression());
    if (!cursor.Take(";")) {
      // A single statement without ";" isn't wrapped. So "(a)" is the same node as "a", and checks
      // of its kind or of a constant see through the parentheses. "a;" does become a sequence.
      if (statements.size() == 1) return statements[0];
      break;
    }
  }
  if (statements.empty()) return tree->NewText("", cursor.Line());
  ParseNode* sequence = tree->New(*FindNodeKind("concatenate"), statements[0]->line, statements);
  // Tells a list of statements from texts joined with ".", which have the same kind.
  sequence->isSequence = true;
  return sequence;
}

void ScriptReader::Expect(char expected) {
  cursor.SkipWhitespace();
  if (*cursor == expected) return cursor.Advance(1);
  std::string found = cursor.AtEnd() ? "the end of the text" : std::string("'") + *cursor + "'";
  RaiseSyntaxError(std::string("Expected ") + expected + " in expression; found " + found);
}

// `kind` has to be a name that FindNodeKind knows, because its result is used without a test. The
// line is that of the first argument, since the cursor may already be lines further.
ParseNode* ScriptReader::New(std::string_view kind, std::initializer_list<ParseNode*> arguments) {
  int line = arguments.size() > 0 ? (*arguments.begin())->line : cursor.Line();
  return tree->New(*FindNodeKind(kind), line, arguments);
}

// --- Errors

// The text of a message; its key before the language modules can be read, when scripts run already.
static std::string MessageText(RunContext& ctx, const std::string& key) {
  return ctx.processState.root->HasSubnode(key) ? ExpandText(ctx, "$" + key) : key;
}

void ScriptReader::RaiseSyntaxError(const std::string& message) {
  RaiseWithExcerpt("Syntax error: " + message);
}

void ScriptReader::RaiseWithExcerpt(const std::string& message) {
  // Set before MessageText expands the message below.
  SetMessageParameter(ctx, "parsing_node", tree->SourcePath());
  const char* place = source ? "lang_messages.ERROR_WHILE_PARSING_NODE" : "lang_messages.ERROR_WHILE_PARSING";
  const size_t line = cursor.Line() + (source ? FindFirstLine(source) : 1) - 1;
  const std::string dashes(60, '-');
  throw PlainError(message + "\n\n" + MessageText(ctx, place) + " (line " + std::to_string(line) + "):\n\n" + dashes +
                   "\n" + cursor.Excerpt() + "\n" + dashes + "\n");
}

void ScriptReader::RaiseUnexpected() {
  SetMessageParameter(ctx, "p", cursor.AtEnd() ? std::string_view("the end") : cursor.text.substr(cursor.position, 1));
  RaiseSyntaxError(MessageText(ctx, "lang_messages.ERROR_EXPECTED_VSI"));
}

void ScriptReader::RaiseUnknownVariable(std::string_view name, bool isCalled) {
  SetMessageParameter(ctx, "variable_name", name);
  SetMessageParameter(ctx, "parsing_location", "expression");
  std::string message = MessageText(ctx, "lang_messages.ERROR_UNKNOWN_VARIABLE");
  const std::string declared(name);
  // CheckVariable looks for the "(" before it moves the cursor back, so the advice here can tell a
  // misspelt call from a missing declaration.
  if (isCalled) {
    message += "; there is no built-in or subroutine of this name either";
  } else if (fieldNames == FieldNames::Log) {
    message += "; the log has no such field";
  } else {
    message += "; declare it first: string " + declared + "; or, for a part of a group: node " + declared + ";";
  }
  RaiseSyntaxError(message);
}

// --- Keywords

ScriptReader::KeywordReader ScriptReader::FindKeyword(std::string_view word) const {
  // Several words share a reader, so each reader is given the word it was found by.
  static const std::unordered_map<std::string_view, KeywordReader> readers = {
      {"int", &ScriptReader::ReadDeclaration},    {"float", &ScriptReader::ReadDeclaration},
      {"string", &ScriptReader::ReadDeclaration}, {"bool", &ScriptReader::ReadDeclaration},
      {"table", &ScriptReader::ReadDeclaration},  {"data", &ScriptReader::ReadDeclaration},
      {"node", &ScriptReader::ReadDeclaration},   {"if", &ScriptReader::ReadIf},
      {"while", &ScriptReader::ReadWhile},        {"for", &ScriptReader::ReadFor},
      {"foreach", &ScriptReader::ReadForEach},    {"next", &ScriptReader::ReadPlain},
      {"last", &ScriptReader::ReadPlain},         {"return", &ScriptReader::ReadPlain},
      {"entire_line", &ScriptReader::ReadPlain},  {"print", &ScriptReader::ReadPrint},
      {"include", &ScriptReader::ReadInclude},    {"subroutine", &ScriptReader::ReadSubroutine},
  };
  auto reader = readers.find(word);
  return reader == readers.end() ? nullptr : reader->second;
}

ParseNode* ScriptReader::ReadKeyword(std::string_view word) {
  KeywordReader reader = FindKeyword(word);
  // Null lets ReadNamed go on to built-ins and subroutines. The word itself has been read already,
  // and the reader starts behind it.
  return reader ? (this->*reader)(word) : nullptr;
}

// A keyword would be read as such wherever the variable is used.
std::string_view ScriptReader::ReadVariableName() {
  std::string_view name = ReadIdentifier();
  if (FindKeyword(name))
    RaiseSyntaxError("'" + std::string(name) + "' is a keyword and can't be the name of a variable");
  return name;
}

ParseNode* ScriptReader::ReadPlain(std::string_view word) {
  // Apart from "entire_line", the word is also the name of the node kind.
  return New(word == "entire_line" ? "current_log_line" : word);
}

ParseNode* ScriptReader::ReadPrint(std::string_view) {
  return ReadBuiltinCall(*FindNodeKind("expand"), cursor.Line());
}

// "int a, b = 2": declares the names one by one, each with its value if it has one.
ParseNode* ScriptReader::ReadDeclaration(std::string_view word) {
  std::vector<ParseNode*> steps;
  do {
    std::string_view name = ReadVariableName();
    int line = cursor.Line();
    // Known from here on, even in its own initial value, though the node is made only when the
    // step runs.
    session.declaredNames.emplace(name);
    ParseNode* variable = tree->NewText(name, line);
    steps.push_back(New("define_local_variable", {variable, tree->NewText(word, line)}));
    cursor.SkipWhitespace();
    // "=}" ends an embedded script and starts no value.
    if (*cursor == '=' && cursor[1] != '}') {
      cursor.Advance(1);
      // Level 1 lies just above assignments, so the value stops before another "=". The "," that
      // leads to the next name ends it as well.
      steps.push_back(New("set", {variable, ReadExpression(1)}));
    }
  } while (cursor.Take(","));
  // "int a, b = 2" gives three steps: define a, define b, set b. A single step needs no do_all
  // around it.
  return steps.size() == 1 ? steps[0] : tree->New(*FindNodeKind("do_all"), steps[0]->line, steps);
}

bool ScriptReader::TakeClause(std::string_view word) {
  // Tries on a copy, so that a ";" before the word is used up only if the word really follows. In
  // "if a then b; c" the ";" stays and ends the statement.
  TextCursor ahead = cursor;
  ahead.SkipWhitespace();
  if (ahead.Take(";")) ahead.SkipWhitespace();
  // The word has to end here, so "elsewhere" is not taken as "else".
  if (!ahead.Take(word) || IsNameCharacter(*ahead)) return false;
  cursor = ahead;
  return true;
}

ParseNode* ScriptReader::ReadIf(std::string_view) {
  std::vector<std::pair<ParseNode*, ParseNode*>> branches;  // conditions and actions
  ParseNode* result = nullptr;
  // Collects a chain of "else if" in a loop, so that its length doesn't deepen the recursion.
  // Without a final "else" the result stays null.
  do {
    ParseNode* condition = ReadExpression();
    CheckCondition(*condition);
    if (!TakeClause("then")) RaiseSyntaxError(MessageText(ctx, "lang_messages.ERROR_MISSING_THEN"));
    branches.emplace_back(condition, ReadExpression());
    if (!TakeClause("else")) break;
    cursor.SkipWhitespace();
    // TakeClause would step over a ";" and read "else; if" as "else if", so the ";" is tested
    // first.
    if (*cursor == ';' || !TakeClause("if")) result = ReadExpression();
  } while (!result);
  // Builds from the last branch to the first, each becoming the "else" of the one before. "if a
  // then b else if c then d else e" first gives (c, d, e), then (a, b, that).
  for (; !branches.empty(); branches.pop_back()) {
    auto [condition, action] = branches.back();
    result = result ? New("if", {condition, action, result}) : New("if", {condition, action});
  }
  return result;
}

ParseNode* ScriptReader::ReadWhile(std::string_view) {
  Expect('(');
  ParseNode* condition = ReadExpression();
  Expect(')');
  return New("while", {condition, ReadExpression()});
}

ParseNode* ScriptReader::ReadFor(std::string_view) {
  Expect('(');
  // The first two parts can't be empty, since no operand starts with ";". The third can, because
  // ReadPrimary gives an empty text before ")".
  ParseNode* initialization = ReadExpression();
  Expect(';');
  ParseNode* condition = ReadExpression();
  Expect(';');
  ParseNode* continuation = ReadExpression();
  Expect(')');
  return New("for", {initialization, condition, continuation, ReadExpression()});
}

// "foreach x 'path' (statements)": the node and the body are an operand each.
ParseNode* ScriptReader::ReadForEach(std::string_view) {
  std::string_view name = ReadIdentifier();
  int line = cursor.Line();
  // The loop doesn't declare its variable; the name has to be known before.
  CheckVariable(name);
  ParseNode* container = ReadContainer();
  return New("foreach", {tree->NewText(name, line), container, ReadExpression()});
}

// The body follows in parentheses. So "rows (" is no call when there is a variable of that name.
ParseNode* ScriptReader::ReadContainer() {
  TextCursor start = cursor;
  cursor.SkipWhitespace();
  int line = cursor.Line();
  std::string_view name = ReadName();
  cursor.SkipWhitespace();
  if (*cursor == '(' && IsVariable(name)) return New("variable_value", {tree->NewText(name, line)});
  // Not a variable with the body behind it, so the container is read again from its start. A
  // quoted path gets here too, as ReadName finds no name in it.
  cursor = start;
  return ReadOperand();
}

// "include 'lib.x.y'" puts the statements of that node here. A text gets each node once.
ParseNode* ScriptReader::ReadInclude(std::string_view) {
  int line = cursor.Line();
  ParseNode* operand = ReadOperand();
  // An unquoted name was read as a variable; its first argument is the name itself.
  if (operand->KindName() == "variable_value") operand = operand->arguments[0];
  if (!operand->IsConstant()) RaiseSyntaxError("include needs the name of a node");
  ConfigNode* node = FindVariable(ctx, operand->constant.Text(ctx), source);
  if (!node) RaiseSyntaxError("there is no " + std::string(operand->constant.Text(ctx)) + " to include");
  // Has to come before the test for repeated nodes: a node that is still being read is also listed
  // as included, and the circle would pass silently as an empty text.
  if (std::ranges::find(session.beingRead, node) != session.beingRead.end()) {
    RaiseSyntaxError(std::string(node->GetFullName()) + " includes itself");
  }
  if (std::ranges::find(session.included, node) != session.included.end()) return tree->NewText("", line);
  session.included.push_back(node);

  // The shared session makes names declared in the included text known to the rest of this one.
  // With the node as source, errors name it and look-ups start from it.
  ScriptReader reader(ctx, node->GetText(), 0, node, fieldNames, session);
  // The root returned below becomes part of this tree, so the included tree is kept alive along
  // with it.
  tree->included.push_back(reader.ReadAll());
  return tree->included.back()->root;
}

// "subroutine(name(string a, node b), (statements))"
ParseNode* ScriptReader::ReadSubroutine(std::string_view) {
  Expect('(');
  std::string_view name = ReadIdentifier();
  int line = cursor.Line();
  const NodeKind* builtin = FindNodeKind(name);
  // ReadNamed asks for keywords and callable built-ins first, so a subroutine of such a name could
  // not be called.
  if (FindKeyword(name) || (builtin && IsCallable(*builtin))) {
    RaiseSyntaxError("'" + std::string(name) + "' is a built-in and can't be the name of a subroutine");
  }
  std::vector<Parameter> parameters = ReadParameters();
  // The body may use the parameters, so their names have to be known before it is read.
  for (const Parameter& parameter : parameters) session.declaredNames.insert(parameter.name);
  // Declared before the body is read, so that the subroutine can call itself.
  Subroutine& subroutine = DeclareSubroutine(ctx, name, parameters);
  Expect(',');
  ParseNode* body = ReadExpression();
  Expect(')');
  ParseNode* definition = tree->New(*FindNodeKind("subroutine"), line, {tree->NewText(name, line), body});
  // The parameters are moved only now, after their last use above.
  definition->prepared =
      std::make_shared<SubroutineDefinition>(SubroutineDefinition{&subroutine, std::move(parameters)});
  return definition;
}

std::vector<Parameter> ScriptReader::ReadParameters() {
  std::vector<Parameter> parameters;
  cursor.SkipWhitespace();
  // Without parentheses behind the name there are no parameters: "subroutine(name, (statements))".
  if (!cursor.Take("(")) return parameters;
  for (cursor.SkipWhitespace(); *cursor != ')'; cursor.SkipWhitespace()) {
    if (!parameters.empty()) Expect(',');
    cursor.SkipWhitespace();
    std::string_view typeName = ReadName();
    NodeType type = FindTypeOfName(typeName);
    // This also ends the loop when the text stops before the ")", since no type name is found
    // there.
    if (type == NodeType::None) {
      RaiseWithExcerpt("Internal: unknown node type '" + std::string(typeName) + "' in SetTypeFromTypeName()");
    }
    parameters.push_back({std::string(ReadVariableName()), type});
  }
  Expect(')');
  return parameters;
}

// --- Whole texts

std::shared_ptr<ParseTree> ScriptReader::ReadAll() {
  // Also guards the outermost text against including itself.
  session.beingRead.push_back(source);
  tree->root = ReadStatements();
  // ReadStatements has taken each ";" it could use, so whatever is left, such as a stray ")",
  // makes this raise.
  if (!cursor.AtEnd()) Expect(';');
  session.beingRead.pop_back();
  if (processSwitches.parsingDebug) {
    OwnedNode parsed(tree->ToConfigNode(ctx));
    *ctx.debugStream << "[KORVANE_PARSING_DEBUG]: " << tree->SourcePath() << '\n' << ToConfigText(parsed.get()) << '\n';
  }
  return tree;
}

// A script stands in a node of the installation. Any other text, also one among the values of this run, may come from a
// request: it runs only for who could change the installation, too.
static void RequirePlace(RunContext& ctx, ConfigNode* source) {
  const ProcessState& state = ctx.processState;
  ConfigNode* node = source;
  while (node && node != state.root && node != state.volatileNode) node = node->GetParent();
  // The climb stops at the volatile node, even if that should lie below the root. A null source,
  // or a node whose parents don't lead to the root, needs the right as well.
  if (!node || node == state.volatileNode) RequireChangeAllowed(ctx);
}

std::shared_ptr<const ParseTree> ParseInfixStatements(RunContext& ctx, std::string_view text, ConfigNode* source,
                                                      FieldNames fieldNames) {
  RequirePlace(ctx, source);
  // Declared names and the list of included nodes hold for this one text.
  ParseSession session;
  return ScriptReader(ctx, text, 0, source, fieldNames, session).ReadAll();
}

std::shared_ptr<const ParseTree> ParseEmbeddedStatements(RunContext& ctx, std::string_view text, size_t& cursor,
                                                         ConfigNode* source) {
  ParseSession session;
  ScriptReader reader(ctx, text, cursor, source, FieldNames::None, session);
  // Not ReadAll, which expects the text to end; here it goes on behind "=}".
  reader.tree->root = reader.ReadStatements();
  reader.Expect('=');
  reader.Expect('}');
  // The caller goes on behind the "=}". If reading raises, its cursor is unchanged.
  cursor = reader.cursor.position;
  return reader.tree;
}
