#pragma once

#include <string>
#include <vector>

#include "foundation/sstring.h"

class RunContext;

// Each format in log_formats has a rule that recognises its logs: a regular expression, or else script
// that reads the line from volatile.log_data_line. The rule is tried on the first lines of a log.

struct DetectedFormat {
  sstring name;
  int matchingLines = 0;
  bool isGeneric = false;  // "(Generic)" in its name or label: gives way to formats that know more
};

// How many lines the formats want to see.
int GetFormatDetectionLineLimit(RunContext& ctx);
// The formats that recognised a line, in the order in which they first did so. A format whose rule cannot
// be used is reported and passed over.
std::vector<DetectedFormat> AutoDetectLogFormat(RunContext& ctx, const std::vector<std::string>& lines);

// What to offer to a user: without the generic formats, unless there is only one format at all.
std::vector<DetectedFormat> WithoutGenericFormats(std::vector<DetectedFormat> formats);
// The one that recognised most lines; a generic one must know more than twice as many as another. Null when there
// is none.
const DetectedFormat* ChooseFormat(const std::vector<DetectedFormat>& formats);
