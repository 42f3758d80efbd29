/*
 * Sorts rows into groups by their keys and keeps a stretch of slots for each group: the first
 * counts rows, the others hold sums, highest or lowest values, while distinct values are gathered
 * apart. The constructor chooses whether a group's number is computed from its keys or given out
 * as combinations turn up, and whether workers share the slots or have their own. Then the workers
 * add blocks, Finish brings their parts together, and only after that can results be read.
 */
#include "engine/tables/totals.h"

#include <algorithm>
#include <atomic>
#include <cfloat>
#include <numeric>
#include <type_traits>

#include "base/threads.h"

namespace {

constexpr uint64_t mostGroupsOfCombinations = 4 << 20;
constexpr size_t mostSlotsOfWorker = 1 << 17;  // 1 MB

// The number of combinations of the keys; more than there can be groups when it is too large to matter.
uint64_t CountCombinations(const std::vector<TotalKey>& keys) {
  uint64_t combinations = 1;
  for (const TotalKey& key : keys) {
    // Checking before each multiplication keeps the product from overflowing. Maps of 3000, 2000
    // and 50 rows give 6000000 after two keys, which is above the limit of 4194304, so the 50 is
    // left out.
    if (combinations > mostGroupsOfCombinations) return combinations;
    combinations *= key.rows->GetRowCount();
  }
  return combinations;
}

template <class Number>
Number Combine(TotalledNumber::Method method, Number a, Number b) {
  if (method == TotalledNumber::Highest) return std::max(a, b);
  if (method == TotalledNumber::Lowest) return std::min(a, b);
  return a + b;
}

template <class Number>
void AddAtomically(TotalledNumber::Method method, Number& total, Number value) {
  std::atomic_ref<Number> shared(total);
  Number old = shared.load(std::memory_order_relaxed);
  // When the exchange fails, old receives what another thread has stored, so the next try combines
  // with that and no value is lost.
  while (!shared.compare_exchange_weak(old, Combine(method, old, value), std::memory_order_relaxed)) {
  }
}

}  // namespace

Totals::Totals(std::vector<TotalKey> itsKeys, std::vector<TotalledNumber> itsNumbers, const TableColumn* rowCount)
    : keys(std::move(itsKeys)),
      numbers(std::move(itsNumbers)),
      rowCount(rowCount ? std::optional(*rowCount) : std::nullopt) {
  uint64_t combinations = CountCombinations(keys);
  // A single key is numbered directly however many rows its map has, because those rows are
  // already consecutive group numbers.
  if (combinations > mostGroupsOfCombinations && keys.size() > 1) {
    groupNumbers = std::make_unique<GroupNumbers>();
  } else {
    groupCount = combinations;
  }
  for (const TotalledNumber& number : numbers) {
    bool isDistinct = number.method == TotalledNumber::Distinct;
    // When groups are numbered as they turn up, their count is not known yet, hence the largest
    // limit.
    uint32_t distinctGroups = groupNumbers ? UINT32_MAX : static_cast<uint32_t>(groupCount);
    distinctValues.push_back(isDistinct ? std::make_unique<DistinctValues>(distinctGroups, number.highestValue,
                                                                           number.noValues, number.sets.get())
                                        : nullptr);
    // Slot 0 belongs to the row count, so 0 can also mark a number without a slot. A sum, a
    // distinct count and a highest get 1, 0 and 2, which makes the stride 3.
    slotOfNumber.push_back(isDistinct ? 0 : stride++);
  }
  // Needs the final stride, so it follows the loop. Below 131072 slots the quotient is 0 and each
  // worker gets its own, which spares atomic operations. A million groups of 2 slots give 15
  // portions, filled by at most 15 threads.
  const size_t portions = groupNumbers ? 0 : groupCount * stride / mostSlotsOfWorker;
  if (portions > 0) slots = NewSlots(groupCount, std::min(portions, GetThreadCount()));
}

bool Totals::IsFloat(size_t number) const {
  return numbers[number].column.type == tct_float && numbers[number].method != TotalledNumber::Distinct;
}

