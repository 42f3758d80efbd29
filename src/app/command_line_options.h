#pragma once

#include <string>
#include <vector>

#include "foundation/sstring.h"

class RunContext;

// The words of the command line as the option reader is to see them, without the first one, which is the program.
// "%20", "%22", "%23" and "%5c" stand for a blank, a double quote, "#" and a backslash; then a backslash escapes the
// next character, and "\n", "\r", "\t" are control characters. `evaluate`: the words come from the person who started
// the program, and "{=...=}" in them is replaced by its value.
std::vector<std::string> DecodeCommandLine(RunContext& ctx, const std::vector<sstring>& words, bool evaluate);
