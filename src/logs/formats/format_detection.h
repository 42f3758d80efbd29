#pragma once

#include <string>
#include <vector>

#include "logs/formats/log_sample.h"

class ConfigNode;
class RunContext;

// Each format in log_formats has a rule that recognises its logs: a regular expression, or else script
// that reads the line from volatile.log_data_line. The rule is tried on the first lines of a log. Of files with certain
// names a format may expect less: log.format.autodetect_named_files.

// Whether the format is that of one program in a log of many, such as syslog: lines of others are no fault. Of a format
// or a profile.
bool SharesLog(ConfigNode* format);
// Whether other lines may stand in front of those that the format knows: containers first say how they start.
bool ExpectsOtherStart(ConfigNode* format);

struct DetectedFormat {
  std::string name;
  bool isGeneric = false;     // "(Generic)" in its name or label: gives way to formats that know more
  bool ships = false;         // with the program
  bool isByName = false;      // most of its lines were recognised by the name of their file alone
  bool isLast = false;        // knows the logs of many programs, also such that others know better
  std::vector<size_t> files;  // of the sample, in which it recognised a line
  double weight = 0;          // the lines that it recognised, each counted as much as its file is large
};

// How many lines the formats want to see.
int GetFormatDetectionLineLimit(RunContext& ctx);
// The formats that recognised a line, in the order in which they first did so; those with log.format.autodetect_last
// only when no other did. A format whose rule cannot be used is reported and passed over.
std::vector<DetectedFormat> AutoDetectLogFormat(RunContext& ctx, const LogSample& sample);
// All that recognised a line, the best first.
std::vector<DetectedFormat> FindAllFormats(RunContext& ctx, const LogSample& sample);

// What to offer to a user: without the generic formats, unless there is only one format at all.
std::vector<DetectedFormat> WithoutGenericFormats(std::vector<DetectedFormat> formats);
// First comes the one that fits most of the log; a generic one must fit more than twice as much as another, and one of
// the user's own more than one that ships: he may have copied that for another log.
void SortByFitness(std::vector<DetectedFormat>& formats);
