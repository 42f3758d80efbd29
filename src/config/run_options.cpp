/*
 * Keeps two texts for each option path, and gives out the earlier one as long as the node still
 * reads like the later one. Begin has to run before the option is set, and End after it.
 */
#include "config/run_options.h"

#include "config/cfg_writer.h"
#include "config/config_node.h"

void RunOptions::Begin(ConfigNode* option, bool isNew) {
  // When it is given twice, what was there before the run counts.
  options.try_emplace(option->GetFullName(), Option{.before = isNew ? "" : ToConfigText(option)});
}

void RunOptions::End(ConfigNode* option) {
  // Without Begin this would make an entry whose earlier text is empty.
  options[option->GetFullName()].given = ToConfigText(option);
}

const std::string* RunOptions::FindStoredText(ConfigNode* node) const {
  const auto found = options.find(node->GetFullName());
  if (found == options.end() || found->second.given != ToConfigText(node)) return nullptr;
  return &found->second.before;
}

std::vector<std::string> RunOptions::ListIn(ConfigNode* group) const {
  // The dot keeps "a.bc" out of the group "a.b". The map is sorted, so the loop may end at the
  // first path that does not fit.
  const std::string path = std::string(group->GetFullName()) + ".";
  std::vector<std::string> names;
  for (auto option = options.lower_bound(path); option != options.end() && option->first.starts_with(path); ++option) {
    names.push_back(option->first.substr(path.size()));
  }
  return names;
}
