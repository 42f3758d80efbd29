#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/errors.h"

class RunContext;

// Tells everybody who may be waiting for the task why it failed: the task log, the files of the task, its progress, the
// process that started it, and scripts, which read volatile.error_message. Never raises. For the outermost handler of a
// process, a task or a request.
void ReportError(RunContext& ctx, const Error& error);

// " (actions.greet.expression:3)" for an error in a script of the installation's own: its place, for whoever wrote it.
// What the program's own scripts raise is for whoever uses them. `message` is the text of the error, which may name the
// place already. How the script got there is shown with the option -v f.
std::string FindOwnScript(RunContext& ctx, const Error& error, std::string_view message);

// For one of several steps that do not need each other, such as those of a clean-up: when it fails, the others go on.
void Attempt(const std::function<void()>& step);
