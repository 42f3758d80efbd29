#pragma once

#include <string_view>

#include "foundation/errors.h"

// Ends a run that failed: prints the reason, and leaves it where the reason of a failed task is looked for.
void ReportFailedRun(RunContext& ctx, const Error& error);
