/*
 * Empties the given node and fills it again in three steps: facts from the profile, then the
 * entries and their days, then what the outcome files say about past and running tasks. The middle
 * step is the one expected to fail. Its error becomes "problem" in the node, and the outcomes are
 * added regardless. The helpers write into the same node one after another, so a later step can
 * overrule what an earlier one has set.
 */
#include "database/database_status.h"

#include <algorithm>
#include <ctime>

#include "base/dates.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "database/database.h"
#include "tasks/database_outcome.h"

namespace {

void SetDay(ConfigNode* status, const char* name, int64_t time) {
  constexpr size_t lengthOfDay = 11;
  // The day is the first 11 characters: "05/Mar/2024 13:04:09" becomes "05/Mar/2024".
  SetNodeString(status, name, std::string_view(FormatLogDateTime(time)).substr(0, lengthOfDay));
}

// Without a database that is now.
void SetModificationTime(ConfigNode* status, const std::string& infoPath) {
  // A negative age counts as 0, so the result is never later than the present.
  const time_t modified = time(nullptr) - std::max<int64_t>(GetFileAgeSeconds(infoPath), 0);
  tm parts;
  char text[40];
  auto set = [&](const char* name, const tm* time) {
    // strftime returns how many characters it wrote, and that becomes the length of the view. Both
    // calls share the buffer, so each value has to be stored before the next one is formatted.
    SetNodeString(status, name, {text, strftime(text, sizeof text, "%d/%b/%Y %H:%M:%S", time)});
  };
  set("last_modification_time", gmtime_r(&modified, &parts));
  set("last_modification_time_localtime", localtime_r(&modified, &parts));
}

void DescribeOutcomes(const Profile& profile, ConfigNode* status) {
  static constexpr struct {
    const char* name;
    const char* action;
    bool writesDatabase;
  } outcomes[] = {
      {"outcome", "update_database", true}, {"removal", removalOfEntries, true}, {"mail", sendingOfWaitingMail, false}};
  int64_t latest = 0;
  for (const auto& [name, action, writesDatabase] : outcomes) {
    const OwnedNode read(NewNode(status->GetContext(), nullptr, "outcome"));
    if (!ReadOutcome(GetOutcomePlace(profile.GetDatabaseDirectory(), action), read.get())) continue;
    // The copy goes into the status node under its new name, since the node that was read lasts
    // for this round of the loop.
    ConfigNode* outcome = read.get()->Clone();
    outcome->SetName(name);
    status->InsertSubnode(outcome);
    if (!writesDatabase) continue;
    const int64_t begun = OptionInt(outcome, "begun", 0);
    // The operation that began last wins: with an update begun at 100 and a removal begun at 250,
    // the action of the removal stays. Because of ">=", an outcome without a start time still
    // counts while nothing later is known.
    if (begun >= latest) SetNodeString(status, "last_operation", OptionText(outcome, "action"));
    latest = std::max(latest, begun);
    if (OptionText(outcome, "state") == "running") {
      SetNodeString(status, "writing_task_id", OptionText(outcome, "task_id"));
    }
  }
}

void DescribeEntries(Profile& profile, ConfigNode* status) {
  const std::string infoPath = profile.GetMainDirectory() + "info.cfg";
  SetNodeBool(status, "database_is_ready_for_reporting", SQLDatabase::IsBuilt(profile));
  if (FileExists(infoPath)) {
    status->InsertSubnode(profile.GetDatabaseInfo().GetNode()->Clone());
    const int dateTime = profile.GetDatabaseFields().Numbers().dateTime;
    if (dateTime != -1) SetNodeInt(status, "date_time_dbfieldnum", dateTime);
  }
  const SQLDatabase::Extent extent = SQLDatabase::ReadExtent(profile);
  SetNodeInt(status, "entries", static_cast<int64_t>(extent.numRows));
  // A first time of 0 means that there are no days to show, so both lines are left out.
  if (extent.firstTime != 0) {
    SetDay(status, "earliest_date_time", extent.firstTime);
    SetDay(status, "latest_date_time", extent.lastTime);
  }
  SetModificationTime(status, infoPath);
}

}  // namespace

void DescribeDatabase(Profile& profile, ConfigNode* status) {
  // Several values are set under conditions, so without this those of an earlier call could
  // remain.
  status->DeleteAllSubnodes();
  SetNodeString(status, "profile_name", profile.GetName());
  SetNodeString(status, "database_directory", profile.GetDatabaseDirectory());
  SetNodeBool(status, "write_locked", false);  // writing_task_id tells who writes
  try {
    DescribeEntries(profile, status);
  } catch (const Error& error) {  // settings can be changed all the same, and the database be built anew
    // DescribeEntries may have set this to true before it failed.
    SetNodeBool(status, "database_is_ready_for_reporting", false);
    SetNodeString(status, "problem", GetErrorText(status->GetContext(), error));
  }
  DescribeOutcomes(profile, status);
}
