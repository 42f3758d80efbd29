#pragma once

#include <string_view>
#include <vector>

#include "foundation/sstring.h"

class RunContext;

// Finds out which log formats a log may have: while a detection is under way, the reader hands it
// the first lines of the log, and every format of log_formats says whether it knows a line.

void StartFormatDetection(RunContext& ctx);
void EndFormatDetection(RunContext& ctx);
bool IsDetectingFormat(RunContext& ctx);

// How many lines of the log the formats want to see.
int GetFormatDetectionLineLimit(RunContext& ctx);
// Tests one line; lineNumber counts from 1.
void AutoDetectLogFormat(RunContext& ctx, const char* line, int lineNumber);

// The names of the formats found so far, in the order in which they first matched.
const std::vector<sstring>& GetDetectedFormats(RunContext& ctx);
