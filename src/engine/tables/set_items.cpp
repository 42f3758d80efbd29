/*
 * Collects which totals have which item, and turns that into one list of items for each total.
 * SetItems stores totals in `found`, cut into groups by item, where each group begins at the end
 * of the one before. ItemSets::Make reads these groups in the order of their items, after
 * UniteGroups has sorted and merged them if needed, and distributes the items to the totals by
 * counting.
 */
#include "engine/tables/set_items.h"

#include <algorithm>
#include <numeric>

#include "engine/tables/make_room.h"
#include "engine/tables/sort_entries.h"

void SetItems::Clear() {
  found.clear();
  groups.clear();
  lastItems.clear();
}

// Without branches: nobody can guess where the next item comes, or whether a total has it already.
void SetItems::Add(std::span<const uint32_t> totalsOfRows, const uint32_t* itemsOfRows, size_t numTotals) {
  constexpr size_t rowsAtOnce = 1024;
  lastItems.resize(numTotals);
  while (!totalsOfRows.empty()) {
    const std::span<const uint32_t> totals = totalsOfRows.first(std::min(rowsAtOnce, totalsOfRows.size()));
    // With no groups yet this wraps around to the greatest number, and the first step below brings
    // it to 0.
    size_t end = found.size(), group = groups.size() - 1;
    MakeRoomFor(totals.size(), found);
    MakeRoomFor(totals.size(), groups);
    found.resize(end + totals.size());
    groups.resize(groups.size() + totals.size());
    // Differs from the first item in every bit, so each batch begins a group of its own, even if
    // the item goes on from the batch before.
    uint32_t previous = ~itemsOfRows[0];
    for (size_t i = 0; i < totals.size(); i++) {
      const uint32_t total = totals[i], item = itemsOfRows[i];
      group += item != previous;
      previous = item;
      found[end] = total;
      // The total is written in any case, but stays only if `end` moves on; otherwise the next row
      // overwrites it. Just the last item of a total is known: items 7, 9, 7 store it twice for 7,
      // which UniteGroups later reduces to one.
      end += lastItems[total] != item && item != 0;
      lastItems[total] = item;
      groups[group] = {item, static_cast<uint32_t>(end)};
    }
    found.resize(end);
    groups.resize(group + 1);
    totalsOfRows = totalsOfRows.subspan(totals.size());
    itemsOfRows += totals.size();
  }
}

void SetItems::Add(const SetItems& other, std::span<const uint32_t> newTotals) {
  MakeRoomFor(other.found.size(), found);
  MakeRoomFor(other.groups.size(), groups);
  auto total = other.found.begin();
  for (const auto& [item, end] : other.groups) {
    for (; total != other.found.begin() + end; ++total) {
      if (newTotals[*total] != noTotal) found.push_back(newTotals[*total]);
    }
    // The ends are counted anew, as dropped totals make groups shorter. A group may become empty.
    groups.push_back({item, static_cast<uint32_t>(found.size())});
  }
}

// One item comes after the other, so those of each total are in order.
void ItemSets::Make(const SetItems& items, std::span<const TotalsAbove> levels, size_t numTotals) {
  const bool isUnited = levels.empty() && std::ranges::is_sorted(items.groups, {}, &SetItems::Group::item);
  if (!isUnited) UniteGroups(items, levels, numTotals);
  const auto& [found, groups, lastItems] = isUnited ? items : united;

  ends.assign(numTotals + 1, 0);
  for (uint32_t total : found) ends[total + 1]++;
  // Turns counts into starts, one place further on. Counts of 2, 0 and 3 make `ends` 0, 0, 2, 2;
  // filling the sets moves each start to its end, which leaves 0, 2, 2, 5, as GetSet needs it.
  std::exclusive_scan(ends.begin() + 1, ends.end(), ends.begin() + 1, uint32_t{0});
  if (sets.size() < found.size()) sets.resize(found.size());
  auto total = found.begin();
  for (const auto& [item, end] : groups) {
    for (; total != found.begin() + end; ++total) sets[ends[*total + 1]++] = static_cast<int32_t>(item);
  }
}

void ItemSets::UniteGroups(const SetItems& items, std::span<const TotalsAbove> levels, size_t numTotals) {
  order.resize(items.groups.size());
  // The item is in the upper half and decides the order, the group number is in the lower: group 2
  // with item 7 becomes 0x0000000700000002.
  for (size_t i = 0; i < order.size(); i++) order[i] = uint64_t{items.groups[i].item} << 32 | i;
  SortByKey(order, roomForOrder, [](uint64_t entry) { return static_cast<uint32_t>(entry >> 32); });

  auto& [found, groups, lastItems] = united;
  united.Clear();
  // Items are handled one at a time in ascending order, so an entry equal to the current item
  // means that the total has it already.
  lastItems.assign(numTotals, 0);
  for (auto next = order.begin(); next != order.end();) {
    const uint32_t item = static_cast<uint32_t>(*next >> 32);
    const size_t first = found.size();
    auto add = [&](uint32_t total) {
      if (lastItems[total] == item) return false;
      lastItems[total] = item;
      MakeRoomFor(1, found);
      found.push_back(total);
      return true;
    };
    for (; next != order.end() && *next >> 32 == item; ++next) {
      const uint32_t group = static_cast<uint32_t>(*next);
      for (uint32_t i = group == 0 ? 0 : items.groups[group - 1].end; i < items.groups[group].end; i++)
        add(items.found[i]);
    }
    for (const TotalsAbove& above : levels) {
      for (size_t i = first, end = found.size(); i < end; i++) {
        // Climbs until the top or a total that has the item. If 4 is part of 2 and 2 of 0, then 4
        // adds 2 and 0; if 2 was there before, the climb stops, since 2 has its own turn or has
        // had it. Indices are used because adding may move `found`.
        for (uint32_t total = above[found[i]]; total != SetItems::noTotal && add(total);) total = above[total];
      }
    }
    groups.push_back({item, static_cast<uint32_t>(found.size())});
  }
}
