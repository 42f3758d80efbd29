#pragma once

#include <vector>

#include "engine/tables/table.h"

class LocalFileTable;

// What the columns of a file table that count by themselves give to the next row that has nothing in them.
class NextNumbers {
 public:
  explicit NextNumbers(LocalFileTable& table);

  int64_t Take(colnum_t col);
  bool HaveChanged() const;
  // Notes them in info.cfg.
  void Save();

 private:
  int64_t Find(colnum_t col);

  LocalFileTable& table;
  std::vector<int64_t> next;  // by column; 0 until it is needed
};
