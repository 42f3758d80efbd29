#pragma once

#include <ctime>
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

// One pass over the schedule: every entry that is due in this minute starts in a process of its own. Call it as
// often as you like, an entry starts once in a minute. An entry that is broken is reported and passed over.
void RunScheduler(RunContext& ctx, const tm& localTime);
void ReloadScheduleIfChanged(RunContext& ctx);
// Whether the entry is to start in this minute. Raises an error when a part of it is missing.
bool IsDue(RunContext& ctx, ConfigNode* entry, const tm& localTime);

// Starts an entry at once, in a process of its own.
void StartScheduleEntry(RunContext& ctx, ConfigNode* entry);

// Runs the actions of a schedule entry one after another and waits for them, once for each profile that an action
// names. `results`, when given, receives the outcome of each run.
void RunScheduledTask(RunContext& ctx, ConfigNode* entry, ConfigNode* results);

// The action "run_scheduler_task": runs the schedule entry that -tnn names.
void RunSchedulerTaskAction(RunContext& ctx);

// When "-p" gives "*" or "pattern:..." in the arguments (without the program's name): runs the program once for
// each profile that matches and then raises the orderly end of the run. Otherwise returns.
void RunForMatchingProfiles(RunContext& ctx, const std::vector<sstring>& arguments);
