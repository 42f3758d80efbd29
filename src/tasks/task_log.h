#pragma once

#include <string_view>

#include "base/sstring.h"

class RunContext;

// The task log "TaskLog" has one line for each event of the installation, its parts divided by tabs:
//
//   2024/03/05  14:03:09  BEGIN_TASK  update_database  site  -  -  -  -
//
// These are the local date and time, the event and six values; "-" stands for an empty value.

// Appends a line. A log that cannot be opened is passed over; one that takes only a part of the line raises an error.
void WriteTaskLogLine(std::string_view event, std::string_view value2 = {}, std::string_view value3 = {},
                      std::string_view value4 = {}, std::string_view value5 = {}, std::string_view value6 = {},
                      std::string_view value7 = {});

// Keeps the result text of an operation on a database: in the context, for its outcome and the action e-mail, and in
// the task log.
void SetOperationResult(RunContext& ctx, const std::string& result);

// Composes the summary of a build or an update from the counters of the run and keeps it as the last result.
void ReportBuildSummary(RunContext& ctx, bool build);
