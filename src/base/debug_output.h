#pragma once

#include <ostream>
#include <string_view>

#include "base/run_context.h"

// Diagnostic lines come in categories. Each has a letter, which switches it on in the option "verbose"; a
// category's number is the place of its letter here. Category 0 is always on: the ordinary output of the run.
inline constexpr std::string_view debugLetters = "*wbePgfpidDslamnNvtTqQocuU";

constexpr int DebugCategory(char letter) {
  return static_cast<int>(debugLetters.find(letter));
}

// The stream of a category, or null while it is off.
std::ostream* GetDebugStream(RunContext& ctx, int category);
// What stands before a debug line: "[c]: ", and the time and process when the letters "o" and "u" ask for them.
void WriteDebugPrefix(RunContext& ctx, std::ostream& out, int category);

// Cheap enough for inner loops, once the first question of the context has been answered.
inline bool IsDebugOn(RunContext& ctx, char letter) {
  if (ctx.verboseMaskComputed) return (ctx.verboseMask >> DebugCategory(letter)) & 1;
  return GetDebugStream(ctx, DebugCategory(letter)) != nullptr;
}

// Writes the parts as one line of the category, such as DebugLine(ctx, 'c', "Deleted IPC file: ", path), if it is on.
template <class... Parts>
void DebugLine(RunContext& ctx, char letter, const Parts&... parts) {
  if (!IsDebugOn(ctx, letter)) return;
  std::ostream* out = GetDebugStream(ctx, DebugCategory(letter));
  if (!out) return;
  WriteDebugPrefix(ctx, *out, DebugCategory(letter));
  (*out << ... << parts) << '\n';
}

// The letters of the categories that are on, for a child process that is to be as talkative as this one.
sstring GetVerboseLetters(RunContext& ctx);

// The local time as "05/Mar/2024 14:03:09".
sstring GetCurrentTimeString();

// Appends a line to Messages.log, the record of what the installation's processes did. Does nothing while message
// logging is off, and never raises.
void LogToMessagesFile(std::string_view message);
