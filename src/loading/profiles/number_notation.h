#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "loading/table_number.h"
#include "logs/formats/date_columns.h"

// How the numbers of a table are written. A single column may leave that open: "1,234" is small or large.
class NumberNotation {
 public:
  NumberNotation(const std::vector<ColumnValues>& columns, std::string_view fieldSeparator);

  // What stands before the decimals of this column. Nothing where it holds more than numbers and a few "N/A": what is
  // no number would be missing in the sum.
  std::optional<DecimalSign> FindDecimalSign(const ColumnValues& column) const;

 private:
  const std::string_view separator;
  bool showsPoint = false, showsComma = false;  // some column can be read in no other way
};
