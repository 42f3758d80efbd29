#include "config/run_options.h"

#include "config/cfg_writer.h"
#include "config/config_node.h"

void RunOptions::Begin(ConfigNode* option, bool isNew) {
  // When it is given twice, what was there before the run counts.
  options.try_emplace(option->GetFullName(), Option{.before = isNew ? "" : ToConfigText(option)});
}

void RunOptions::End(ConfigNode* option) {
  options[option->GetFullName()].given = ToConfigText(option);
}

const std::string* RunOptions::FindStoredText(ConfigNode* node) const {
  const auto found = options.find(node->GetFullName());
  if (found == options.end() || found->second.given != ToConfigText(node)) return nullptr;
  return &found->second.before;
}

bool RunOptions::AreIn(ConfigNode* group) const {
  const std::string path = std::string(group->GetFullName()) + ".";
  const auto first = options.lower_bound(path);
  return first != options.end() && first->first.starts_with(path);
}
