#pragma once

#include <string>
#include <vector>

#include "app/early_options.h"

class RunContext;

// The words of the command line as the option reader is to see them, without the first one, which is the program.
// A word that names a file stays as it is. In others "%20", "%22", "%23" and "%5c" stand for a blank, a double quote,
// "#" and a backslash; then a backslash escapes the next character, and "\n", "\r", "\t" are control characters. In a
// process that a person started "{=...=}" gives way to its value.
std::vector<std::string> DecodeCommandLine(RunContext& ctx, const ProcessArguments& arguments);