// The total of no cells.
Totals::Slot Totals::StartOf(size_t number) const {
  Slot start{.integer = 0};
  TotalledNumber::Method method = numbers[number].method;
  if (method == TotalledNumber::Sum || method == TotalledNumber::Distinct) return start;
  // The start must lose against any value combined with it, so a highest begins at the bottom of
  // the range and a lowest at the top.
  bool isHighest = method == TotalledNumber::Highest;
  if (IsFloat(number)) {
    start.real = isHighest ? -DBL_MAX : DBL_MAX;
  } else {
    start.integer = isHighest ? INT64_MIN : INT64_MAX;
  }
  return start;
}

// For large tables most of the time goes by waiting for memory, which several threads do at once.
Totals::Slots Totals::NewSlots(size_t groups, size_t threads) const {
  std::vector<Slot> start(stride, Slot{.integer = 0});
  for (size_t i = 0; i < numbers.size(); i++) {
    if (slotOfNumber[i] != 0) start[slotOfNumber[i]] = StartOf(i);
  }
  Slots all(groups * stride);
  RunSideBySide(threads, [&](size_t thread) {
    // The end of one share is the start of the next, so no group is left unset or filled twice: 10
    // groups on 3 threads are split into 0 to 2, 3 to 5 and 6 to 9.
    for (size_t group = groups * thread / threads; group < groups * (thread + 1) / threads; group++) {
      std::ranges::copy(start, all.begin() + group * stride);
    }
  });
  return all;
}

// Runs when all workers are done. The number of groups has to be settled first, since the common
// slots are sized by it. Slots that were shared from the start already hold the totals, and only
// the distinct values remain to be taken over.
void Totals::Finish(std::vector<std::unique_ptr<Worker>> workers) {
  if (groupNumbers) {
    keysOfGroups = groupNumbers->GetKeys();
    groupCount = keysOfGroups.size();
  }
  if (slots.empty()) {
    slots = NewSlots(groupCount);
    for (auto& worker : workers) AddSlots(worker->ownSlots);
  }
  for (auto& worker : workers) {
    for (size_t number = 0; number < numbers.size(); number++) {
      if (distinctValues[number]) distinctValues[number]->Take(std::move(worker->distinctValues[number]));
    }
  }
}

void Totals::AddSlots(const Slots& own) {
  // With numbered groups a worker may have fewer groups than the total, if it never met the later
  // ones, or more, because its room grows in advance. What lies beyond groupCount still holds
  // start values and can be ignored.
  for (size_t group = 0; group < std::min(groupCount, own.size() / stride); group++) {
    size_t first = group * stride;
    slots[first].integer += own[first].integer;
    for (size_t number = 0; number < numbers.size(); number++) {
      if (slotOfNumber[number] == 0) continue;
      Slot& total = slots[first + slotOfNumber[number]];
      Slot part = own[first + slotOfNumber[number]];
      if (IsFloat(number)) {
        total.real = Combine(numbers[number].method, total.real, part.real);
      } else {
        total.integer = Combine(numbers[number].method, total.integer, part.integer);
      }
    }
  }
}

// Each number gets an entry, an empty one if it is not distinct, so that the index stays the
// number's. The values are freed once counted, which makes the first choice of groups final. Call
// it before threads begin to ask for numbers, as it takes no lock itself.
void Totals::CountDistinctValues(std::vector<uint32_t> groups) {
  if (!distinctCounts.empty()) return;
  for (size_t number = 0; number < numbers.size(); number++) {
    distinctCounts.push_back(distinctValues[number] ? distinctValues[number]->Count(groups) : std::vector<uint32_t>());
    distinctValues[number].reset();
  }
  countedGroups = std::move(groups);
}

int64_t Totals::GetDistinctCount(size_t group, size_t number) {
  // The first thread to ask counts for all groups while the others wait, unless chosen groups were
  // counted before.
  std::call_once(areCounted, [this] {
    if (!distinctCounts.empty()) return;
    std::vector<uint32_t> all(groupCount);
    std::iota(all.begin(), all.end(), 0);
    CountDistinctValues(std::move(all));
  });
  // With all groups counted, the group is the index. Otherwise its place among the ascending
  // groups is: if 2, 5 and 9 were counted, the count of group 5 is at 1. A group that was left out
  // must not be asked for.
  const bool areAll = countedGroups.size() == groupCount;
  return distinctCounts[number]
                       [areAll ? group : std::ranges::lower_bound(countedGroups, group) - countedGroups.begin()];
}

