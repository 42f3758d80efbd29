#pragma once

#include <string_view>

#include "base/sstring.h"

class RunContext;

// The task log "TaskLog" has one line for each event of the installation, its parts divided by tabs:
//
//   2024/03/05  14:03:09  BEGIN_TASK  update_database  site  192.0.2.7  anna  -  -
//
// These are the local date and time, the event and six values; "-" stands for an empty value. Those of a task begin
// with its action, its profile, and who has started it on a page: his address, and his name.

// Appends a line. No task fails because the log cannot be written.
void WriteTaskLogLine(std::string_view event, std::string_view value2 = {}, std::string_view value3 = {},
                      std::string_view value4 = {}, std::string_view value5 = {}, std::string_view value6 = {},
                      std::string_view value7 = {});

// The same for the task of this process.
void WriteTaskEvent(RunContext& ctx, std::string_view event, std::string_view action, std::string_view result = {});

// Keeps the result text of an operation on a database: in the context, for its outcome and the action e-mail, and in
// the task log.
void SetOperationResult(RunContext& ctx, const std::string& result);

// Composes the summary of a build or an update from the counters of the run and keeps it, with the notes behind it, as
// the last result.
void ReportBuildSummary(RunContext& ctx, bool build, const std::string& notes);
