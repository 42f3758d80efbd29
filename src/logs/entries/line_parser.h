#pragma once

#include <string_view>

class LogEntry;
class RunContext;
struct LineColumn;

// Reads the fields of a log line, as the format of the profile says: by a regular expression, or column by column.
class LineParser {
 public:
  // Gives every field that the line delivers its value.
  static void Parse(RunContext& ctx, LogEntry& entry);

 private:
  static void ParseByPattern(RunContext& ctx, LogEntry& entry);
  static void ParseColumns(RunContext& ctx, LogEntry& entry);
  static void StoreWords(LogEntry& entry, const LineColumn& column, std::string_view text);
  static void StorePageWords(LogEntry& entry, const LineColumn& column, std::string_view text);
  static void Reject(RunContext& ctx, LogEntry& entry);
};
