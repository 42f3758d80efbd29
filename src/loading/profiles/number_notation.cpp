/*
 * Finds out whether a point or a comma stands before the decimals in the columns of a table. The
 * constructor looks for columns that settle this for the table, and FindDecimalSign falls back on
 * what they show when a column can be read both ways.
 */
#include "loading/profiles/number_notation.h"

#include <algorithm>

#include "base/ip_address.h"
#include "base/sstring.h"

namespace {

// A value with digits that is no number, such as "12 kg", or an IP address rules the column out at
// once. Texts without digits may be there if they are few. A column without values holds no
// numbers.
bool HoldsNumbers(const ColumnValues& column, DecimalSign sign) {
  size_t others = 0;
  for (const std::string& value : column.values) {
    if (ReadTableNumber(value, sign) && !IsIPAddress(value)) continue;
    if (std::ranges::any_of(value, IsDigit)) return false;
    others++;
  }
  return others < column.values.size() && AreFew(others, column.values.size());
}

// "1,25" may also be a list. Prices have two decimals throughout.
bool HoldsPrices(const ColumnValues& column) {
  return std::ranges::all_of(column.values, [](const std::string& value) {
    return std::ranges::none_of(value, IsDigit) || (value.size() > 3 && value[value.size() - 3] == ',');
  });
}

// Where small numbers have no such sign, it stands between thousands: "745" and "37.737".
bool HoldsThousands(const ColumnValues& column, char sign) {
  const auto hasSign = [&](const std::string& value) { return Contains(value, sign); };
  return std::ranges::any_of(column.values, hasSign) && !std::ranges::all_of(column.values, hasSign);
}

}  // namespace

NumberNotation::NumberNotation(const std::vector<ColumnValues>& columns, std::string_view fieldSeparator)
    : separator(fieldSeparator) {
  for (const ColumnValues& column : columns) {
    const bool fitsPoint = HoldsNumbers(column, DecimalSign::Point);
    const bool fitsComma = HoldsNumbers(column, DecimalSign::Comma);
    if (fitsPoint && (!fitsComma || HoldsThousands(column, ','))) showsPoint = true;
    // Where commas also separate the fields, a comma counts as a decimal sign only if the whole
    // column looks like "1,25".
    if (fitsComma && separator == "," && !fitsPoint && HoldsPrices(column)) showsComma = true;
    if (fitsComma && separator != "," && (!fitsPoint || HoldsThousands(column, '.'))) showsComma = true;
  }
}

std::optional<DecimalSign> NumberNotation::FindDecimalSign(const ColumnValues& column) const {
  const bool fitsPoint = HoldsNumbers(column, DecimalSign::Point);
  const bool fitsComma = (showsComma || separator != ",") && HoldsNumbers(column, DecimalSign::Comma);
  if (!fitsPoint && !fitsComma) return {};
  if (fitsPoint != fitsComma) return fitsPoint ? DecimalSign::Point : DecimalSign::Comma;
  const auto hasComma = [](const std::string& value) { return Contains(value, ','); };
  // For a column of "1,234" that fits both signs: with ";" between the fields and no column that
  // shows a point, it is a comma. With tabs it is a point, unless another column shows a comma.
  const bool mayBeComma = separator == ";" && !showsPoint && std::ranges::any_of(column.values, hasComma);
  return showsComma || mayBeComma ? DecimalSign::Comma : DecimalSign::Point;
}
