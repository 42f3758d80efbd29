#pragma once

#include <string_view>

class RunContext;

// The answer of a process that was started for one web request: the web server waits for it. Nothing is written
// when TaskState::requestId names no request.

// The page after its header: the given lines, each with its line end, and the length of the page. An answer to a HEAD
// request ends there.
void WriteTaskResultPage(RunContext& ctx, std::string_view headerLines, std::string_view page, bool headOnly = false);
// An answer that has its header already.
void WriteTaskResult(RunContext& ctx, std::string_view answer);
