/*
 * Judges lines by their characters alone, without knowing the table's columns.
 */
#include "logs/sources/table_lines.h"

bool IsAboveHeading(std::string_view line) {
  constexpr std::string_view prefix = "sep=";
  // Exactly one character must follow: "sep=;" fits, "sep=" and "sep=;;" do not.
  return (line.starts_with(prefix) && line.size() == prefix.size() + 1) || line == databaseTableMark;
}

bool IsBlankRow(std::string_view line) {
  return line.find_first_not_of(",;\t|\" ") == line.npos;
}
