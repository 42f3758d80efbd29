#pragma once

#include <functional>
#include <vector>

class RunContext;

using Job = std::function<void(RunContext& ctx)>;

// Runs independent jobs, the first ones first, on all processors. Each thread has a context of its own, which jobs use
// in place of any other. The first error is raised here, when no job runs any more.
void RunJobs(RunContext& ctx, const std::vector<Job>& jobs);
