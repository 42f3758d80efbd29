#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/tables/item_set.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/row_block.h"

// A condition on the rows of one table, ready to run: any number of threads may use it at once.
class RowCondition {
 public:
  virtual ~RowCondition() = default;
  // Drops the rows that do not meet the condition.
  virtual void Filter(const RowBlock& block, ChosenRows& rows) const = 0;
  // All rows of its table that meet the condition are in these.
  virtual RowRanges FindRanges(LocalFileTable&) const { return allRows; }
};
using RowConditionPtr = std::unique_ptr<const RowCondition>;

RowConditionPtr MeetsNothing();
// The cell holds one of the items.
RowConditionPtr HasItemOf(const TableColumn& column, ItemSet items);
// The number in the cell lies between these, both included; an empty cell meets no such condition.
RowConditionPtr IsBetween(const TableColumn& column, double least, double most);
// The bit of the entry, whose load order is in the cell, is set. That of the first one has the number 0.
RowConditionPtr IsEntryOf(const TableColumn& loadOrder, std::shared_ptr<const std::vector<bool>> entries);
RowConditionPtr MeetsAll(std::vector<RowConditionPtr> conditions);
RowConditionPtr MeetsAny(std::vector<RowConditionPtr> conditions);
RowConditionPtr MeetsNot(RowConditionPtr condition);
