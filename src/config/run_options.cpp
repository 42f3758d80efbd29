#include "config/run_options.h"

#include "config/cfg_writer.h"
#include "config/config_node.h"

void RunOptions::Begin(RunContext& ctx, ConfigNode* option, bool isNew) {
  // When it is given twice, what was there before the run counts.
  options.try_emplace(option->GetFullName(ctx), Option{.before = isNew ? "" : ToConfigText(ctx, option)});
}

void RunOptions::End(RunContext& ctx, ConfigNode* option) {
  options[option->GetFullName(ctx)].given = ToConfigText(ctx, option);
}

const std::string* RunOptions::FindStoredText(RunContext& ctx, ConfigNode* node) const {
  const auto found = options.find(node->GetFullName(ctx));
  if (found == options.end() || found->second.given != ToConfigText(ctx, node)) return nullptr;
  return &found->second.before;
}

bool RunOptions::AreIn(RunContext& ctx, ConfigNode* group) const {
  const std::string path = std::string(group->GetFullName(ctx)) + ".";
  const auto first = options.lower_bound(path);
  return first != options.end() && first->first.starts_with(path);
}
