#pragma once

#include <string>
#include <vector>

#include "app/process_start.h"

class RunContext;

// The words of the command line without the program: options and their values in turn. What a person typed is checked
// for typing errors, and his paths become independent of the folder where he stands.
std::vector<std::string> ReadCommandLine(RunContext& ctx, const ProcessArguments& arguments);
