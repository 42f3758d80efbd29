/*
 * Writes debug lines with texts from the language module, testing the category first so that no
 * text is fetched or filled in for one that is off.
 */
#include "logs/entries/parse_trace.h"

#include <string>

#include "base/debug_output.h"
#include "config/messages.h"

void TraceMessage(RunContext& ctx, Debug category, const char* message,
                  std::initializer_list<std::string_view> parameters) {
  if (!IsDebugOn(category)) return;
  DebugLine(category, GetMessageText(ctx, message, parameters));
}

void TraceField(RunContext& ctx, const char* message, std::string_view field, std::string_view value) {
  if (IsDebugOn(Debug::Parsing)) TraceMessage(ctx, Debug::Parsing, message, {field, value});
}
