#pragma once

#include <string_view>

#include "base/errors.h"

// Ends a run that failed: prints the reason, and leaves it where the reason of a failed task is looked for.
void ReportFailedRun(RunContext& ctx, const Error& error);
