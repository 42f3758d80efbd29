#pragma once

#include <cstdint>

#include "tables/table.h"

// Finds the row of a table that has a value in one column. When several have it, that is the last one; nulls and
// negative values are not found.
class UniqueIndex {
 public:
  static constexpr rownum_t noRow = static_cast<rownum_t>(-1);

  virtual ~UniqueIndex() = default;
  // noRow when no row has the value.
  virtual rownum_t Lookup(int64_t value) const = 0;
};
