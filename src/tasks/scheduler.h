#pragma once

#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "base/sstring.h"

class ConfigNode;
class RunContext;

// The jobs of "schedule.cfg":
//
//   schedule = {
//     nightly = {
//       disabled = "false"
//       month = "*"     # 1 to 12
//       day = "monday"  # or 1 to 31
//       hour = "3"
//       minute = "15"   # "*" in any of the four: every one
//       actions = {
//         0 = { type = "update_database"  profile = "pattern:web*"  extra_options = "none" }
//         1 = { type = "run_command"  command = "/usr/local/bin/report-done" }
//       }
//     }
//   }

// One pass over the schedule: every entry that has become due since the last pass starts once, in a process of its own,
// even if the machine slept at its time. Call it as often as you like. An entry that is broken is reported and passed
// over.
void RunScheduler(RunContext& ctx, time_t now);
void ReloadScheduleIfChanged(RunContext& ctx);
// Whether the entry is to start when the clock shows this minute. Raises an error when a part of it is missing.
bool IsDue(RunContext& ctx, ConfigNode* entry, const tm& localTime);

// Starts an entry at once, in a process of its own.
void StartScheduleEntry(RunContext& ctx, ConfigNode* entry);

struct FailedStep {
  std::string profile;  // "" for a command, and where no profile was found
  std::string reason;   // a sentence that says what failed, and why
};
// Runs the actions of a schedule entry one after another and waits for them, once for each profile that an action
// names. `results`, when given, receives the outcome of each run.
std::vector<FailedStep> RunScheduledTask(RunContext& ctx, ConfigNode* entry, ConfigNode* results);
// The profiles that an action names. A single one may not exist.
std::vector<sstring> GetProfilesOfAction(RunContext& ctx, ConfigNode* action);

// The entry that -tnn names.
ConfigNode* GetRequestedJob(RunContext& ctx);
// Where RunWithOutcome and ReadOutcome (database_outcome.h) keep how a job has ended the last time.
std::string GetJobOutcomePlace(std::string_view job);

// When "-p" gives "*" or "pattern:..." in the arguments (without the program's name): runs the program once for
// each profile that matches and then raises the orderly end of the run. Otherwise returns.
void RunForMatchingProfiles(RunContext& ctx, const std::vector<sstring>& arguments);
