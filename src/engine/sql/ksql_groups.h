#pragma once

#include <span>
#include <vector>

#include "engine/items/multi_integer_hash_map.h"
#include "engine/tables/table.h"

// Tells rows apart by their values in some columns. Groups of equal rows have the numbers 0, 1, 2 ... in the order in
// which they appear.
class KSQLGroups {
 public:
  static constexpr uint32_t noGroup = static_cast<uint32_t>(-1);

  // Without columns all rows are one group, which exists from the beginning.
  KSQLGroups(Table& table, std::vector<colnum_t> columns, uint32_t mostGroups);

  // The group of each row. When there are as many groups as there may be, rows of others have none. Good until the next
  // call.
  std::span<uint32_t> FindGroups(std::span<const rownum_t> rows);
  bool IsFull() const { return numGroups == mostGroups; }
  uint32_t GetNumGroups() const { return numGroups; }

 private:
  uint32_t FindGroup(const int32_t* key);
  void FindGroupsOfNumbers(std::span<const rownum_t> rows);
  void AddKeys(std::span<const rownum_t> rows, colnum_t col, size_t offset);

  Table& table;
  const std::vector<colnum_t> columns;
  const uint32_t mostGroups;
  const size_t keyLength;  // two integers for each column
  MultiIntegerHashMap groupOfKey;
  std::vector<uint32_t> groupOfNumber;  // + 1, of small numbers when there is one column
  uint32_t numGroups = 0;
  std::vector<int32_t> keys;  // of some rows, one after the other
  std::vector<int64_t> values;
  std::vector<double> floats;
  std::vector<uint32_t> groups;
};
