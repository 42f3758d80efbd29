// The built-ins by which pages look after the databases of profiles.

#include <signal.h>

#include "config/node_access.h"
#include "config/process_state.h"
#include "database/database_deletion.h"
#include "database/database_status.h"
#include "fields/profile.h"
#include "foundation/errors.h"
#include "foundation/file_trees.h"
#include "foundation/system_facts.h"
#include "script/interp/builtin.h"
#include "tasks/background_task.h"
#include "tasks/database_writing.h"
#include "tasks/task_list.h"

namespace {

Profile& ProfileArgument(Call& call) {
  RunContext& ctx = call.ctx;
  std::string name(call.Text(0));
  ConfigNode* node = name.empty() ? nullptr : ctx.processState.profiles->GetSubnodeByPath(ctx, name);
  if (!node) RaiseText(ctx, "Unknown profile '" + name + "'");
  return GetProfile(ctx, node);
}

Value GetDatabaseInfo(Call& call) {
  DescribeDatabase(call.ctx, ProfileArgument(call), call.NodeToFill(1));
  return {};
}

Value EraseDatabase(Call& call) {
  Profile& profile = ProfileArgument(call);
  LockDatabaseForWriting(call.ctx, profile.GetName());
  DeleteProfileDatabase(call.ctx, profile);
  DeleteFileRetry(call.ctx, profile.GetDatabaseDirectory(call.ctx) + "outcome.cfg");
  ReleaseDatabaseWriteLock(call.ctx);
  return {};
}

// The task goes on by itself. Its id is left for the page, which wants to show its progress: so it waits until the task
// can be found.
Value StartTask(Call& call, const char* action) {
  RunContext& ctx = call.ctx;
  Profile& profile = ProfileArgument(call);
  long task = StartBackgroundTask(ctx, {.action = action,
                                        .profile = std::string(profile.GetName()),
                                        .reportId = std::string(call.Text(1)),
                                        .originator = "web",
                                        .independent = true});
  while (!IsTaskRunning(ctx, task) && kill(static_cast<pid_t>(task), 0) == 0) SleepMilliseconds(1);
  SetNodeString(ctx, ctx.processState.volatileNode, "started_task_id", std::to_string(task));
  return {};
}
Value BuildDatabase(Call& call) {
  return StartTask(call, "build_database");
}
Value UpdateDatabase(Call& call) {
  return StartTask(call, "update_database");
}

const BuiltinFamily family{
    {"get_database_info", GetDatabaseInfo, Reach::Outside},
    {"erase_database", EraseDatabase, Reach::Outside},
    {"build_database", BuildDatabase, Reach::Outside},
    {"update_database", UpdateDatabase, Reach::Outside},
};

}  // namespace
