#pragma once

class RunContext;

// Where the profile names an address for this, a mail tells how the operation on its database has ended that
// RunWithOutcome (tasks/) ran last. Others may write the database from now on, as a mail can take long.
void SendActionCompletedEmail(RunContext& ctx);
