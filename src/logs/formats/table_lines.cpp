/*
 * Tests single lines of a table by their characters alone, keeping no state between calls.
 */
#include "logs/formats/table_lines.h"

#include "logs/entries/quoted_values.h"

bool IsAboveHeading(std::string_view line) {
  constexpr std::string_view prefix = "sep=";
  // Exactly one character must follow the prefix: "sep=;" has 5, the prefix 4.
  return (line.starts_with(prefix) && line.size() == prefix.size() + 1) || line == databaseTableMark;
}

int32_t CountFilledValues(std::string_view line, std::string_view separator) {
  const QuotedValues quotes{separator, false};
  int32_t count = 0;
  for (size_t at = 0; at < line.size();) {
    const QuotedValues::Value value = quotes.Read(line, at);
    // A value of spaces alone adds nothing.
    count += value.text.find_first_not_of(' ') != value.text.npos;
    at = value.next;
  }
  return count;
}

bool IsBlankRow(std::string_view line) {
  return line.find_first_not_of(",;\t|\" ") == line.npos;
}
