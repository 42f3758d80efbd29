#pragma once

#include "app/early_options.h"

class RunContext;

// Chooses what the process is (help, scheduler, answer to a web request, or one run of an action) and does it.
void mainCore(RunContext& ctx, const ProcessArguments& arguments);
