#pragma once

#include <functional>

#include "base/errors.h"

class RunContext;

// Tells everybody who may be waiting for the task why it failed: the task log, the files of the task, its progress, the
// process that started it, and scripts, which read volatile.error_message. Never raises. For the outermost handler of a
// process, a task or a request.
void ReportError(RunContext& ctx, const Error& error);

// For one of several steps that do not need each other, such as those of a clean-up: when it fails, the others go on.
void Attempt(const std::function<void()>& step);
