/*
 * Appends one field to a line, doubling each quote inside a quoted one, so that a"b becomes
 * "a""b".
 */
#include "base/csv_text.h"

void AppendCsvText(std::string& line, std::string_view text) {
  if (text.find_first_of(",\"\n\r") != text.npos) return AppendInQuotes(line, text);
  line += text;
}

void AppendInQuotes(std::string& line, std::string_view text) {
  line += '"';
  for (const char c : text) {
    if (c == '"') line += '"';
    line += c;
  }
  line += '"';
}
