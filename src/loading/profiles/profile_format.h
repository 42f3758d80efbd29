#pragma once

#include <vector>

#include "base/errors.h"
#include "logs/formats/format_detection.h"

// That no format recognises the log.
Error MakeUnknownFormatError(RunContext& ctx, const LogSample& sample);

// The formats that recognise the log, the best first; none when the answers say which it is. Raises when there is none.
std::vector<DetectedFormat> FindFormatsToTry(RunContext& ctx, ConfigNode* answers, const LogSample& sample);

// Lays the log format that the answers name over a new profile. The first lines say what the format leaves open, such
// as the names of the columns.
void SetLogFormat(ConfigNode* profile, ConfigNode* answers, LogSample& sample);
