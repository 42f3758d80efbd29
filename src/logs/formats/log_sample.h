#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class ConfigNode;

// The beginning of a log, for finding out what it is: of its newest files, since a folder may hold several logs.
struct LogSample {
  struct File {
    std::string pathname;
    uint64_t size;                   // of the whole file, as far as it is known
    std::vector<std::string> lines;  // without their line ends; at least one
    int64_t latestTime = 0;          // that they can have, in seconds since 1970; 0: nobody knows
  };
  std::vector<File> files;  // none while the log is empty
  std::string data;         // the bytes that were read, of all files
};

// Whether a line only counts on from the one before it: "start worker process 29", "start worker process 30". Servers
// begin their logs with such a line for each processor, which says no more of the log than the first one.
bool CountsOn(std::string_view lineBefore, std::string_view line);

// Reads at most `lineCount` lines of each file from the log sources of a "log.source" group, and those that count on
// from them. Raises when there are none.
LogSample ReadLogSample(ConfigNode* sources, size_t lineCount);

// Where the detection that has this id keeps the data that it read: "TemporaryFiles/AutodetectedData/<id>.log".
std::string GetAutodetectedDataPath(const std::string& id);
