#pragma once

#include <string_view>

#include "foundation/sstring.h"

class RunContext;

// Prints what ended the run as one line.
void PrintError(std::string_view message);

// The same at the end of a run that has a context: its display of progress ends first, and the reason stays where the
// reason of a failed task is looked for.
void ReportFailedRun(RunContext& ctx, const sstring& message);
