#pragma once

#include <ctime>
#include <string_view>
#include <vector>

#include "base/sstring.h"

class ConfigNode;
class RunContext;
struct FailedStep;

// Where the profile names an address for this, a mail tells how the operation on its database has ended that
// RunWithOutcome (tasks/) ran last. Others may write the database from now on, as a mail can take long.
void SendActionCompletedEmail(RunContext& ctx);

// The same for an action that was run for several profiles, one after another, since `begin`: each address gets one
// mail about those of its own profiles that have this outcome, "done" or "failed". Returns which mails have failed.
struct SeveralRuns {
  std::vector<sstring> profiles;
  std::string originator;  // of the runs: others may update the profiles, too
  time_t begin;
};
std::vector<FailedStep> SendResultEmails(RunContext& ctx, const SeveralRuns& runs, std::string_view outcome);

// Mails what has failed in a job to those addresses. Each reads of its own profiles alone: they may be those of
// different customers.
void SendJobFailedEmails(RunContext& ctx, ConfigNode* job, const std::vector<FailedStep>& failed);
