#include "logs/entries/parse_trace.h"

#include <string>

#include "base/debug_output.h"
#include "config/messages.h"

void TraceMessage(RunContext& ctx, char letter, const char* message,
                  std::initializer_list<std::string_view> parameters) {
  if (!IsDebugOn(ctx, letter)) return;
  DebugLine(ctx, letter, GetMessageText(ctx, message, parameters));
}

void TraceField(RunContext& ctx, const char* message, std::string_view field, std::string_view value) {
  if (IsDebugOn(ctx, 'p')) TraceMessage(ctx, 'p', message, {field, value});
}
