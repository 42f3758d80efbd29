#pragma once

#include <memory>
#include <string>
#include <vector>

#include "loading/entry_block.h"
#include "loading/line_counts.h"

// A log file, as who parses some of its lines must know it.
struct ParsedFile {
  std::string pathname;
  int64_t latestTime = 0;  // of the lines; see LineHandler::SetLatestTime
  std::string headers{};   // the lines so far, also of files before it, that say something about those behind them
};

// Some whole lines of a log, and what a parser makes of them.
struct LogBlock {
  std::shared_ptr<const ParsedFile> file;
  std::vector<char> text;
  size_t size = 0;           // of the lines in the text
  bool isWholeFile = false;  // whoever has the file gets the same from it

  std::vector<EntryBlock> entries;
  LineCounts counts;
};

// Parses blocks of log lines, in the order of the log. What it packs refers to texts that it has packed before.
class BlockParser {
 public:
  virtual ~BlockParser() = default;
  // Raises when it cannot; then the lines are still there for another one, unless they themselves are the reason.
  virtual void Parse(LogBlock& block) = 0;
};
