#include "logs/entries/parse_trace.h"

#include <string>

#include "base/debug_output.h"
#include "base/hooks.h"

void TraceMessage(RunContext& ctx, char letter, const char* message,
                  std::initializer_list<std::string_view> parameters) {
  if (!IsDebugOn(ctx, letter)) return;
  std::string name = "param1";
  for (std::string_view parameter : parameters) {
    if (hooks.setMessageParameter) hooks.setMessageParameter(ctx, name.c_str(), parameter);
    name.back()++;
  }
  DebugLine(ctx, letter, hooks.expandText ? hooks.expandText(ctx, message) : sstring(message));
}

void TraceField(RunContext& ctx, const char* message, std::string_view field, std::string_view value) {
  if (IsDebugOn(ctx, 'p')) TraceMessage(ctx, 'p', message, {field, value});
}
