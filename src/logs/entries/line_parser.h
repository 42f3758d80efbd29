#pragma once

#include <string_view>

class LogEntry;
struct LineColumn;

// Reads the fields of a log line, as the format of the profile says: by a regular expression, or column by column.
class LineParser {
 public:
  // Gives every field that the line delivers its value.
  static void Parse(LogEntry& entry);
  // Gives the entry its visitor in place of the proxy that asks for him. Beside the fields of the entry, addresses in
  // front of the client may name him, or further columns in quotes.
  static void FindVisitor(LogEntry& entry, std::string_view clients = {}, std::string_view furtherColumns = {});

 private:
  static void ParseByPattern(LogEntry& entry);
  static void ParseColumns(LogEntry& entry);
  static void StoreWords(LogEntry& entry, const LineColumn& column, std::string_view text);
  static void StorePageWords(LogEntry& entry, const LineColumn& column, std::string_view text);
  static void Reject(LogEntry& entry);
};
