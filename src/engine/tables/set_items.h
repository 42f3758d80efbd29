#pragma once

#include <cstdint>
#include <span>
#include <vector>

// The items that totals have, such as the visitors of each page.
class SetItems {
 public:
  // Of rows: the total to which each was added, and its item, 0 for none. It takes less time and memory when rows with
  // the same item follow one another.
  void Add(std::span<const uint32_t> totalsOfRows, const uint32_t* itemsOfRows, size_t numTotals);
  // What other totals have. `newTotals` says which these are here, or noTotal.
  void Add(const SetItems& other, std::span<const uint32_t> newTotals);
  // Keeps the memory.
  void Clear();
  size_t GetMemoryUsed() const { return found.size() * sizeof found[0] + groups.size() * sizeof groups[0]; }

  static constexpr uint32_t noTotal = 0xFFFFFFFF;

 private:
  friend class ItemSets;
  struct Group {
    uint32_t item, end;  // in `found`
  };

  std::vector<uint32_t> found;  // the totals that have an item, one group of them after the other
  std::vector<Group> groups;
  std::vector<uint32_t> lastItems;  // that were found for each total
};

// The set of distinct items of each total.
class ItemSets {
 public:
  // For each total the one that it is part of, one level of a key higher, or noTotal.
  using TotalsAbove = std::vector<uint32_t>;

  // Makes the sets of all totals, also on higher levels, in the place of those before.
  void Make(const SetItems& items, std::span<const TotalsAbove> levels, size_t numTotals);
  // In the order of the items.
  std::span<const int32_t> GetSet(size_t total) const {
    return std::span(sets).subspan(ends[total], ends[total + 1] - ends[total]);
  }

 private:
  void UniteGroups(const SetItems& items, std::span<const TotalsAbove> levels, size_t numTotals);

  SetItems united;  // with one group for each item
  std::vector<uint64_t> order, roomForOrder;
  std::vector<int32_t> sets;  // of one total after the other; there may be others behind them
  std::vector<uint32_t> ends;
};
