#include "base/errors.h"

#include <sys/utsname.h>

#include <cstdio>
#include <new>
#include <utility>

#include "base/debug_output.h"
#include "base/hooks.h"
#include "base/run_context.h"
#include "base/system_facts.h"

namespace {

// Source files are named from src/ on, wherever the program was compiled.
std::string_view SourceFileName(std::string_view path) {
  size_t start = path.rfind("/src/");
  return start == path.npos ? path : path.substr(start + 1);
}

[[noreturn]] void Raise(RunContext& ctx, std::string_view message, const std::source_location& where) {
  Error error(message, where);
  if (hooks.describeScriptPosition) error.scriptPosition = hooks.describeScriptPosition(ctx);
  throw error;
}

// Returns what the message lacks in early start-up, when it is its key and its parameters.
std::string SetParameters(RunContext& ctx, std::initializer_list<std::string_view> parameters) {
  std::string list;
  if (parameters.size() == 0) return list;
  if (!hooks.setMessageParameter) {
    const char* divider = ": ";
    for (std::string_view value : parameters) list.append(std::exchange(divider, ", ")).append(value);
    return list;
  }
  // A parameter that this message does without must not show what an earlier one left there.
  static constexpr const char* names[] = {"param1", "param2", "param3", "param4", "param5"};
  auto value = parameters.begin();
  for (const char* name : names)
    hooks.setMessageParameter(ctx, name, value == parameters.end() ? std::string_view() : *value++);
  return list;
}

}  // namespace

Error::Error(std::string_view message, std::source_location where)
    : message(message), sourceFile(SourceFileName(where.file_name())), line(where.line()) {}

std::string Error::GetTraceback() const {
  return "\n    " + sourceFile + ":" + std::to_string(line) + "\n" + scriptPosition;
}

std::string GetMessageText(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters) {
  std::string text = message + SetParameters(ctx, parameters);
  // A message that the language lacks is shown by its key, and so are the messages about what it lacks.
  static thread_local bool isExpanding = false;
  if (!hooks.expandText || isExpanding) return text;
  struct Expanding {
    Expanding() { isExpanding = true; }
    ~Expanding() { isExpanding = false; }
  } expanding;
  try {
    return hooks.expandText(ctx, text);
  } catch (const Error&) {
    return text;
  }
}

void RaiseMessage(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters,
                  std::source_location where) {
  Raise(ctx, GetMessageText(ctx, message, parameters), where);
}

void RaiseText(RunContext& ctx, std::string_view text, std::source_location where) {
  Raise(ctx, text, where);
}

void RaiseInternalError(RunContext& ctx, std::source_location where) {
  const std::string position = std::string(SourceFileName(where.file_name())) + ":" + std::to_string(where.line());
  RaiseMessage(ctx, "$lang_messages.ERROR_INTERNAL_MISC", {position}, where);
}

void ReportWarning(RunContext& ctx, const char* message, std::initializer_list<std::string_view> parameters) {
  const std::string text = GetMessageText(ctx, message, parameters);
  std::fprintf(stderr, "%s\n", text.c_str());
  LogToMessagesFile(text);
}

SQLStatementError::SQLStatementError(RunContext& ctx, std::string_view server, std::string_view reason,
                                     std::string_view statement, std::source_location where)
    : Error("", where) {
  constexpr size_t longest = 500;
  const std::string shown(statement.substr(0, longest));
  message = GetMessageText(ctx, "$lang_messages.ERROR_SQL_STATEMENT",
                           {server, reason, statement.size() > longest ? shown + "..." : shown});
}

void WithErrorNote(const std::function<std::string()>& note, const std::function<void()>& work) {
  try {
    work();
  } catch (Error& error) {
    error.message += note();
    throw;
  }
}

void TranslateExceptions(RunContext& ctx, const std::function<void()>& work) {
  try {
    work();
  } catch (const Error&) {
    throw;
  } catch (const std::bad_alloc&) {
    const uint64_t megabytes = GetUsedMemoryBytes() >> 20;
    RaiseMessage(ctx, "$lang_messages.ERROR_OUT_OF_MEMORY2", {std::to_string(megabytes)});
  } catch (const std::exception& error) {
    RaiseText(ctx, std::string("Internal: ") + error.what());
  }
}

// The compiler must not take it apart: tests make a newer program by writing another version into the file of this one.
static const char* const volatile version = "8.1.1.1";

std::string GetVersionString() {
  return version;
}

std::string GetPlatformText(RunContext& ctx) {
  std::string platform = "UNIX/Other";
  if (!hooks.readOption || hooks.readOption(ctx, "security.show_full_operating_system_details_in_errors") != "true")
    return platform;
  utsname system;
  if (uname(&system) != 0) return "unknown";
  return platform + " (" + system.sysname + " " + system.nodename + " " + system.release + " " + system.version + " " +
         system.machine + ")";
}
