// The actions that print reports or write them into files. What a report consists of, and how it looks, is written in
// templates/command_line_report.cfv.

#include <string>

#include "app/actions.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/errors.h"
#include "script/interp/evaluate.h"

namespace {

void GetReportNameOption(RunContext& ctx) {
  const std::string name(OptionText(ctx, ctx.processState.commandLine, "report_name"));
  if (name.empty()) RaiseMessage(ctx, "$lang_messages.ERROR_NO_REPORT_NAME");
  ConfigNode* reports = ctx.processState.profile->GetSubnodeByPath(ctx, "statistics.reports", IfMissing::Raise);
  if (reports->FindSubnode(ctx, name)) return;
  std::string names;
  for (ConfigNode* report : reports->Subnodes(ctx)) names += (names.empty() ? "" : ", ") + std::string(report->GetName());
  RaiseMessage(ctx, "$lang_messages.ERROR_UNKNOWN_REPORT", {name, ctx.processState.profile->GetName(), names});
}

void ExportCsvTableAction(RunContext& ctx) {
  RequireProfile(ctx);
  GetReportNameOption(ctx);
  CompileNodeByPath(ctx, "templates.command_line_report");
}

const ActionFamily actions({
    {"export_csv_table", "ect evt export_view_table", ExportCsvTableAction},
});

}  // namespace
