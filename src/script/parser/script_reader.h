#pragma once

#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "script/parser/node_kinds.h"
#include "script/parser/parser.h"
#include "script/parser/text_cursor.h"

struct Parameter;
struct Subroutine;

// What the reader of a text shares with the readers of the texts that it includes.
struct ParseSession {
  std::set<std::string, std::less<>> declaredNames;  // by the code read so far
  std::vector<ConfigNode*> included;                 // each is read once
  std::vector<ConfigNode*> beingRead;                // the texts that include one another
};

// Reads one script text by recursive descent. An expression is an operand and every operator behind
// it that binds at least as tightly as the level asked for.
class ScriptReader {
 public:
  ScriptReader(RunContext& ctx, std::string_view text, size_t position, ConfigNode* source, FieldNames fieldNames,
               ParseSession& session);

  // The whole text.
  std::shared_ptr<ParseTree> ReadAll();
  // Statements up to the end of the text, ")", "}" or "=}".
  ParseNode* ReadStatements();
  // Passes blanks and this character; raises when another one stands there.
  void Expect(char expected);

  std::shared_ptr<ParseTree> tree;
  TextCursor cursor;

 private:
  // --- Operands and operators (expressions.cpp)
  // An operand and the operators behind it that bind at least as tightly as the level.
  ParseNode* ReadExpression(int level = 0);
  bool AtExpressionEnd() const;
  ParseNode* ReadOperand();
  ParseNode* ReadPrimary();
  ParseNode* ReadText();
  ParseNode* ReadNumber();
  ParseNode* ReadDereference();
  ParseNode* ReadNamed();
  ParseNode* FindField(std::string_view name, int line);  // null when there is no such field, or none is wanted here
  std::string_view ReadName();
  std::string_view ReadIdentifier();  // raises when there is none
  bool TakeConstantWord(std::string_view word);
  ParseNode* ReadBuiltinCall(const NodeKind& kind, int line);
  ParseNode* ReadSubroutineCall(Subroutine& subroutine, int line);
  // The operator here with its right side; null when it binds less tightly than the level.
  ParseNode* ReadOperator(ParseNode* left, int level);
  ParseNode* ReadJoinedTexts(ParseNode* left);
  ParseNode* ReadSubnodeOperator(ParseNode* left);
  ParseNode* ReadStep(ParseNode* left);
  ParseNode* ReadAssignment(ParseNode* left);
  ParseNode* Assign(ParseNode* target, ParseNode* value);
  // Two slips of the pen that would make a log filter take or leave every entry. They raise there, and only there.
  void CheckNumbers(const ParseNode& left, const ParseNode& right);  // a text compared as if it were a number
  void CheckCondition(const ParseNode& condition);                   // an assignment where a comparison is meant
  // Whether there is a variable of this name by now, or one was declared.
  bool IsVariable(std::string_view name);
  // Raises for a name that is read or assigned and is none. Paths are looked up when the script runs.
  void CheckVariable(std::string_view name);

  // --- Keywords (keywords.cpp)
  using KeywordReader = ParseNode* (ScriptReader::*)(std::string_view word);
  KeywordReader FindKeyword(std::string_view word) const;  // null when the word is none
  ParseNode* ReadKeyword(std::string_view word);           // the same
  ParseNode* ReadDeclaration(std::string_view word);
  ParseNode* ReadIf(std::string_view word);
  ParseNode* ReadWhile(std::string_view word);
  ParseNode* ReadFor(std::string_view word);
  ParseNode* ReadForEach(std::string_view word);
  ParseNode* ReadContainer();
  ParseNode* ReadPlain(std::string_view word);
  ParseNode* ReadPrint(std::string_view word);
  ParseNode* ReadInclude(std::string_view word);
  ParseNode* ReadSubroutine(std::string_view word);
  std::vector<Parameter> ReadParameters();
  std::string_view ReadVariableName();
  // Passes "then" or "else", also behind a ";".
  bool TakeClause(std::string_view word);

  ParseNode* New(std::string_view kind, std::initializer_list<ParseNode*> arguments = {});
  [[noreturn]] void RaiseSyntaxError(const std::string& message);
  [[noreturn]] void RaiseWithExcerpt(const std::string& message);
  [[noreturn]] void RaiseUnexpected();
  [[noreturn]] void RaiseUnknownVariable(std::string_view name, bool isCalled);

  RunContext& ctx;
  ConfigNode* source;
  FieldNames fieldNames;
  ParseSession& session;
};
