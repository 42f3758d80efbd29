#pragma once

#include <vector>

class ConfigNode;
class RunContext;
struct FailedStep;

// Where the profile names an address for this, a mail tells how the operation on its database has ended that
// RunWithOutcome (tasks/) ran last. Others may write the database from now on, as a mail can take long.
void SendActionCompletedEmail(RunContext& ctx);

// Mails what has failed in a job to those addresses: each gets what concerns its profiles, and what concerns none.
void SendJobFailedEmails(RunContext& ctx, ConfigNode* job, const std::vector<FailedStep>& failed);
