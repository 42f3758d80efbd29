#include "reports/report_view.h"

#include <ctime>

#include "config/node_access.h"
#include "config/process_state.h"

ReportView GetCurrentView(RunContext& ctx) {
  ProcessState& state = ctx.processState;
  ReportView view{.now = time(nullptr)};
  std::string_view commandLineFilters = OptionText(ctx, state.commandLine, "filters");
  view.filters = OptionText(ctx, state.volatileNode, "filters", commandLineFilters);
  if (ConfigNode* inside = state.volatileNode->FindSubnode(ctx, "breakdown")) {
    for (ConfigNode* field : inside->Subnodes(ctx)) view.inside[field->GetName()] = field->GetText(ctx);
  }
  return view;
}
