#pragma once

class RunContext;

// The page of "korvane --help": the first steps, the options, and the actions that this program has.
void PrintHelp(RunContext& ctx);
