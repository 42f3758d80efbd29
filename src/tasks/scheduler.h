#pragma once

#include <ctime>
#include <string>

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
// even if the machine slept at its time. The first pass of a process starts those, too, that were interrupted. That
// process ends at once when the entry still runs since an earlier time. Call it as often as you like. An entry that is
// broken is passed over; that stands where its outcome would, and is returned: "" when all are well.
std::string RunScheduler(RunContext& ctx, time_t now);
void ReloadScheduleIfChanged(RunContext& ctx);
// Whether the entry is to start when the clock shows this minute. Raises an error when a part of it is missing.
bool IsDue(ConfigNode* entry, const tm& localTime);

// Starts an entry at once, in a process of its own, and returns the id of that.
long StartScheduleEntry(RunContext& ctx, ConfigNode* entry, const char* originator = "run_scheduler_task");

// What has started a job that goes on after it was interrupted, as when the machine went off.
inline constexpr const char* resumedJob = "resumed_job";

// The entry that -tnn names.
ConfigNode* GetRequestedJob(RunContext& ctx);
