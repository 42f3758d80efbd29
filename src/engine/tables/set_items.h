#pragma once

#include <cstdint>
#include <span>
#include <vector>

// The items that rows have in the column of a set, such as their visitors, and from these the set of each total to
// which rows were added. Several tables of totals can share them: then the rows are sorted only once.
class SetItems {
 public:
  // The rows are numbered in the order in which they are added to the totals.
  void Add(uint32_t row, uint32_t item) {
    if (item != 0) items.push_back(uint64_t{item} << 32 | row);
  }
  // Keeps the memory.
  void Clear();

  // For each total the one that it is part of, one level of a key higher, or noTotal.
  using TotalsAbove = std::vector<uint32_t>;
  static constexpr uint32_t noTotal = 0xFFFFFFFF;
  // Finds the distinct items of each total, also on higher levels.
  void FindSets(std::span<const uint32_t> totalsOfRows, std::span<const TotalsAbove> levels, size_t numTotals);
  // In their order, until the next call of FindSets.
  std::span<const int32_t> GetSet(size_t total) const {
    return std::span(sets).subspan(ends[total], ends[total + 1] - ends[total]);
  }

 private:
  void FindTotals(std::span<const uint32_t> totalsOfRows, std::span<const TotalsAbove> levels);

  std::vector<uint64_t> items, room;  // each item with its row behind it
  bool areSorted = false;

  struct TotalsOfItem {
    uint32_t item, end;  // in `found`
  };
  std::vector<TotalsOfItem> foundItems;
  std::vector<uint32_t> found;      // the totals that have one item after the other
  std::vector<uint32_t> lastItems;  // that were found for each total

  std::vector<int32_t> sets;  // of one total after the other; there may be others behind them
  std::vector<uint32_t> ends;
};
