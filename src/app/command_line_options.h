#pragma once

#include <string>
#include <vector>

#include "foundation/sstring.h"

class RunContext;

// Sets the options that the words of the command line name: "-p site -a build_database". The first word is the
// program. `evaluate`: the words come from the person who started the program, and "{=...=}" in them is
// replaced by its value.
void ProcessCommandLineArguments(RunContext& ctx, const std::vector<sstring>& words, bool evaluate);

// A word as the option reader is to see it. "%20", "%22", "%23" and "%5c" stand for a blank, a double quote, "#"
// and a backslash; then a backslash escapes the next character, and "\n", "\r", "\t" are control characters.
std::string DecodeCommandLineWord(RunContext& ctx, const sstring& word, bool evaluate);
