#pragma once

#include "loading/entry_block.h"
#include "loading/read_number.h"

// What a row gets for the text that the log has.
inline EntryBlock::Number PackNumber(NumberKind kind, std::string_view text) {
  if (kind == NumberKind::Real) return {.real = ReadNumber<double>(text)};
  return {.integer = kind == NumberKind::Integer ? ReadNumber<int64_t>(text) : BeginsWithNumber(text)};
}
