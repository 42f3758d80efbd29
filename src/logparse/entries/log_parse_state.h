#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "foundation/run_context.h"
#include "logparse/entries/line_layout.h"
#include "logparse/entries/log_entry.h"

// What log parsing keeps for each context.
struct LogParseState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::LogParse;
  explicit LogParseState(RunContext&) {}

  LineLayout layout;
  std::vector<std::string_view> groups;  // of the last line that was matched

  LogEntry* currentEntry = nullptr;  // the one that scripts read and write; null when no line is being handled
  uint32_t lineCount = 0;            // of log lines handled so far

  std::string logPathname;  // of the log file that is being read
  // The date in force for lines that have none of their own: from a header line or the name of the log file.
  std::string globalDate;

  // Entries that scripts put together from several lines, by their key in small letters.
  std::map<std::string, LogEntry*, std::less<>> collectedEntries;
  std::vector<std::unique_ptr<LogEntry>> allEntries;
  std::vector<LogEntry*> freeEntries;
};
