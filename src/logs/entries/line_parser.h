#pragma once

#include <string_view>

class LogEntry;
struct LineColumn;

// Reads the fields of a log line, as the format of the profile says: by a regular expression, or column by column.
class LineParser {
 public:
  // Gives every field that the line delivers its value.
  static void Parse(LogEntry& entry);

 private:
  static void ParseByPattern(LogEntry& entry);
  static void ParseColumns(LogEntry& entry);
  static void StoreWords(LogEntry& entry, const LineColumn& column, std::string_view text);
  static void StorePageWords(LogEntry& entry, const LineColumn& column, std::string_view text);
  static void Reject(LogEntry& entry);
};
