/*
 * Reads facts about the run from its command line and internal options, and builds and destroys
 * the state of its tasks.
 */
#include "tasks/task_state.h"

#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "tasks/database_writing.h"
#include "tasks/task_progress.h"

TaskState::TaskState() {}
// Stands here because the unique_ptr members can only delete types that are complete.
TaskState::~TaskState() = default;

sstring GetActionName(RunContext& ctx) {
  return std::string(OptionText(ctx.processState.commandLine, "action"));
}

bool PrintsTable(RunContext& ctx) {
  const sstring action = GetActionName(ctx);
  return action == "export_csv_table" || action == "process_logs" || action == "execute_sql_query";
}

long GetSubprocessNumber(RunContext& ctx) {
  return OptionInt(ctx.processState.internal, "subprocess", 0);
}