size_t Totals::GetGroup(std::span<const uint32_t> rowsOfKeys) const {
  // The rows act as digits, the last key being the lowest. With maps of 3 and 4 rows, rows 2 and 3
  // give (2 - 1) * 4 + 3 - 1 = 6. FindGroups builds its codes in the same way, and the two must
  // agree.
  size_t group = 0;
  for (size_t key = 0; key < keys.size(); key++) group = group * keys[key].rows->GetRowCount() + rowsOfKeys[key] - 1;
  return group;
}

uint32_t Totals::GetKeyRow(size_t group, size_t key) const {
  // Takes the digits apart again: for 6 with maps of 3 and 4 rows, the first key has 6 / 4 % 3 + 1
  // = 2 and the second 6 % 4 + 1 = 3.
  uint64_t code = groupNumbers ? keysOfGroups[group] : group;
  for (size_t later = keys.size() - 1; later > key; later--) code /= keys[later].rows->GetRowCount();
  return static_cast<uint32_t>(code % keys[key].rows->GetRowCount()) + 1;
}

bool Totals::HasNumber(size_t group, size_t number) const {
  const TotalledNumber::Method method = numbers[number].method;
  // The sum or distinct count of nothing is a proper 0, but a highest or lowest that still equals
  // its start has met no value.
  if (method != TotalledNumber::Highest && method != TotalledNumber::Lowest) return true;
  const Slot total = slots[group * stride + slotOfNumber[number]], start = StartOf(number);
  return IsFloat(number) ? total.real != start.real : total.integer != start.integer;
}

int64_t Totals::GetInt(size_t group, size_t number) {
  // Distinct numbers must branch off before any slot is read, since their slot 0 is the row count.
  if (slotOfNumber[number] == 0) return GetDistinctCount(group, number);
  if (IsFloat(number)) return static_cast<int64_t>(GetFloat(group, number));
  return HasNumber(group, number) ? slots[group * stride + slotOfNumber[number]].integer : 0;
}

double Totals::GetFloat(size_t group, size_t number) {
  if (!IsFloat(number)) return static_cast<double>(GetInt(group, number));
  return HasNumber(group, number) ? slots[group * stride + slotOfNumber[number]].real : 0;
}

// --- Adding up

Totals::Worker::Worker(Totals& totals) : totals(totals), distinctValues(totals.numbers.size()) {
  // The count decides in Add whether shared slots need atomic operations, so it has to be final
  // before any worker adds. With numbered groups the worker starts without slots and grows them in
  // Add.
  totals.workerCount++;
  if (totals.slots.empty() && !totals.groupNumbers) ownSlots = totals.NewSlots(totals.groupCount);
}

void Totals::Worker::Add(const RowBlock& block, const ChosenRows& chosen) {
  // A copy, because FindGroups drops the rows that belong to no group.
  rows.count = chosen.count;
  std::copy_n(chosen.places, chosen.count, rows.places);
  FindGroups(block);
  if (rows.count == 0) return;
  if (!totals.slots.empty()) {
    return totals.workerCount > 1 ? AddNumbers<true>(block, totals.slots.data())
                                  : AddNumbers<false>(block, totals.slots.data());
  }
  if (totals.groupNumbers) {
    size_t groupsNeeded = *std::max_element(groups, groups + rows.count) + size_t{1};
    size_t groupsHere = ownSlots.size() / totals.stride;
    if (groupsNeeded > groupsHere) {
      // The numbers are given out to all workers together, so one may be far above what this
      // worker has seen. Doubling keeps the copying rare: room for 600 groups becomes 1200 when
      // group 1000 turns up, but 1301 for group 1300.
      Slots more = totals.NewSlots(std::max(groupsNeeded, 2 * groupsHere) - groupsHere);
      ownSlots.insert(ownSlots.end(), more.begin(), more.end());
    }
  }
  AddNumbers<false>(block, ownSlots.data());
}

