// The built-ins by which pages look after the databases of profiles.

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/rights.h"
#include "database/database.h"
#include "database/database_deletion.h"
#include "database/database_place.h"
#include "database/database_status.h"
#include "database/database_task.h"
#include "script/interp/builtin.h"

namespace {

Profile& ProfileArgument(Call& call) {
  RunContext& ctx = call.ctx;
  std::string name(call.Text(0));
  RequireProfileAllowed(ctx, name);
  ConfigNode* node = name.empty() ? nullptr : ctx.processState.profiles->GetSubnodeByPath(name);
  if (!node) RaiseGone(ctx, PlainError("Unknown profile '" + name + "'"));
  return GetProfile(node);
}

Value GetDatabaseInfo(Call& call) {
  DescribeDatabase(ProfileArgument(call), call.NodeToFill(1));
  return {};
}

Value EraseDatabase(Call& call) {
  Profile& profile = ProfileArgument(call);
  RequireChangeAllowed(call.ctx);
  DeleteProfileDatabase(profile);
  return {};
}

// Its id is left for the page, which wants to show its progress.
Value StartTask(Call& call, const char* action, const std::string& reportId, ConfigNode* options = nullptr) {
  RunContext& ctx = call.ctx;
  Profile& profile = ProfileArgument(call);
  RequireChangeAllowed(ctx);
  RequireOwnPlace(profile);  // the page says so at once
  const long task = StartDatabaseTask(profile, {.action = action,
                                                .profile = std::string(profile.GetName()),
                                                .reportId = reportId,
                                                .options = options,
                                                .originator = "web",
                                                .independent = true});
  SetNodeString(ctx.processState.volatileNode, "started_task_id", std::to_string(task));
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
  const OwnedNode options(NewNode(call.ctx, nullptr, "options"));
  AddSubnode(options.get(), "filters", call.Text(1));
  return StartTask(call, "remove_database_data", "", options.get());
}

// look_for_news(profile): before a page tells of a merged profile. See LookForNews.
Value LookForNewsBuiltin(Call& call) {
  LookForNews(ProfileArgument(call));
  return {};
}

const BuiltinFamily databaseBuiltins{
    {"look_for_news", LookForNewsBuiltin}, {"get_database_info", GetDatabaseInfo},
    {"erase_database", EraseDatabase},     {"build_database", BuildDatabase},
    {"update_database", UpdateDatabase},   {"remove_database_data", RemoveDatabaseData},
};

}  // namespace
