#include <ctime>

#include "config/display_format.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "script/interp/evaluate.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

void ReportBuildSummary(RunContext& ctx, bool build, const std::string& notes) {
  const TaskState& state = ctx.State<TaskState>();
  const TaskProgress* progress = state.progress.get();
  const uint64_t lines = progress ? progress->GetLogLines() : 0;
  const uint64_t bytes = progress ? progress->GetLogBytes() : 0;
  const time_t duration = progress ? time(nullptr) - progress->GetStartTime() : 0;
  const auto show = [&](uint64_t value, const char* type) {
    return FormatByDisplayType(ctx, std::to_string(value).c_str(), type);
  };
  const auto set = [&](const char* name, const sstring& value) { SetMessageParameter(ctx, name, value); };
  if (!build) SetNodeBool(ctx.processState.volatileNode, "no_data_found", state.logEntriesAccepted == 0);
  // For texts of one's own: it may hold a password, which mails and logs shall not have.
  set("LOG_SOURCE_DESCRIPTION", state.logSourceDescription);
  set("NUM_LOG_ENTRIES", "");
  set("NUM_LOG_ENTRIES_PER_SECOND", "");
  set("LOG_ENTRIES_ACCEPTED", std::to_string(state.logEntriesAccepted));
  set("UNREADABLE_LOG_LINES", std::to_string(state.unreadableLogLines - state.rowsWithoutDate));
  set("LOG_ROWS_WITHOUT_DATE", std::to_string(state.rowsWithoutDate));
  set("FILTERED_LOG_LINES", std::to_string(state.filteredLogLines));
  set("UNFINISHED_LOG_LINES", std::to_string(state.unfinishedLogLines));
  set("LOG_LINES_PROCESSED", std::to_string(lines));
  set("LOG_LINES_PROCESSED_PER_SECOND", duration > 0 ? show(lines / duration, "integer") : "n/a");
  set("LOG_BYTES_PROCESSED", show(bytes, "bandwidth"));
  set("LOG_BYTES_PROCESSED_PER_SECOND", duration > 0 ? show(bytes / duration, "bandwidth") : "n/a");
  set("DURATION", show(duration, "duration_compact"));
  const char* description =
      build ? "$lang_admin.log.build_database_description" : "$lang_admin.log.update_database_description";
  SetOperationResult(ctx, ExpandText(ctx, description) + notes);
}
