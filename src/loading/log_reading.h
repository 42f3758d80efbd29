#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "loading/line_handler.h"
#include "logs/sources/dated_log_reader.h"
#include "logs/sources/log_source.h"

class EntrySink;
class Profile;

// Reads all log sources of a profile and gives every accepted entry to the sink.
LineCounts ReadAllLogSources(Profile& profile, EntrySink& sink, ReadMode mode = ReadMode::Once);
// The same for whoever handles the lines in a way of his own.
LineCounts ReadAllLogSources(Profile& profile, LineHandler& handler, ReadMode mode);

// The log sources of a profile, read in rounds: a log that another program is writing has no end, and what came of it
// should count meanwhile.
class LogReading {
 public:
  LogReading(Profile& profile, ReadMode mode);
  LogReading(const LogReading&) = delete;
  LogReading& operator=(const LogReading&) = delete;

  // Reads on until such a log pauses, or has come for some time. Then `goesOn` is true, and another handler gets the
  // rest.
  LineCounts ReadRound(LineHandler& handler, bool& goesOn);
  // To the end, however long that takes.
  LineCounts ReadAll(LineHandler& handler);

 private:
  // False when the file goes on in another round.
  bool ReadFile(LineHandler& handler, bool inRounds);
  void HandleWholeLines(LineHandler& handler, size_t size, size_t newBytes);
  bool IsRoundOver();
  void BeginLogFile(LineHandler& handler, std::string_view skippedBeginning);
  LineCounts Read(LineHandler& handler, bool inRounds);
  void CheckHasData();

  RunContext& ctx;
  Profile& profile;
  const ReadMode mode;
  std::unique_ptr<LogSource> source;
  DatedLogReader reader;
  LogDataReader& data;
  size_t blockSize;
  std::vector<char> text;
  size_t waiting = 0;       // bytes at the front of the text that are no whole line yet
  uint64_t nulsBehind = 0;  // how many NULs have come behind them
  int64_t latestTime = 0;   // that the handler knows
  bool isInFile = false;
  bool hasFile = false;  // empty or not
  uint64_t bytes = 0, bytesOfRound = 0;
  int64_t roundBegin = 0;  // in milliseconds
};
