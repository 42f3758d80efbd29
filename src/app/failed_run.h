#pragma once

#include <functional>

#include "base/errors.h"

class RunContext;

// Ends a run that failed: prints the reason, and leaves it where the reason of a failed task is looked for.
void ReportFailedRun(RunContext& ctx, const Error& error);
// Sends a mail about a failure. That this fails as well is told, too, and never hides the first reason.
void MailFailure(RunContext& ctx, const std::function<void()>& send);
