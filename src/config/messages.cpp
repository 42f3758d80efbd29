#include "config/messages.h"

#include <cstdio>
#include <optional>
#include <utility>
#include <vector>

#include "base/debug_output.h"
#include "base/errors.h"
#include "config/hooks.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"

static std::optional<std::string> TryToExpand(RunContext& ctx, std::string_view key) {
  try {
    return hooks.expandText(ctx, key);
  } catch (const Error&) {
    return {};
  }
}

static std::string ExpandMessage(RunContext& ctx, std::string_view key, const auto& parameters) {
  // A parameter that this message does without must not show what an earlier one left there.
  static constexpr const char* names[] = {"param1", "param2", "param3", "param4", "param5"};
  auto value = parameters.begin();
  for (const char* name : names) {
    if (parameters.size() == 0) break;
    SetMessageParameter(ctx, name, value == parameters.end() ? std::string_view() : std::string_view(*value++));
  }
  static thread_local bool isExpanding = false;
  if (key.empty() || !hooks.expandText || isExpanding) return std::string(key);
  struct Expanding {
    Expanding() { isExpanding = true; }
    ~Expanding() { isExpanding = false; }
  } expanding;
  std::optional<std::string> text = TryToExpand(ctx, key);
  if (!text) {
    // Names are looked up in these groups, too, which perhaps cannot be read.
    ProcessState& state = ctx.processState;
    ConfigNode** const groups[] = {&state.profile, &state.preferences, &state.internal, &state.commandLine};
    std::vector<ConfigNode*> kept;
    for (ConfigNode** group : groups) kept.push_back(std::exchange(*group, nullptr));
    text = TryToExpand(ctx, key);
    for (size_t i = 0; i < kept.size(); i++) *groups[i] = kept[i];
  }
  // A message that the language lacks is shown by its key, and so are the messages about what it lacks.
  return text ? *text : std::string(key);
}

std::string GetErrorText(RunContext& ctx, const Error& error) {
  for (const auto& [name, value] : error.namedParameters) SetMessageParameter(ctx, name.c_str(), value);
  return ExpandMessage(ctx, error.key, error.parameters) + error.plainText;
}

std::string GetMessageText(RunContext& ctx, std::string_view key, std::initializer_list<std::string_view> parameters) {
  return ExpandMessage(ctx, key, parameters);
}

void ReportWarning(RunContext& ctx, std::string_view key, std::initializer_list<std::string_view> parameters) {
  const std::string text = GetMessageText(ctx, key, parameters);
  std::fprintf(stderr, "%s\n", text.c_str());
  LogToMessagesFile(text);
}
