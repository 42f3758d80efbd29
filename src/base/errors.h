#pragma once

#include <exception>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/code_place.h"

// What is thrown when something fails: the message as data. Whoever shows it gets its text, in the reader's language,
// from GetErrorText (config/messages.h). Whoever catches an error and goes on has nothing else to do; the outermost
// handler of a process or request calls ReportError (tasks/).
class Error : public std::exception {
 public:
  // The message of a language key ("$lang_messages.ERROR_X", plain text around it allowed). The parameters become
  // param1 to param5 and appear in it as they stand.
  explicit Error(std::string_view key, std::initializer_list<std::string_view> parameters = {},
                 CodePlace where = CodePlace::Here());

  // A parameter that the message calls by another name.
  Error& With(std::string_view name, std::string_view value);
  // Ends the message with a text that is shown as it stands.
  void Append(std::string_view text);

  std::string key;
  std::vector<std::string> parameters;
  std::vector<std::pair<std::string, std::string>> namedParameters;
  std::string plainText;   // behind the message of the key
  std::string sourceFile;  // "src/config/options.cpp": where in the program it was raised
  unsigned line = 0;
  std::string scriptPosition;  // where in which script, and how the run got there; "" when none was running

  // For who has no language: the key, its parameters and the plain text.
  const char* what() const noexcept override { return description.c_str(); }
  std::string GetTraceback() const;

 private:
  std::string description;
};

// A text that is shown as it stands: nothing in it is evaluated.
Error PlainError(std::string_view text, CodePlace where = CodePlace::Here());
// For what cannot happen unless the program is wrong.
Error InternalError(CodePlace where = CodePlace::Here());

// The connection to another machine broke, or it fell silent: a second attempt may succeed.
struct ConnectionLost : Error {
  using Error::Error;
};

// A file could not be written, mostly because the disk is full. What others can do without is no reason to fail.
struct WriteError : Error {
  using Error::Error;
};

// A database server refuses a statement. The connection goes on.
struct SQLStatementError : Error {
  SQLStatementError(std::string_view server, std::string_view reason, std::string_view statement,
                    CodePlace where = CodePlace::Here());
};

// Ends the run, task or request from wherever it is: all is done. It is no error, and no handler of errors sees it.
struct EndOfRun {};

// "in subroutine x() at node:line, called from ..." for the script that runs in this thread; "" without one. The
// interpreter sets it, and each new error asks it.
inline std::string (*describeScriptPosition)() = nullptr;

// Runs the work. The message of an error in it ends with the note, which says what was being done, such as the file
// that was being read.
void WithErrorNote(const std::function<std::string()>& note, const std::function<void()>& work);

// Runs the work. What the standard library throws in it, such as "out of memory", becomes an error like all others.
// For the outermost function of a process or thread.
void TranslateExceptions(const std::function<void()>& work);

std::string GetVersionString();
