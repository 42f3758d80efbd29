#pragma once

#include <functional>
#include <vector>

class RunContext;

using Job = std::function<void(RunContext& ctx)>;

// Runs a job with a context of its own, as each thread needs one. The job uses it in place of any other.
void RunWithOwnContext(const Job& job);

// Runs independent jobs, the first ones first, on all processors, each thread with its own context. The first error is
// raised here, when no job runs any more.
void RunJobs(const std::vector<Job>& jobs);
