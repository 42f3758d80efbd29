#include "database/database_status.h"

#include <ctime>

#include "base/dates.h"
#include "base/files.h"
#include "config/node_access.h"
#include "database/database.h"
#include "tasks/database_outcome.h"

namespace {

void SetDay(RunContext& ctx, ConfigNode* status, const char* name, int64_t time) {
  constexpr size_t lengthOfDay = 11;
  SetNodeString(ctx, status, name, std::string_view(FormatLogDateTime(time)).substr(0, lengthOfDay));
}

void SetModificationTime(RunContext& ctx, ConfigNode* status, const std::string& infoPath) {
  const int64_t age = GetFileAgeSeconds(infoPath);
  if (age < 0) return;
  const time_t modified = time(nullptr) - age;
  tm parts;
  char text[40];
  auto set = [&](const char* name, const tm* time) {
    SetNodeString(ctx, status, name, {text, strftime(text, sizeof text, "%d/%b/%Y %H:%M:%S", time)});
  };
  set("last_modification_time", gmtime_r(&modified, &parts));
  set("last_modification_time_localtime", localtime_r(&modified, &parts));
}

}  // namespace

void DescribeDatabase(RunContext& ctx, Profile& profile, ConfigNode* status) {
  status->DeleteAllSubnodes(ctx);
  const std::string infoPath = profile.GetMainDirectory(ctx) + "info.cfg";
  SetNodeString(ctx, status, "profile_name", profile.GetName());
  SetNodeString(ctx, status, "database_directory", profile.GetDatabaseDirectory(ctx));
  SetNodeBool(ctx, status, "database_is_ready_for_reporting", SQLDatabase::IsBuilt(ctx, profile));
  SetNodeBool(ctx, status, "write_locked", false);  // writing_task_id tells who writes
  if (FileExists(infoPath)) {
    status->InsertSubnode(ctx, profile.GetDatabaseInfo().GetNode(ctx)->Clone(ctx));
    const int dateTime = profile.GetDatabaseFields(ctx).Numbers().dateTime;
    if (dateTime != -1) SetNodeInt(ctx, status, "date_time_dbfieldnum", dateTime);
  }
  const SQLDatabase::Extent extent = SQLDatabase::ReadExtent(ctx, profile);
  SetNodeInt(ctx, status, "entries", static_cast<int64_t>(extent.numRows));
  if (extent.firstTime != 0) {
    SetDay(ctx, status, "earliest_date_time", extent.firstTime);
    SetDay(ctx, status, "latest_date_time", extent.lastTime);
  }
  SetModificationTime(ctx, status, infoPath);

  ConfigNode* outcome = AddSubnode(ctx, status, "outcome");
  if (!ReadOutcome(ctx, profile.GetDatabaseDirectory(ctx), outcome)) {
    status->DeleteSubnode(ctx, outcome);
    return;
  }
  SetNodeString(ctx, status, "last_operation", OptionText(ctx, outcome, "action"));
  if (OptionText(ctx, outcome, "state") == "running") {
    SetNodeString(ctx, status, "writing_task_id", OptionText(ctx, outcome, "task_id"));
  }
}
