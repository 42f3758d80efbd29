#pragma once

class RunContext;

// Ends the wait of collected entries that no line has touched for the lifespan of the format, or of all of them at
// the end of the log data. By the option "discard_expired_entries" they are dropped, else they count as complete.
void FinishCollectedEntries(RunContext& ctx, bool all);
