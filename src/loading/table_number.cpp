/*
 * Reads a whole table value as one real number, or gives nothing. With a decimal point the text is
 * first tried as it stands. Otherwise sign, leading digits and groups are cut off the front one
 * after another, a plain spelling with a point is built in a string, and ReadPlainNumber judges
 * that, so leftovers such as a unit fail there. The Take helpers shorten the caller's view, so
 * their order matters.
 */
#include "loading/table_number.h"

#include <charconv>
#include <string>

#include "loading/read_number.h"

using namespace std::string_view_literals;

namespace {

// As programs write it.
std::optional<double> ReadPlainNumber(std::string_view text) {
  double number = 0;
  const char* end = text.data() + text.size();
  const std::from_chars_result result = ReadReal(text.data(), end, number);
  if (result.ptr != end || result.ec != std::errc() || !BeginsWithNumber(text)) return {};
  return number;
}

std::string_view TakeDigits(std::string_view& text) {
  const std::string_view digits = text.substr(0, text.find_first_not_of("0123456789"));
  text.remove_prefix(digits.size());
  return digits;
}

// What stands between groups of digits.
std::string_view FindGroupSeparator(std::string_view text, DecimalSign decimalSign) {
  constexpr std::string_view blankOfLatin1 = "\xa0";
  const std::string_view sign = decimalSign == DecimalSign::Point ? "," : ".";
  for (std::string_view separator : {sign, "'"sv, "’"sv, " "sv, "\u00a0"sv, "\u202f"sv, blankOfLatin1}) {
    if (text.starts_with(separator)) return separator;
  }
  return "";
}

// Adds groups such as ",234,567" to the digits before them. False where they are none.
bool TakeGroups(std::string_view& text, std::string_view separator, std::string& digits) {
  // Groups can only follow one to three digits without a leading zero: 1234,567 and 0,123 are
  // refused.
  if (digits.empty() || digits.size() > 3 || digits[0] == '0') return false;
  while (text.starts_with(separator)) {
    text.remove_prefix(separator.size());
    const std::string_view group = TakeDigits(text);
    const bool isOfIndia = group.size() == 2 && separator == "," && text.starts_with(separator);  // 12,34,567
    if (group.size() != 3 && !isOfIndia) return false;
    digits += group;
  }
  return true;
}

}  // namespace

std::optional<double> ReadTableNumber(std::string_view text, DecimalSign decimalSign) {
  // With a decimal comma the plain try is left out, as it would take 1.234 for a fraction instead
  // of 1234.
  if (decimalSign == DecimalSign::Point) {
    if (const std::optional<double> number = ReadPlainNumber(text)) return number;
  }
  text = TrimLeadingWhitespace(TrimTrailingWhitespace(text));
  const bool isNegative = text.starts_with('-');
  if (isNegative || text.starts_with('+')) text.remove_prefix(1);
  std::string number(TakeDigits(text));
  const std::string_view separator = FindGroupSeparator(text, decimalSign);
  if (!separator.empty() && !TakeGroups(text, separator, number)) return {};
  if (text.starts_with(static_cast<char>(decimalSign))) {
    number += '.';
    text.remove_prefix(1);
  }
  // Refuses a second sign, and a point where the comma is the decimal sign: 1 234.5 would
  // otherwise pass as 1234.5.
  if (number.empty() || text.starts_with('.')) return {};
  const std::optional<double> absolute = ReadPlainNumber(number.append(text));
  return absolute && isNegative ? -*absolute : absolute;
}
