#pragma once

#include <string>
#include <vector>

#include "foundation/sstring.h"

class ConfigNode;
class RunContext;

// The beginning of a log, for finding out what it is.
struct LogSample {
  std::vector<std::string> lines;  // without their line ends
  std::string data;                // the bytes that were read; may end within a line
  sstring pathname;                // where the first of them came from
};
// Reads from the log sources of a "log.source" group. Raises when there is no data in them.
LogSample ReadLogSample(RunContext& ctx, ConfigNode* sources, size_t lineCount);

// Where the detection that has this id keeps the data that it read: "TemporaryFiles/AutodetectedData/<id>.log".
sstring GetAutodetectedDataPath(RunContext& ctx, const sstring& id);
