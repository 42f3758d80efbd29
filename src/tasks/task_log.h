#pragma once

#include <string_view>

#include "foundation/sstring.h"

class RunContext;

// Appends one line to the installation's task log: the time, the event ("BEGIN_TASK") and its values. Never raises.
void WriteTaskLogLine(RunContext& ctx, std::string_view event, std::string_view value2 = {},
                      std::string_view value3 = {}, std::string_view value4 = {}, std::string_view value5 = {},
                      std::string_view value6 = {}, std::string_view value7 = {});

// Keeps the result text of an operation on a database: in the context for the action e-mail, in the file
// "lastoperation" of the database's directory, and in the task log.
void WriteLastOperationResult(RunContext& ctx, const sstring& directory, const sstring& result);

// Composes the summary of a build or an update from the run's counters and keeps it as the last result.
void ReportBuildSummary(RunContext& ctx, const sstring& directory, bool build);
