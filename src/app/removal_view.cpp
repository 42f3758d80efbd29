#include "app/removal_view.h"

#include <algorithm>
#include <cctype>
#include <ranges>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/options.h"
#include "config/process_state.h"

// Nothing else may have been meant as a filter, such as "-d today". There is only what any action is told, by people
// and by the process that starts it.
static void RequireNoOtherOptions(const ProcessState& state) {
  constexpr std::string_view ofAnyAction =
      "action profile read_from_config_file language verbose show_configuration_status session_id "
      "parent_pid task_originator visitor_address authenticated_user waiting_mails is_one_of_several update_report_id";
  for (ConfigNode* group : {state.commandLine, state.volatileNode}) {
    for (const std::string& name : GetGivenOptions(group)) {
      if (!HasWord(ofAnyAction, name)) throw Error("$lang_messages.ERROR_REMOVAL_WITHOUT_FILTER", {name});
    }
  }
  // A step of a job may have its filter beside the options, where nobody reads it.
  constexpr std::string_view ofAnyStep = "type label profile profile_is_pattern options extra_options language command";
  const std::string_view originator = OptionText(state.volatileNode, "task_originator");
  ConfigNode* step = originator.starts_with("schedule.") ? state.root->GetSubnodeByPath(originator) : nullptr;
  if (!step) return;
  for (ConfigNode* part : step->Subnodes()) {
    if (!HasWord(ofAnyStep, part->GetName())) {
      throw Error("$lang_messages.ERROR_REMOVAL_STEP_WITHOUT_FILTER", {part->GetName()});
    }
  }
}

// An empty filter is that of a script whose variable is not set.
ReportView GetRemovalView(RunContext& ctx) {
  ReportView view = GetCurrentView(ctx);
  view.names = ItemNames::Existing;  // with a typing error "not (...)" would mean everything
  const auto isEmptyOption = [&](const std::string& text, const char* option) {
    return std::ranges::none_of(text, [](unsigned char c) { return isalnum(c); }) && IsOptionGiven(ctx, option);
  };
  if (isEmptyOption(view.filters, "command_line.filters") || isEmptyOption(view.days, "volatile.dates")) {
    throw Error("$lang_messages.ERROR_EMPTY_FILTER");
  }
  const bool isInside = !std::ranges::all_of(std::views::values(view.inside), &std::string::empty);
  if (view.filters.empty() && view.days.empty() && !isInside) RequireNoOtherOptions(ctx.processState);
  return view;
}
