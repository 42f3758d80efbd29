#include "engine/tables/distinct_values.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "base/system_facts.h"
#include "base/threads.h"
#include "engine/items/integer_lists.h"
#include "engine/tables/item_set.h"
#include "engine/tables/sort_entries.h"

namespace {

constexpr uint64_t mostWords = 8 << 20;  // 64 MB

// Counts the different values of one group after the other. Its bits stay in the cache of the processor.
class ValueCounter {
 public:
  ValueCounter(uint32_t highestValue, uint32_t noValue)
      : highestValue(highestValue), noValue(noValue), bits(highestValue / 64 + 1) {}

  // All from the first to the last one.
  void Add(uint32_t first, uint32_t last) {
    last = std::min(last, highestValue);
    for (uint32_t number = first / 64; first <= last && number <= last / 64; number++) {
      uint64_t values = ~uint64_t{0};
      if (number == first / 64) values &= ~uint64_t{0} << first % 64;
      if (number == last / 64) values &= ~uint64_t{0} >> (63 - last % 64);
      if (number == 0) values &= ~uint64_t{1};
      if (number == noValue / 64) values &= ~(uint64_t{1} << noValue % 64);
      uint64_t& word = bits[number];
      if (word == 0) usedWords.push_back(number);
      count += std::popcount(values & ~word);
      word |= values;
    }
  }
  uint32_t Finish() {
    for (uint32_t number : usedWords) bits[number] = 0;
    usedWords.clear();
    return std::exchange(count, 0);
  }

 private:
  const uint32_t highestValue, noValue;
  std::vector<uint64_t> bits;
  std::vector<uint32_t> usedWords;
  uint32_t count = 0;
};

}  // namespace

DistinctValues::DistinctValues(uint32_t groupCount, uint32_t highestValue, uint32_t noValue, IntegerLists* sets)
    : highestValue(highestValue), noValue(noValue), sets(sets), wordsPerGroup(highestValue / 64 + 1) {
  const uint64_t words = uint64_t{groupCount} * wordsPerGroup;
  if (!sets && words <= mostWords) bits = std::vector<std::atomic<uint64_t>>(words);
}

void DistinctValues::Add(std::span<const uint32_t> groups, std::span<const uint32_t> values, Part& part) {
  for (size_t i = 0; i < groups.size() && bits.empty(); i++) {
    if (values[i] != 0) part.pairs.push_back(uint64_t{groups[i]} << 32 | values[i]);
  }
  for (size_t i = 0; i < groups.size() && !bits.empty(); i++) {
    const uint32_t value = values[i] <= highestValue ? values[i] : 0;
    std::atomic<uint64_t>& word = bits[groups[i] * wordsPerGroup + value / 64];
    const uint64_t bit = uint64_t{1} << value % 64;
    // Most values were there before, and reading does not take the word from other threads.
    if (!(word.load(std::memory_order_relaxed) & bit)) word.fetch_or(bit, std::memory_order_relaxed);
  }
  constexpr size_t many = 8 << 20;
  if (part.pairs.size() < 2 * part.fewest + many) return;
  std::vector<uint64_t> room;
  SortNumbers(part.pairs, room);
  part.pairs.erase(std::unique(part.pairs.begin(), part.pairs.end()), part.pairs.end());
  part.fewest = part.pairs.size();
}

uint32_t DistinctValues::CountBits(uint32_t group) const {
  const auto first = bits.begin() + group * wordsPerGroup;
  const auto isSet = [&](uint32_t value) { return first[value / 64] >> value % 64 & 1; };
  uint32_t count = 0;
  for (size_t i = 0; i < wordsPerGroup; i++) count += std::popcount(first[i].load(std::memory_order_relaxed));
  const bool hasNoValue = noValue != 0 && noValue <= highestValue && isSet(noValue);
  return count - (isSet(0) ? 1 : 0) - (hasNoValue ? 1 : 0);
}

std::vector<uint32_t> DistinctValues::Count(std::span<const uint32_t> groups) const {
  std::vector<uint32_t> counts(groups.size());
  if (!bits.empty()) {
    std::ranges::transform(groups, counts.begin(), [this](uint32_t group) { return CountBits(group); });
    return counts;
  }
  if (groups.empty()) return counts;

  // Brings together what was added to each of the groups.
  ItemSet wanted(groups.back());
  for (uint32_t group : groups) wanted.Add(group);
  const bool areAll = groups.back() + 1 == groups.size();
  const auto forEachWanted = [&](auto take) {
    for (const Part& part : parts) {
      for (uint64_t pair : part.pairs) {
        const uint32_t group = static_cast<uint32_t>(pair >> 32);
        if (!wanted.Contains(group)) continue;
        take(areAll ? group : std::ranges::lower_bound(groups, group) - groups.begin(), static_cast<uint32_t>(pair));
      }
    }
  };
  std::vector<size_t> ends(groups.size() + 1);  // of the values of the group before
  forEachWanted([&](size_t place, uint32_t) { ends[place + 1]++; });
  std::inclusive_scan(ends.begin(), ends.end(), ends.begin());
  std::vector<uint32_t> values(ends.back());
  std::vector<size_t> next(ends.begin(), ends.end() - 1);
  forEachWanted([&](size_t place, uint32_t value) { values[next[place]++] = value; });

  constexpr uint32_t manyValues = 50'000;
  const size_t threads = highestValue < manyValues ? 1 : GetProcessorCount();
  const size_t groupsAtOnce = groups.size() / (16 * threads) + 1;
  std::atomic<size_t> nextGroup = 0;
  RunSideBySide(threads, [&](size_t) {
    ValueCounter counter(highestValue, noValue);
    for (size_t first; (first = nextGroup.fetch_add(groupsAtOnce)) < groups.size();) {
      for (size_t place = first; place < std::min(first + groupsAtOnce, groups.size()); place++) {
        for (size_t i = ends[place]; i < ends[place + 1]; i++) {
          if (sets) {
            sets->ForEachRange(values[i], [&](int32_t first, int32_t last) { counter.Add(first, last); });
          } else {
            counter.Add(values[i], values[i]);
          }
        }
        counts[place] = counter.Finish();
      }
    }
  });
  return counts;
}
