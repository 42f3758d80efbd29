#pragma once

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
// Runs the actions of a schedule entry one after another and waits for them, once for each profile that an action
// names. `results`, when given, receives the outcome of each run.
std::vector<FailedStep> RunScheduledTask(RunContext& ctx, ConfigNode* entry, ConfigNode* results);
// The profiles that an action names. A single one may not exist.
std::vector<sstring> GetProfilesOfAction(RunContext& ctx, ConfigNode* action);

// Where RunWithOutcome and ReadOutcome (database_outcome.h) keep how a job has ended the last time.
std::string GetJobOutcomePlace(std::string_view job);
