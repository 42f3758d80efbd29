#include "base/debug_output.h"

#include <unistd.h>

#include <algorithm>
#include <ctime>

#include "base/errors.h"
#include "base/growing_logs.h"
#include "base/hooks.h"
#include "base/installation.h"

namespace {

constexpr const char* defaultLetters = "egbP";

sstring LocalTime(const char* format) {
  time_t now = time(nullptr);
  tm parts;
  char text[40];
  strftime(text, sizeof text, format, localtime_r(&now, &parts));
  return text;
}

// Raises for an unknown letter, but only once: the letters that are known count from then on.
void ComputeVerboseMask(RunContext& ctx) {
  sstring letters = hooks.readOption ? hooks.readOption(ctx, "command_line.verbose") : sstring(defaultLetters);
  ctx.verboseMask = 1;
  char unknown = '\0';
  for (char letter : letters) {
    size_t category = debugLetters.find(letter);
    if (category != debugLetters.npos) {
      ctx.verboseMask |= 1u << category;
    } else if (letter != '0') {
      unknown = letter;
    }
  }
  ctx.verboseMaskComputed = true;
  if (unknown) throw Error("$lang_messages.ERROR_UNKNOWN_VERBOSE_OPTION", {std::string(1, unknown)});
}

}  // namespace

std::ostream* GetDebugStream(RunContext& ctx, int category) {
  if (!ctx.printToConsole) return nullptr;
  if (category != 0) {
    if (!ctx.verboseMaskComputed) ComputeVerboseMask(ctx);
    if (!((ctx.verboseMask >> category) & 1)) return nullptr;
    if (processSwitches.printsTable) return ctx.diagnosticStream.get();
  }
  return ctx.outputStream.get();
}

void WriteDebugPrefix(RunContext& ctx, std::ostream& out, int category) {
  if ((ctx.verboseMask >> DebugCategory('o')) & 1) out << "[" << GetCurrentTimeString() << "]: ";
  if ((ctx.verboseMask >> DebugCategory('u')) & 1)
    out << "{pid=" << getpid() << ";ts=" << static_cast<const void*>(&ctx) << "}: ";
  if (ctx.threadNumber > 0) out << "[t" << ctx.threadNumber << "]: ";
  out << "[" << debugLetters[category] << "]: ";
}

sstring GetVerboseLetters(RunContext& ctx) {
  std::string letters;
  for (char letter : debugLetters.substr(1))
    if (IsDebugOn(ctx, letter)) letters += letter;
  return letters;
}

sstring GetCurrentTimeString() {
  return LocalTime("%d/%b/%Y %H:%M:%S");
}

void LogToMessagesFile(std::string_view message) {
  if (!processSwitches.messageLogging) return;
  std::string line = "date_time=";
  line.append(LocalTime("%d/%m/%Y %H:%M:%S")).append(" | pid=").append(std::to_string(getpid()));
  line.append(" | message=").append(message);
  std::replace(line.begin(), line.end(), '\n', ' ');
  line += '\n';

  AppendLogLine(GetLogAnalysisInfoDirectory() + "Messages.log", line);
}
