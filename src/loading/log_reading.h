#pragma once

#include <string_view>
#include <vector>

#include "loading/log_run.h"
#include "logs/sources/log_source.h"

class Profile;
class RunContext;

// Reads all log sources of a profile and gives every accepted entry to the sink.
LineCounts ReadAllLogSources(RunContext& ctx, Profile& profile, EntrySink& sink, ReadMode mode = ReadMode::Once);
// The same for whoever handles the lines in a way of his own.
LineCounts ReadAllLogSources(RunContext& ctx, Profile& profile, LineHandler& handler, ReadMode mode);
