/*
 * Gives rows with equal values in the chosen columns the same group number. A single column that
 * holds no floats uses an array indexed by the value; other columns, and values too large or
 * negative for the array, go through a hash map. Both ways count with the same numGroups and store
 * the number + 1, so that 0 means not seen yet.
 */
#include "engine/sql/ksql_groups.h"

#include <cstring>

#include "engine/sql/cells.h"

// The initializers build on one another: keyLength needs `columns`, and groupOfKey needs
// keyLength. They run in the order in which the class declares the members, so that order must
// stay.
KSQLGroups::KSQLGroups(Table& table, std::vector<colnum_t> itsColumns, uint32_t mostGroups)
    : table(table),
      columns(std::move(itsColumns)),
      mostGroups(mostGroups),
      keyLength(2 * columns.size()),
      groupOfKey(keyLength),
      numGroups(columns.empty() ? 1 : 0) {}

std::span<uint32_t> KSQLGroups::FindGroups(std::span<const rownum_t> rows) {
  groups.assign(rows.size(), 0);
  if (columns.empty()) return groups;
  if (columns.size() == 1 && table.GetColumnType(columns[0]) != tct_float) {
    FindGroupsOfNumbers(rows);
    return groups;
  }
  keys.resize(rows.size() * keyLength);
  for (size_t i = 0; i < columns.size(); i++) AddKeys(rows, columns[i], 2 * i);
  // The keys lie one behind the other: with two columns a key has 4 integers, and the second
  // column of row 3 starts at 14.
  for (size_t i = 0; i < rows.size(); i++) groups[i] = FindGroup(&keys[i * keyLength]);
  return groups;
}

uint32_t KSQLGroups::FindGroup(const int32_t* key) {
  // Once full, the map is only searched, so that it doesn't grow with keys that will never get a
  // group.
  if (IsFull()) {
    const uint64_t* group = groupOfKey.FindValue(key);
    return group ? static_cast<uint32_t>(*group - 1) : noGroup;
  }
  uint64_t& group = groupOfKey.GetValue(key);
  if (group == 0) group = ++numGroups;
  return static_cast<uint32_t>(group - 1);
}

// The numbers of texts are small: they need no search.
void KSQLGroups::FindGroupsOfNumbers(std::span<const rownum_t> rows) {
  GetCells(table, rows, columns[0], values);
  const int64_t endOfSmallValues = table.GetColumn(columns[0]).HoldsItems() ? 1 << 26 : 1 << 22;
  for (size_t i = 0; i < rows.size(); i++) {
    const int64_t value = values[i];
    // The limit depends only on the column, so a value always takes the same way and can't end up
    // in two groups.
    if (value < 0 || value >= endOfSmallValues) {
      int32_t key[2];
      memcpy(key, &value, sizeof value);
      groups[i] = FindGroup(key);
      continue;
    }
    // Grows to twice what is needed, for the value 500 to 2000 entries, so rising values cause few
    // resizes.
    if (static_cast<size_t>(value) >= groupOfNumber.size()) groupOfNumber.resize(2 * value + 1000);
    uint32_t& group = groupOfNumber[value];
    if (group == 0 && !IsFull()) group = ++numGroups;
    groups[i] = group - 1;  // of 0 this is noGroup
  }
}

void KSQLGroups::AddKeys(std::span<const rownum_t> rows, colnum_t col, size_t offset) {
  if (table.GetColumnType(col) == tct_float) {
    GetCells(table, rows, col, floats);
    values.resize(rows.size());
    for (size_t i = 0; i < rows.size(); i++) {
      double value = floats[i] + 0.0;  // -0 is 0
      // Floats are compared by their bits from here on, in the same buffer as integers.
      memcpy(&values[i], &value, sizeof value);
    }
  } else {
    GetCells(table, rows, col, values);
  }
  for (size_t i = 0; i < rows.size(); i++) memcpy(&keys[i * keyLength + offset], &values[i], sizeof values[i]);
}
