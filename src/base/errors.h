#pragma once

#include <exception>
#include <functional>
#include <initializer_list>
#include <source_location>
#include <string>
#include <string_view>

#include "base/sstring.h"

class RunContext;

// What is thrown when something fails. The message is finished: handlers show it as it stands. Whoever catches an error
// and goes on has nothing else to do; the outermost handler of a process or request calls ReportError (tasks/).
class Error : public std::exception {
 public:
  explicit Error(std::string_view message, std::source_location where = std::source_location::current());

  std::string message;
  std::string sourceFile;  // "src/config/options.cpp": where in the program it was raised
  unsigned line = 0;
  std::string scriptPosition;  // where in which script, and how the run got there; "" when none was running

  const char* what() const noexcept override { return message.c_str(); }
  std::string GetTraceback() const;
};

// The connection to another machine broke, or it fell silent: a second attempt may succeed.
struct ConnectionLost : Error {
  using Error::Error;
};

// A database server refuses a statement. The connection goes on.
struct SQLStatementError : Error {
  SQLStatementError(RunContext& ctx, std::string_view server, std::string_view reason, std::string_view statement,
                    std::source_location where = std::source_location::current());
};

// Ends the run, task or request from wherever it is: all is done. It is no error, and no handler of errors sees it.
struct EndOfRun {};

// Raises the message of a language key ("$lang_messages.ERROR_X", plain text around it allowed).
// The parameters become param1 to param5 and appear in the message as they stand.
[[noreturn]] void RaiseMessage(RunContext& ctx, const char* message,
                               std::initializer_list<std::string_view> parameters = {},
                               std::source_location where = std::source_location::current());

// Raises a text that is shown as it stands: nothing in it is evaluated.
[[noreturn]] void RaiseText(RunContext& ctx, std::string_view text,
                            std::source_location where = std::source_location::current());

// For what cannot happen unless the program is wrong.
[[noreturn]] void RaiseInternalError(RunContext& ctx, std::source_location where = std::source_location::current());

// The text of a message that is not an error, with its parameters.
std::string GetMessageText(RunContext& ctx, const char* message,
                           std::initializer_list<std::string_view> parameters = {});
// Tells the user of something that the work goes on in spite of: on the standard error stream and in the message log.
void ReportWarning(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters = {});

// Runs the work. The message of an error in it ends with the note, which says what was being done, such as the file
// that was being read.
void WithErrorNote(const std::function<std::string()>& note, const std::function<void()>& work);

// Runs the work. What the standard library throws in it, such as "out of memory", becomes an error like all others.
// For the outermost function of a process or thread.
void TranslateExceptions(RunContext& ctx, const std::function<void()>& work);

std::string GetVersionString();
std::string GetPlatformText(RunContext& ctx);