void Totals::Worker::FindGroups(const RowBlock& block) {
  uint64_t codes[RowBlock::mostRows] = {};
  for (const TotalKey& key : totals.keys) {
    uint32_t items[RowBlock::mostRows];
    ReadColumn(block, key.column, rows, items);
    const std::vector<uint32_t>& rowOfItem = key.rows->rowOfItem;
    size_t kept = 0;
    for (size_t i = 0; i < rows.count; i++) {
      uint32_t row = items[i] < rowOfItem.size() ? rowOfItem[items[i]] : 0;
      // Written before it is known whether the row stays. If it has no row in the map, kept stands
      // still, and the next row overwrites the entry or the count excludes it. Since kept never
      // passes i, nothing unread is lost.
      codes[kept] = codes[i] * key.rows->GetRowCount() + row - 1;
      rows.places[kept] = rows.places[i];
      kept += row != 0;
    }
    rows.count = kept;
  }
  for (size_t i = 0; i < rows.count; i++) {
    groups[i] =
        totals.groupNumbers ? totals.groupNumbers->GetNumber(codes[i], recentGroups) : static_cast<uint32_t>(codes[i]);
  }
}

template <bool areShared>
void Totals::Worker::AddNumbers(const RowBlock& block, Slot* slots) {
  auto countRows = [&, stride = totals.stride](auto getCount) {
    for (size_t i = 0; i < rows.count; i++) {
      int64_t& count = slots[groups[i] * stride].integer;
      if constexpr (areShared) {
        // Relaxed order is enough: each addition only has to be whole, and nobody reads the totals
        // before the workers are done.
        std::atomic_ref(count).fetch_add(getCount(i), std::memory_order_relaxed);
      } else {
        count += getCount(i);
      }
    }
  };
  if (!totals.rowCount) {
    countRows([](size_t) { return 1; });
  } else {
    int64_t counts[RowBlock::mostRows];
    ReadColumn(block, *totals.rowCount, rows, counts);
    countRows([&](size_t i) { return counts[i]; });
  }
  for (size_t number = 0; number < totals.numbers.size(); number++) {
    if (totals.numbers[number].method == TotalledNumber::Distinct) {
      uint32_t values[RowBlock::mostRows];
      ReadColumn(block, totals.numbers[number].column, rows, values);
      totals.distinctValues[number]->Add({groups, rows.count}, {values, rows.count}, distinctValues[number]);
    } else if (totals.IsFloat(number)) {
      AddNumber<areShared, double>(block, number, slots);
    } else {
      AddNumber<areShared, int64_t>(block, number, slots);
    }
  }
}

template <bool areShared, class Number>
void Totals::Worker::AddNumber(const RowBlock& block, size_t number, Slot* slots) {
  constexpr bool isFloat = std::is_same_v<Number, double>;
  constexpr Number null = isFloat ? static_cast<Number>(nullFloat) : static_cast<Number>(nullInt);
  const TotalledNumber::Method method = totals.numbers[number].method;
  const size_t stride = totals.stride;
  Slot* first = slots + totals.slotOfNumber[number];
  Number values[RowBlock::mostRows];
  ReadColumn(block, totals.numbers[number].column, rows, values);
  auto totalOf = [&](size_t i) -> Number& {
    Slot& slot = first[groups[i] * stride];
    if constexpr (isFloat) {
      return slot.real;
    } else {
      return slot.integer;
    }
  };
  if (method != TotalledNumber::Sum) {
    for (size_t i = 0; i < rows.count; i++) {
      // To Combine a null is a number like others and might win, so it has to be skipped.
      if (values[i] == null) continue;
      if constexpr (areShared) {
        AddAtomically(method, totalOf(i), values[i]);
      } else {
        totalOf(i) = Combine(method, totalOf(i), values[i]);
      }
    }
    return;
  }
  for (size_t i = 0; i < rows.count; i++) {
    // A null turns into 0, which leaves the sum as it is.
    Number value = values[i] == null ? 0 : values[i];
    if constexpr (areShared) {
      std::atomic_ref(totalOf(i)).fetch_add(value, std::memory_order_relaxed);
    } else {
      totalOf(i) += value;
    }
  }
}
