/*
 * Builds conditions that narrow the chosen rows of a block, and that may name ranges outside which
 * no row meets them. A leaf condition reads its column for the chosen rows only, then drops rows
 * by the number of the choice. The combining conditions own others and run them on the same block,
 * passing on a narrowed choice. All scratch arrays lie on the stack and hold one block, so Filter
 * changes nothing in the condition.
 */
#include "engine/tables/row_condition.h"

#include <algorithm>

namespace {

class Nothing final : public RowCondition {
 public:
  void Filter(const RowBlock&, ChosenRows& rows) const override { rows.count = 0; }
  RowRanges FindRanges(LocalFileTable&) const override { return {}; }
};

class ItemCondition final : public RowCondition {
 public:
  ItemCondition(const TableColumn& column, ItemSet items) : column(column), items(std::move(items)) {}

  void Filter(const RowBlock& block, ChosenRows& rows) const override {
    uint32_t cells[RowBlock::mostRows];
    ReadColumn(block, column, rows, cells);
    rows.Keep([&](size_t i) { return items.Contains(cells[i]); });
  }

  RowRanges FindRanges(LocalFileTable& table) const override {
    // An empty set has no least and greatest item, and no row can meet it.
    if (items.IsEmpty()) return {};
    const auto [least, greatest] = items.GetEnds();
    // The condition holds a copy of the column without its number, so the offset, which differs
    // between columns, leads back to its place in the schema.
    const auto place = std::ranges::find(table.GetSchema(), column.offset, &TableColumn::offset);
    return table.FindRanges(static_cast<colnum_t>(place - table.GetSchema().begin()), least, greatest);
  }

 private:
  const TableColumn column;
  const ItemSet items;
};

class NumberCondition final : public RowCondition {
 public:
  NumberCondition(const TableColumn& column, double least, double most) : column(column), least(least), most(most) {}

  void Filter(const RowBlock& block, ChosenRows& rows) const override {
    double cells[RowBlock::mostRows];
    ReadColumn(block, column, rows, cells);
    // ReadColumn widens the null of a four-byte cell to nullInt when it reads signed numbers or
    // doubles, so one value to compare with does for these cells.
    const double null = column.type == tct_float ? nullFloat : nullInt;
    rows.Keep([&](size_t i) { return (cells[i] >= least) & (cells[i] <= most) & (cells[i] != null); });
  }

 private:
  const TableColumn column;
  const double least, most;
};

class EntryCondition final : public RowCondition {
 public:
  EntryCondition(const TableColumn& loadOrder, std::shared_ptr<const std::vector<bool>> set)
      : loadOrder(loadOrder), set(std::move(set)) {}

  void Filter(const RowBlock& block, ChosenRows& rows) const override {
    int64_t cells[RowBlock::mostRows];
    ReadColumn(block, loadOrder, rows, cells);
    rows.Keep([&](size_t i) {
      // Load orders count from 1, so 1 asks for bit 0. A 0 wraps round to the largest size_t and
      // fails the comparison with the size, which must come before the bit is read.
      const size_t entry = cells[i] - 1;
      return entry < set->size() && (*set)[entry];
    });
  }

 private:
  const TableColumn loadOrder;
  const std::shared_ptr<const std::vector<bool>> set;
};

class AllConditions final : public RowCondition {
 public:
  explicit AllConditions(std::vector<RowConditionPtr> conditions) : conditions(std::move(conditions)) {}

  void Filter(const RowBlock& block, ChosenRows& rows) const override {
    for (auto& condition : conditions) {
      // Each condition sees only what those before it left, and once no row is left the others
      // need not read their columns.
      if (rows.count > 0) condition->Filter(block, rows);
    }
  }

  RowRanges FindRanges(LocalFileTable& table) const override {
    // Without conditions all rows remain. Each range list may hold too many rows but none too few,
    // and this stays true of what they have in common.
    RowRanges ranges = allRows;
    for (auto& condition : conditions) ranges = Intersect(ranges, condition->FindRanges(table));
    return ranges;
  }

 private:
  const std::vector<RowConditionPtr> conditions;
};

// Keeps the rows that one of the conditions meets, or drops them.
class AnyCondition final : public RowCondition {
 public:
  AnyCondition(std::vector<RowConditionPtr> conditions, bool areKept)
      : conditions(std::move(conditions)), areKept(areKept) {}

  // Each condition runs on a copy of the choice, without the rows that an earlier one has met
  // already. FindRanges stays that of the base class, all rows.
  void Filter(const RowBlock& block, ChosenRows& rows) const override {
    // The number of a choice differs between `rows` and `others`, while the place in the block is
    // the same in both.
    bool meets[RowBlock::mostRows] = {};  // by the place in the block
    for (auto& condition : conditions) {
      ChosenRows others = rows;
      others.Keep([&](size_t i) { return !meets[others.places[i]]; });
      condition->Filter(block, others);
      for (size_t i = 0; i < others.count; i++) meets[others.places[i]] = true;
    }
    // Of the places 2, 5 and 9, with only 5 met, this leaves 5 if areKept is true, else 2 and 9.
    // Keep writes no further than the choice it is testing, so the places can be read meanwhile.
    rows.Keep([&](size_t i) { return meets[rows.places[i]] == areKept; });
  }

 private:
  const std::vector<RowConditionPtr> conditions;
  const bool areKept;
};

}  // namespace

RowConditionPtr MeetsNothing() {
  return std::make_unique<Nothing>();
}

RowConditionPtr HasItemOf(const TableColumn& column, ItemSet items) {
  return std::make_unique<ItemCondition>(column, std::move(items));
}

RowConditionPtr IsBetween(const TableColumn& column, double least, double most) {
  return std::make_unique<NumberCondition>(column, least, most);
}

RowConditionPtr IsEntryOf(const TableColumn& loadOrder, std::shared_ptr<const std::vector<bool>> entries) {
  return std::make_unique<EntryCondition>(loadOrder, std::move(entries));
}

RowConditionPtr MeetsAll(std::vector<RowConditionPtr> conditions) {
  if (conditions.size() == 1) return std::move(conditions[0]);
  return std::make_unique<AllConditions>(std::move(conditions));
}

RowConditionPtr MeetsAny(std::vector<RowConditionPtr> conditions) {
  // A single condition goes back as it is and so keeps its own FindRanges, which AnyCondition
  // would widen to all rows.
  if (conditions.size() == 1) return std::move(conditions[0]);
  return std::make_unique<AnyCondition>(std::move(conditions), true);
}

RowConditionPtr MeetsNot(RowConditionPtr condition) {
  std::vector<RowConditionPtr> conditions;
  conditions.push_back(std::move(condition));
  // The ranges of the inner condition can't be turned round, since they may also hold rows that do
  // not meet it.
  return std::make_unique<AnyCondition>(std::move(conditions), false);
}
