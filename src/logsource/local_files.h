#pragma once

#include <vector>

#include "foundation/sstring.h"

class ConfigNode;
class RunContext;

// The paths of the files that an entry of type "local" in "log.source" names, in the order in which they are read.
// Its pathname is a file, a directory, or a directory with a pattern for the names in it: a wildcard pattern, or a
// regular expression when the entry says so. With "process_subdirectories" the files further down come first.
std::vector<sstring> FindLocalLogFiles(RunContext& ctx, ConfigNode* entry);
