#pragma once

#include <map>
#include <optional>
#include <string>

#include "config/node_pool.h"
#include "config/run_options.h"

// Short names of options and the paths of the options, from the root.
using OptionShortcuts = std::map<std::string, std::string, std::less<>>;

// What stands between the digits of numbers in reports.
struct NumberDividers {
  sstring thousands = ",";
  sstring decimal = ".";
};

// What config/ keeps for each context.
struct ConfigState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Config;
  explicit ConfigState(RunContext& ctx) : nodes(ctx) {}
  ~ConfigState() override { nodes.DeleteDefinitions(); }

  NodePool nodes;
  OptionShortcuts optionShortcuts;         // filled in when the first option is set
  std::optional<NumberDividers> dividers;  // found out with the first number after the language was chosen
  RunOptions runOptions;
};

inline NodePool& Nodes(RunContext& ctx) {
  return ctx.State<ConfigState>().nodes;
}
