#pragma once

#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "base/sstring.h"

class ConfigNode;
class RunContext;

// What the entries of the schedule do when their time has come (scheduler.h).

struct FailedStep {
  std::string profile;  // "" for a command, and where no profile was found
  std::string reason;   // a sentence that says what failed, and why
};
// The first ones of these reasons: there may be one for each of many customers.
std::string JoinReasons(RunContext& ctx, const std::vector<FailedStep>& failed);

// Runs the actions of a schedule entry one after another and waits for them, once for each profile that an action
// names. `results`, when given, receives the outcome of each run.
std::vector<FailedStep> RunScheduledTask(RunContext& ctx, ConfigNode* entry, ConfigNode* results);
// The same for one of its actions. Behind an update it waits until other jobs have updated the profiles, too: the next
// action may mail what they are just adding.
std::vector<FailedStep> RunScheduledAction(RunContext& ctx, ConfigNode* action, bool isLast, ConfigNode* results);
// What such an action would have done for each profile, as failed: its job was interrupted. What has been updated since
// the job began is left out.
std::vector<FailedStep> DescribeInterruptedAction(RunContext& ctx, ConfigNode* action, time_t begin);
// The profiles that an action names. A single one may not exist.
std::vector<sstring> GetProfilesOfAction(RunContext& ctx, ConfigNode* action);

// Where RunWithOutcome and ReadOutcome (database_outcome.h) keep how a job has ended the last time.
std::string GetJobOutcomePlace(std::string_view job);
// Held while the actions of the job run.
std::string GetJobLockPath(std::string_view job);
// Held by this process of the job to its end. It may still try to deliver mails when the next one runs.
std::string GetJobRunLockPath(std::string_view job, long process);
// ReadOutcome for a job, which is no task of its own: only its actions are. When all have ended, its state is "mailing"
// as long as it tries to deliver mails that had to wait.
bool ReadJobOutcome(std::string_view job, ConfigNode* outcome);

// The jobs, as they are in the file by now. Raises when it holds a mistake.
const std::vector<ConfigNode*>& ReadSchedule(RunContext& ctx);

// For a profile that is deleted: the actions that name just it go. A job that has no others keeps them, and is switched
// off.
void TakeProfileFromJobs(RunContext& ctx, std::string_view profile);
