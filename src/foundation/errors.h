#pragma once

#include <functional>
#include <initializer_list>
#include <source_location>

#include "foundation/sstring.h"

class RunContext;

// Every failure goes one way: the message is composed in the context's error stream, registered
// (task log, error files) and thrown as an sstring. The thrown text is final: handlers show it as
// it stands and call ResetErrorStream before the next piece of work.

// Raises the message of a language key ("$lang_messages.ERROR_X", plain text around it allowed).
// The parameters become param1 to param5 and appear in the message as they stand.
[[noreturn]] void RaiseMessage(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters = {},
                               std::source_location where = std::source_location::current());

// Raises a text that is shown as it stands: nothing in it is evaluated.
[[noreturn]] void RaiseText(RunContext& ctx, std::string_view text,
                            std::source_location where = std::source_location::current());

// The text of a message that is not an error, with its parameters.
sstring GetMessageText(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters = {});
// Tells the user of something that the work goes on in spite of: on the standard error stream and in the message log.
void ReportWarning(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters = {});

// For what cannot happen unless the program is wrong.
[[noreturn]] void RaiseInternalError(RunContext& ctx, std::source_location where = std::source_location::current());

// Says what is being done, such as the file that is being read: the text is appended, as it stands, to the message of
// every error that is raised during the lifetime of the note.
class ErrorNote {
 public:
  ErrorNote(RunContext& ctx, std::function<sstring()> text);
  ~ErrorNote();
  ErrorNote(const ErrorNote&) = delete;
  ErrorNote& operator=(const ErrorNote&) = delete;

 private:
  RunContext& ctx;
};

// Runs the work. What the standard library throws in it, such as "out of memory", becomes an error like all others.
// For the outermost function of a process or thread.
void TranslateExceptions(RunContext& ctx, const std::function<void()>& work);

// Raises what the error stream holds, and the two steps around it, for the places that compose a message themselves.
[[noreturn]] void RaiseError(RunContext& ctx, const char* sourceFile, unsigned long line);
void ThrowIfHandlingError(RunContext& ctx);
int RegisterError(RunContext& ctx);
void ResetErrorStream(RunContext& ctx);
void AddCalledFrom(RunContext& ctx, const char* sourceFile, unsigned long line);

// The message with which a controlled end of the program travels; it is not an error.
inline constexpr const char* noErrorExit = "No error -- exit";

sstring GetVersionString();
sstring GetPlatformText(RunContext& ctx);
