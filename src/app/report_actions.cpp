// The actions that print reports, mail them or write them into files. What a report consists of, and how it looks, is
// written in templates/command_line_report.cfv.

#include <string>

#include "app/actions.h"
#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "reports/mail/mail_sending.h"
#include "reports/mail/report_mail.h"
#include "script/interp/evaluate.h"
#include "tasks/database_outcome.h"
#include "tasks/task_progress.h"

namespace {

// Returns nothing: it only checks that the option names a report of this profile. For an unknown
// name the error lists the reports there are, joined as "a, b".
void GetReportNameOption(const Profile& profile) {
  const std::string name(OptionText(profile.GetContext().processState.commandLine, "report_name"));
  if (name.empty()) throw Error("$lang_messages.ERROR_NO_REPORT_NAME");
  ConfigNode* reports = profile.GetNode()->GetSubnodeByPath("statistics.reports", IfMissing::Raise);
  if (reports->FindSubnode(name)) return;
  std::string names;
  for (ConfigNode* report : reports->Subnodes()) names += (names.empty() ? "" : ", ") + std::string(report->GetName());
  throw Error("$lang_messages.ERROR_UNKNOWN_REPORT", {name, profile.GetName(), names});
}

// The name is checked first, so a wrong one ends the action before the template runs.
void ExportCsvTableAction(RunContext& ctx) {
  GetReportNameOption(GetCurrentProfile(ctx));
  CompileNodeByPath(ctx, "templates.command_line_report");
}

std::string_view GetOutputOption(RunContext& ctx, const char* name) {
  return OptionText(ctx.processState.commandLine, name);
}

// Puts where the files go into the option "output_directory" or, for a PDF file, into "output_file".
void SettleOutput(RunContext& ctx, bool isPdf) {
  // The result is written back into the command line's options, which the callers rely on when
  // they run the template afterwards.
  ConfigNode* options = ctx.processState.commandLine;
  const std::string directory(GetOutputOption(ctx, "output_directory"));
  if (isPdf) {
    // Without a file the directory option is taken as the file's path: "/tmp/r.pdf" given as
    // output_directory becomes output_file. The second look reads the option anew and raises only
    // if both were empty.
    if (GetOutputOption(ctx, "output_file").empty()) SetNodeString(options, "output_file", directory);
    if (GetOutputOption(ctx, "output_file").empty()) throw Error("$lang_messages.ERROR_NO_OUTPUT_FILE");
  } else {
    // generate_html_to_directory is used only when output_directory is empty; if both are given,
    // output_directory wins.
    if (directory.empty())
      SetNodeString(options, "output_directory", GetOutputOption(ctx, "generate_html_to_directory"));
    if (GetOutputOption(ctx, "output_directory").empty()) throw PlainError("No output directory specified (use -od)");
  }
}

void GenerateReportFilesAction(RunContext& ctx) {
  GetReportNameOption(GetCurrentProfile(ctx));
  const std::string_view format = GetOutputOption(ctx, "output_format_type");
  // An empty format passes and is settled like "html", with a directory.
  if (!format.empty() && format != "html" && format != "pdf")
    throw PlainError("Unknown output_format_type: '" + std::string(format) + "'");
  SettleOutput(ctx, format == "pdf");
  CompileNodeByPath(ctx, "templates.command_line_report");
}

void GenerateAllReportFilesAction(RunContext& ctx) {
  // The result is not needed here, since no single report has to be checked.
  GetCurrentProfile(ctx);  // asks for one
  const std::string_view format = GetOutputOption(ctx, "output_format_type");
  if (!format.empty() && format != "html") throw Error("$lang_messages.ERROR_ALL_REPORTS_ARE_PAGES");
  SettleOutput(ctx, false);
  // A report name given along with this action is cleared and the format is fixed, so the
  // template, which is the same one as for a single report, finds no name and "html".
  SetNodeString(ctx.processState.commandLine, "report_name", "");
  SetNodeString(ctx.processState.commandLine, "output_format_type", "html");
  CompileNodeByPath(ctx, "templates.command_line_report");
}

// Checks report, recipients and mail server in this order before the template runs, so that a
// missing setting does not show only after the work of making the report.
void SendReportByEmailAction(RunContext& ctx) {
  GetReportNameOption(GetCurrentProfile(ctx));
  const std::string recipients(GetOutputOption(ctx, "recipients"));
  if (recipients.empty()) throw Error("$lang_messages.ERROR_NO_RECIPIENTS");
  FindMailServer(ctx);  // says at once when there is none
  CompileNodeByPath(ctx, "templates.command_line_report");
  // Must come after the template has run, as the mail is taken from the context only then.
  SendMail(ctx, TakeReportMail(ctx, recipients), pausesOfTasks);
}

// The outcome's place is made from the database directory of the current profile and the same
// constant that names the action in the table below, so a change of the constant changes both.
void SendWaitingMailAction(RunContext& ctx) {
  StartProgressStep(ctx, "awaiting_mail_server", -1);
  const std::string place = GetOutcomePlace(GetCurrentProfile(ctx).GetDatabaseDirectory(), sendingOfWaitingMail);
  RunWithOutcome(ctx, place, [&] { SendWaitingMail(ctx); });
}

// The second column holds the other names of an action, separated by spaces; an empty one means
// there are none. The sending of waiting mail leaves out the last two values and so gets their
// defaults, unlike the four actions that make reports.
const ActionFamily reportActions({
    {"export_csv_table", "ect evt export_view_table", ExportCsvTableAction, DatabaseChange::None, true},
    {"send_report_by_email", "srbe svbe send_view_by_email", SendReportByEmailAction, DatabaseChange::None, true},
    {sendingOfWaitingMail, "", SendWaitingMailAction},
    {"generate_report_files", "grf", GenerateReportFilesAction, DatabaseChange::None, true},
    {"generate_all_report_files", "garf ghf generatehtmlfiles generate_html_files", GenerateAllReportFilesAction,
     DatabaseChange::None, true},
});

}  // namespace
