#include "engine/tables/set_items.h"

#include <numeric>
#include <utility>

#include "engine/tables/sort_entries.h"

void SetItems::Clear() {
  items.clear();
  areSorted = false;
}

void SetItems::FindTotals(std::span<const uint32_t> totalsOfRows, std::span<const TotalsAbove> levels) {
  for (auto next = items.begin(); next != items.end();) {
    const uint32_t item = static_cast<uint32_t>(*next >> 32);
    const size_t first = found.size();
    auto add = [&](uint32_t total) {
      if (lastItems[total] == item) return false;
      lastItems[total] = item;
      found.push_back(total);
      return true;
    };
    for (; next != items.end() && *next >> 32 == item; ++next) add(totalsOfRows[static_cast<uint32_t>(*next)]);
    for (const TotalsAbove& above : levels) {
      for (size_t i = first, end = found.size(); i < end; i++) {
        for (uint32_t total = above[found[i]]; total != noTotal && add(total);) total = above[total];
      }
    }
    foundItems.push_back({item, static_cast<uint32_t>(found.size())});
  }
}

// One item comes after the other, so those of each total are in order.
void SetItems::FindSets(std::span<const uint32_t> totalsOfRows, std::span<const TotalsAbove> levels, size_t numTotals) {
  if (!std::exchange(areSorted, true))
    SortByKey(items, room, [](uint64_t item) { return static_cast<uint32_t>(item >> 32); });
  found.clear();
  foundItems.clear();
  lastItems.assign(numTotals, 0);
  FindTotals(totalsOfRows, levels);

  ends.assign(numTotals + 1, 0);
  for (uint32_t total : found) ends[total + 1]++;
  std::exclusive_scan(ends.begin() + 1, ends.end(), ends.begin() + 1, uint32_t{0});
  if (sets.size() < found.size()) sets.resize(found.size());
  auto total = found.begin();
  for (const auto& [item, end] : foundItems) {
    for (; total != found.begin() + end; ++total) sets[ends[*total + 1]++] = static_cast<int32_t>(item);
  }
}
