/*
 * Builds the text of an error in `ctx.errorStream`, records it with a traceback in the context and
 * throws it as an `sstring`. The raising functions write the text and end in RaiseError, which has
 * RegisterError expand it, add the notes and tell the hook. `errorRegistered` keeps one error from
 * being recorded twice, and `handlingError` stops failures during this work from starting another;
 * ResetErrorStream takes both down. Hooks may be unset, and then their step is left out.
 */
#include "foundation/errors.h"

#include <sys/utsname.h>

#include <cstdio>
#include <cstring>
#include <new>
#include <utility>

#include "foundation/debug_output.h"
#include "foundation/hooks.h"
#include "foundation/run_context.h"

namespace {

// Source files are named from src/ on, wherever the program was compiled.
std::string_view SourceFileName(std::string_view path) {
  // The last "/src/" counts, without its first slash: /build/src/fields/a.cpp becomes
  // src/fields/a.cpp.
  size_t start = path.rfind("/src/");
  return start == path.npos ? path : path.substr(start + 1);
}

void BeginMessage(RunContext& ctx) {
  ThrowIfHandlingError(ctx);
  ctx.errorStream->str("");
}

void SetTraceback(RunContext& ctx, const char* sourceFile, unsigned long line) {
  ctx.errorSourceFile = SourceFileName(sourceFile);
  ctx.errorLine = line;
  ctx.errorTraceback = "\n    " + ctx.productName + ": " + ctx.errorSourceFile + ":" + std::to_string(line) + "\n";
  if (hooks.describeScriptPosition) ctx.errorTraceback += hooks.describeScriptPosition(ctx);
}

// Returns what the message lacks in early start-up, when it is its key and its parameters.
sstring SetParameters(RunContext& ctx, std::initializer_list<std::string_view> parameters) {
  sstring list;
  if (parameters.size() == 0) return list;
  if (!hooks.setMessageParameter) {
    const char* divider = ": ";
    for (std::string_view value : parameters) list.append(std::exchange(divider, ", ")).append(value);
    return list;
  }
  // A parameter that this message does without must not show what an earlier one left there.
  static constexpr const char* names[] = {"param1", "param2", "param3", "param4", "param5"};
  // Five names are set each time: those without a value to empty text, and a sixth parameter would
  // be dropped.
  auto value = parameters.begin();
  for (const char* name : names)
    hooks.setMessageParameter(ctx, name, value == parameters.end() ? std::string_view() : *value++);
  return list;
}

}  // namespace

void RaiseMessage(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters,
                  std::source_location where) {
  BeginMessage(ctx);
  *ctx.errorStream << message << SetParameters(ctx, parameters);
  RaiseError(ctx, where.file_name(), where.line());
}

sstring GetMessageText(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters) {
  sstring text = message + SetParameters(ctx, parameters);
  // A message that the language lacks is shown by its key.
  bool wasHandlingError = std::exchange(ctx.handlingError, true);
  // With `handlingError` set, an error raised in here throws before it touches the error stream,
  // and the text stays as it was.
  try {
    if (hooks.expandText) text = hooks.expandText(ctx, text);
  } catch (const sstring&) {
  }
  ctx.handlingError = wasHandlingError;
  return text;
}

void ReportWarning(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters) {
  sstring text = GetMessageText(ctx, message, parameters);
  std::fprintf(stderr, "%s\n", text.c_str());
  LogToMessagesFile(text);
}

void RaiseText(RunContext& ctx, std::string_view text, std::source_location where) {
  BeginMessage(ctx);
  *ctx.errorStream << text;
  // Keeps RegisterError from expanding the text, which is to be shown as it stands.
  ctx.errorTextIsFinal = true;
  RaiseError(ctx, where.file_name(), where.line());
}

void RaiseInternalError(RunContext& ctx, std::source_location where) {
  sstring position = sstring(SourceFileName(where.file_name())) + ":" + std::to_string(where.line());
  RaiseMessage(ctx, "$lang_messages.ERROR_INTERNAL_MISC", {position}, where);
}

