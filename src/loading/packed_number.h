/*
 * Turns the text of a log field into the number that an entry stores, an integer or a real
 * according to the kind of the field. PackNumber is the way in: it passes texts of tables on to
 * PackTableNumber and reads the others from their beginning. Both use GetMissingNumber where a
 * text has no number.
 */
#pragma once

#include <string>

#include "engine/tables/table.h"
#include "loading/entry_block.h"
#include "loading/read_number.h"
#include "loading/table_number.h"

// 1234.56 for "1.234,56"
inline double ReadNumberWithComma(std::string text) {
  // The dots must go first: once the comma has become a dot, this would remove it too.
  std::erase(text, '.');
  std::ranges::replace(text, ',', '.');
  return ReadNumber<double>(text);
}

inline EntryBlock::Number GetMissingNumber(const EntryPlan::Number& number) {
  if (number.kind == NumberKind::Integer) return {.integer = number.hasNull ? nullInt : 0};
  return {.real = number.hasNull ? nullFloat : 0};
}

// Of a table, where a text that only begins with a number is none.
inline EntryBlock::Number PackTableNumber(const EntryPlan::Number& number, std::string_view text) {
  const bool hasComma = number.kind == NumberKind::RealWithComma;
  std::optional<double> value = ReadTableNumber(text, hasComma ? DecimalSign::Comma : DecimalSign::Point);
  if (!value && std::ranges::count(text, ':') == 2) value = ReadNumber<double>(text);  // "1:02:03"
  if (!value) return GetMissingNumber(number);
  // Casting a double that int64_t cannot hold is undefined, so 1e30 becomes 2^62. The cast drops
  // fractions: 12.9 gives 12.
  constexpr double largestInteger = 0x1p62;
  if (number.kind != NumberKind::Integer) return {.real = *value};
  return {.integer = static_cast<int64_t>(std::clamp(*value, -largestInteger, largestInteger))};
}

// What a row gets for the text that the log has.
inline EntryBlock::Number PackNumber(const EntryPlan::Number& number, std::string_view text) {
  if (number.isOfTable && number.kind != NumberKind::ValueCount) return PackTableNumber(number, text);
  if (number.hasNull && !BeginsWithNumber(text)) return GetMissingNumber(number);
  switch (number.kind) {
    case NumberKind::Real:
      return {.real = ReadNumber<double>(text)};
    case NumberKind::RealWithComma:
      return {.real = ReadNumberWithComma(std::string(text))};
    case NumberKind::ValueCount:
      // 1 when the text begins with a number, otherwise 0.
      return {.integer = BeginsWithNumber(text)};
    default:
      return {.integer = ReadNumber<int64_t>(text)};
  }
}
