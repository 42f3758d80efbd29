/*
 * Gathers what the current page or command line asks to see into one ReportView, from the options
 * of the process state.
 */
#include "reports/report_view.h"

#include <ctime>

#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"

ReportView GetCurrentView(RunContext& ctx) {
  ProcessState& state = ctx.processState;
  ReportView view{.days = std::string(OptionText(state.volatileNode, "dates")), .now = time(nullptr)};
  const std::string_view typed = OptionText(state.commandLine, "filters");
  view.filters = OptionText(state.volatileNode, "filters", typed);  // a page has settled the names in them
  // Filters that differ from those of the command line come from a page and name items as the
  // database stores them, so `names` keeps its default.
  if (view.filters == typed) {
    const bool isByPerson = OptionBool(state.volatileNode, "started_by_user", false);
    view.names = isByPerson ? ItemNames::Existing : ItemNames::Typed;
  }
  if (ConfigNode* inside = state.volatileNode->FindSubnode("breakdown")) {
    for (ConfigNode* field : inside->Subnodes()) view.inside[field->GetName()] = field->GetText();
  }
  return view;
}
