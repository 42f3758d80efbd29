#pragma once

#include <string>

#include "engine/tables/table.h"
#include "loading/entry_block.h"
#include "loading/read_number.h"

// 1234.56 for "1.234,56"
inline double ReadNumberWithComma(std::string text) {
  std::erase(text, '.');
  std::ranges::replace(text, ',', '.');
  return ReadNumber<double>(text);
}

// What a row gets for the text that the log has.
inline EntryBlock::Number PackNumber(const EntryPlan::Number& number, std::string_view text) {
  if (number.hasNull && !BeginsWithNumber(text)) {
    if (number.kind == NumberKind::Integer) return {.integer = nullInt};
    return {.real = nullFloat};
  }
  switch (number.kind) {
    case NumberKind::Real:
      return {.real = ReadNumber<double>(text)};
    case NumberKind::RealWithComma:
      return {.real = ReadNumberWithComma(std::string(text))};
    case NumberKind::ValueCount:
      return {.integer = BeginsWithNumber(text)};
    default:
      return {.integer = ReadNumber<int64_t>(text)};
  }
}
