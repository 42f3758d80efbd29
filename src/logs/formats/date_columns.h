#pragma once

#include <cstddef>
#include <string>
#include <vector>

// Tables call their columns anything, so that their values tell which of them has the date of a row.

struct ColumnValues {
  std::string field;                // the name of the column
  std::vector<std::string> values;  // of the rows that have one
};

// Whether so few of all values or rows differ from the others that it says nothing: "N/A" among numbers, a line of
// sums.
inline bool AreFew(size_t different, size_t all) {
  constexpr size_t fewest = 20;  // one in so many
  return fewest * different <= all;
}

struct DateColumns {
  std::string date;             // the name; empty: the rows have no date
  std::string time;             // of the column with the time of the day; empty where the date has it, or nobody
  const char* layout = "auto";  // of both, as log.format.date_format names it
};
// Of all columns of a table, in their order, those with the date and time of its rows. One that is called just "date",
// "time" or "timestamp" comes first, if half of the rows have a date there. Others count only where hardly a row lacks
// it, as that would be no entry; and one with a time comes first.
DateColumns FindDateColumns(const std::vector<ColumnValues>& columns, size_t rowCount);
