#include "engine/sql/ksql_groups.h"

#include <cstring>

#include "engine/sql/cells.h"

namespace {

constexpr int64_t endOfSmallValues = 1 << 22;

}  // namespace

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
  keys.resize(rows.size() * keyLength);
  for (size_t i = 0; i < columns.size(); i++) AddKeys(rows, columns[i], 2 * i);
  const bool areItems = columns.size() == 1 && table.GetColumnType(columns[0]) != tct_float;
  for (size_t i = 0; i < rows.size(); i++) {
    if (areItems && values[i] >= 0 && values[i] < endOfSmallValues) {
      if (static_cast<size_t>(values[i]) >= groupOfItem.size()) groupOfItem.resize(2 * values[i] + 1000);
      uint32_t& group = groupOfItem[values[i]];
      if (group == 0 && !IsFull()) group = ++numGroups;
      groups[i] = group - 1;  // of 0 this is noGroup
    } else if (const int32_t* key = &keys[i * keyLength]; IsFull()) {
      const uint64_t* group = groupOfKey.FindValue(key);
      groups[i] = group ? static_cast<uint32_t>(*group - 1) : noGroup;
    } else {
      uint64_t& group = groupOfKey.GetValue(key);
      if (group == 0) group = ++numGroups;
      groups[i] = static_cast<uint32_t>(group - 1);
    }
  }
  return groups;
}

void KSQLGroups::AddKeys(std::span<const rownum_t> rows, colnum_t col, size_t offset) {
  if (table.GetColumnType(col) == tct_float) {
    GetCells(table, rows, col, floats);
    values.resize(rows.size());
    for (size_t i = 0; i < rows.size(); i++) {
      double value = floats[i] + 0.0;  // -0 is 0
      memcpy(&values[i], &value, sizeof value);
    }
  } else {
    GetCells(table, rows, col, values);
  }
  for (size_t i = 0; i < rows.size(); i++) memcpy(&keys[i * keyLength + offset], &values[i], sizeof values[i]);
}
