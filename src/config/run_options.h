#pragma once

#include <map>
#include <string>
#include <vector>

class ConfigNode;

// Options that were given for one run. Profiles and preferences hold them like all others while the program runs, but
// their files keep what stood there before, unless a script has changed the option since.
class RunOptions {
 public:
  // Around the setting of an option. `isNew`: nobody had made it before.
  void Begin(ConfigNode* option, bool isNew);
  void End(ConfigNode* option);

  struct Option {
    std::string before;  // the option as text, as it was before the run; empty when there was none
    std::string given;   // the same since then
  };
  // What a file gets in place of the node; null when that is the node itself.
  const std::string* FindStoredText(ConfigNode* node) const;
  bool Has(const std::string& path) const { return options.contains(path); }
  bool IsEmpty() const { return options.empty(); }
  // The names of those in the group.
  std::vector<std::string> ListIn(ConfigNode* group) const;

 private:
  std::map<std::string, Option> options;  // by their paths from the root
};
