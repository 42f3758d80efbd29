// The built-ins by which pages look after the databases of profiles.

#include <signal.h>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/file_trees.h"
#include "base/system_facts.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/rights.h"
#include "database/database_deletion.h"
#include "database/database_place.h"
#include "database/database_status.h"
#include "script/interp/builtin.h"
#include "tasks/background_task.h"
#include "tasks/database_outcome.h"
#include "tasks/database_writing.h"

namespace {

Profile& ProfileArgument(Call& call) {
  RunContext& ctx = call.ctx;
  std::string name(call.Text(0));
  RequireProfileAllowed(ctx, name);
  ConfigNode* node = name.empty() ? nullptr : ctx.processState.profiles->GetSubnodeByPath(ctx, name);
  if (!node) throw PlainError("Unknown profile '" + name + "'");
  return GetProfile(ctx, node);
}

Value GetDatabaseInfo(Call& call) {
  DescribeDatabase(call.ctx, ProfileArgument(call), call.NodeToFill(1));
  return {};
}

Value EraseDatabase(Call& call) {
  Profile& profile = ProfileArgument(call);
  RequireChangeAllowed(call.ctx);
  DeleteProfileDatabase(call.ctx, profile);
  return {};
}

// Of the last operation on the database of the profile; 0 when there was none.
struct LastTask {
  long id = 0;
  bool isRunning = false;
};

LastTask FindLastTask(RunContext& ctx, Profile& profile) {
  const OwnedNode outcome(ctx, NewNode(ctx, nullptr, "outcome"));
  if (!ReadOutcome(ctx, profile.GetDatabaseDirectory(ctx), outcome.get())) return {};
  return {OptionInt(ctx, outcome.get(), "task_id", 0), OptionText(ctx, outcome.get(), "state") == "running"};
}

// The task goes on by itself. Its id is left for the page, which wants to show its progress: so it waits until the task
// has begun. Who clicks twice, or while another build or update runs, is led to the one that runs.
Value StartTask(Call& call, const char* action, const std::string& reportId, ConfigNode* options = nullptr) {
  RunContext& ctx = call.ctx;
  Profile& profile = ProfileArgument(call);
  RequireChangeAllowed(ctx);
  RequireOwnPlace(ctx, profile);  // the page says so at once
  const std::string name(profile.GetName());
  const std::string lockPath = GetLogAnalysisInfoDirectory() + "Locks/" + name + "/start_lock";
  CreateParentDirectories(lockPath);
  const FileLock lock(lockPath);

  LastTask last = FindLastTask(ctx, profile);
  if (!last.isRunning) {
    const BackgroundTask started = {.action = action,
                                    .profile = name,
                                    .reportId = reportId,
                                    .options = options,
                                    .originator = "web",
                                    .independent = true};
    const long task = StartBackgroundTask(ctx, started);
    while (FindLastTask(ctx, profile).id != task && kill(static_cast<pid_t>(task), 0) == 0) SleepMilliseconds(1);
    last = FindLastTask(ctx, profile);
    // It may have ended before it came to the database. If it is another one that runs, somebody else was faster.
    if (last.id != task && !last.isRunning) {
      NoteFailedStart(ctx, profile.GetDatabaseDirectory(ctx), started, task);
      last.id = task;
    }
  }
  SetNodeString(ctx, ctx.processState.volatileNode, "started_task_id", std::to_string(last.id));
  return {};
}
Value BuildDatabase(Call& call) {
  return StartTask(call, "build_database", std::string(call.Text(1)));
}
Value UpdateDatabase(Call& call) {
  return StartTask(call, "update_database", std::string(call.Text(1)));
}
// Removes the entries that a filter lets through.
Value RemoveDatabaseData(Call& call) {
  const OwnedNode options(call.ctx, NewNode(call.ctx, nullptr, "options"));
  AddSubnode(call.ctx, options.get(), "filters", call.Text(1));
  return StartTask(call, "remove_database_data", "", options.get());
}

const BuiltinFamily family{
    {"get_database_info", GetDatabaseInfo, Reach::Outside},
    {"erase_database", EraseDatabase, Reach::Outside},
    {"build_database", BuildDatabase, Reach::Outside},
    {"update_database", UpdateDatabase, Reach::Outside},
    {"remove_database_data", RemoveDatabaseData, Reach::Outside},
};

}  // namespace
