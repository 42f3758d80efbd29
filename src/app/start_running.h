#pragma once

#include "app/process_start.h"

class RunContext;

// One run of the program: turns the words of the command line into options and does what they ask for.
void StartRunning(RunContext& ctx, const ProcessArguments& arguments);
