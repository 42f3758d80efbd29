#pragma once

class RunContext;

// Brings everything that was written to the standard output to its reader. An error when some of it was lost. When the
// reader has gone, as in "korvane ... | head", the run ends without an error.
void FlushStandardOutput(RunContext& ctx);
