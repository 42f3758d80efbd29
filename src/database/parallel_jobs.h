#pragma once

#include <functional>
#include <vector>

// It works with values alone: a context, its nodes and all that depends on them belong to another thread.
using Job = std::function<void()>;

// Runs independent jobs, the first ones first, on all processors. The first error is raised here, when no job runs any
// more.
void RunJobs(const std::vector<Job>& jobs);