void RaiseError(RunContext& ctx, const char* sourceFile, unsigned long line) {
  ThrowIfHandlingError(ctx);
  // Somebody may have caught the last error without ResetErrorStream; new text makes a new error.
  if (ctx.errorStream->tellp() > 0) ctx.errorRegistered = false;
  // Before RegisterError, so that the hook it calls finds the new traceback.
  SetTraceback(ctx, sourceFile, line);
  RegisterError(ctx);
  throw sstring(ctx.errorMessage);
}

// The text is made only if an error is registered while the note exists, so what the function
// refers to must live as long.
ErrorNote::ErrorNote(RunContext& ctx, std::function<sstring()> text) : ctx(ctx) {
  ctx.errorNotes.push_back(std::move(text));
}

ErrorNote::~ErrorNote() {
  // Removes the last note whichever it is, so notes must go in the reverse order of their making,
  // as local variables do.
  ctx.errorNotes.pop_back();
}

void TranslateExceptions(RunContext& ctx, const std::function<void()>& work) {
  try {
    // An `sstring` from RaiseError matches neither handler and passes through unchanged.
    // std::bad_alloc is a std::exception too, so its handler has to come first.
    work();
  } catch (const std::bad_alloc&) {
    RaiseMessage(ctx, "$lang_messages.ERROR_OUT_OF_MEMORY2");
  } catch (const std::exception& error) {
    RaiseText(ctx, sstring("Internal: ") + error.what());
  }
}

void ThrowIfHandlingError(RunContext& ctx) {
  if (ctx.handlingError) throw sstring("Error occurred while handling error");
}

int RegisterError(RunContext& ctx) {
  if (ctx.errorRegistered) return 0;
  ctx.errorRegistered = true;
  ctx.errorMessage = ctx.errorStream->str();
  // Empty from here on, so that RaiseError can tell by `tellp` whether new text was written since.
  ctx.errorStream->str("");
  bool textIsFinal = std::exchange(ctx.errorTextIsFinal, false);

  // What fails from here on must not take the place of the error that is being reported.
  bool wasHandlingError = std::exchange(ctx.handlingError, true);
  try {
    if (hooks.expandText && !textIsFinal) ctx.errorMessage = hooks.expandText(ctx, ctx.errorMessage);
  } catch (const sstring&) {
  }
  // This text is compared again below and must stay exact, so it gets no notes. For other errors
  // the newest note comes first.
  if (!(ctx.errorMessage == noErrorExit)) {
    for (auto note = ctx.errorNotes.rbegin(); note != ctx.errorNotes.rend(); ++note) ctx.errorMessage += (*note)();
  }
  try {
    if (hooks.errorRegistered && !(ctx.errorMessage == noErrorExit)) hooks.errorRegistered(ctx);
  } catch (const sstring&) {
  }
  ctx.handlingError = wasHandlingError;
  return 0;
}

void ResetErrorStream(RunContext& ctx) {
  ctx.errorStream = std::make_unique<std::ostringstream>();
  ctx.errorTextIsFinal = false;
  // Called while `errorRegistered` is still set, and not at all if no error was registered.
  if (ctx.errorRegistered && hooks.errorHandled) hooks.errorHandled(ctx);
  ctx.errorRegistered = false;
  ctx.handlingError = false;
}

void AddCalledFrom(RunContext& ctx, const char* sourceFile, unsigned long line) {
  ctx.errorTraceback += "    called from: " + sstring(SourceFileName(sourceFile)) + ":" + std::to_string(line) + "\n";
}

sstring GetVersionString() {
  return "8.1.1.1";
}

sstring GetPlatformText(RunContext& ctx) {
  sstring platform = "UNIX/Other";
  // Details such as the host name are given only if the option is exactly "true".
  if (!hooks.readOption || !(hooks.readOption(ctx, "security.show_full_operating_system_details_in_errors") == "true"))
    return platform;
  utsname system;
  if (uname(&system) != 0) return "unknown";
  return platform + " (" + system.sysname + " " + system.nodename + " " + system.release + " " + system.version + " " +
         system.machine + ")";
}
