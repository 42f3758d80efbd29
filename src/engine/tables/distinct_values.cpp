#include "engine/tables/distinct_values.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "base/system_facts.h"
#include "base/threads.h"
#include "engine/items/integer_lists.h"
#include "engine/tables/item_set.h"

namespace {

constexpr uint64_t mostWords = 8 << 20;  // 64 MB

// Counts the different values of one group after the other. Its bits stay in the cache of the processor.
class ValueCounter {
 public:
  ValueCounter(uint32_t highestValue, uint32_t noValue)
      : highestValue(highestValue), noValue(noValue), bits(highestValue / 64 + 1) {}

  void Add(uint32_t value) {
    if (value == 0 || value > highestValue || value == noValue) return;
    uint64_t& word = bits[value / 64];
    const uint64_t bit = uint64_t{1} << value % 64;
    if (word == 0) usedWords.push_back(value / 64);
    count += (word & bit) == 0;
    word |= bit;
  }
  void AddRange(uint32_t first, uint32_t last) {
    last = std::min(last, highestValue);
    while (first <= last) {
      const bool isWholeWord = first % 64 == 0 && last - first >= 63 && first / 64 != noValue / 64;
      if (!isWholeWord) {
        Add(first++);
        continue;
      }
      uint64_t& word = bits[first / 64];
      if (word == 0) usedWords.push_back(first / 64);
      count += std::popcount(~word);
      word = ~uint64_t{0};
      first += 64;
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
    if (values[i] != 0) part.Add(uint64_t{groups[i]} << 32 | values[i]);
  }
  for (size_t i = 0; i < groups.size() && !bits.empty(); i++) {
    const uint32_t value = values[i] <= highestValue ? values[i] : 0;
    std::atomic<uint64_t>& word = bits[groups[i] * wordsPerGroup + value / 64];
    const uint64_t bit = uint64_t{1} << value % 64;
    // Most values were there before, and reading does not take the word from other threads.
    if (!(word.load(std::memory_order_relaxed) & bit)) word.fetch_or(bit, std::memory_order_relaxed);
  }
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
  const ValuesOfGroups added = Gather(groups);
  constexpr size_t fewValues = 1000;  // that are counted before another thread has begun
  const size_t threads = std::clamp<size_t>(added.values.size() / fewValues, 1, GetProcessorCount());
  const size_t groupsAtOnce = groups.size() / (16 * threads) + 1;
  std::atomic<size_t> next = 0;
  RunSideBySide(threads, [&](size_t) {
    ValueCounter counter(highestValue, noValue);
    for (size_t first; (first = next.fetch_add(groupsAtOnce)) < groups.size();) {
      for (size_t place = first; place < std::min(first + groupsAtOnce, groups.size()); place++) {
        for (uint32_t value : added.Get(place)) {
          if (sets) {
            sets->ForEachRange(value, [&](int32_t first, int32_t last) { counter.AddRange(first, last); });
          } else {
            counter.Add(value);
          }
        }
        counts[place] = counter.Finish();
      }
    }
  });
  return counts;
}

// Brings together what was added to each of the groups.
DistinctValues::ValuesOfGroups DistinctValues::Gather(std::span<const uint32_t> groups) const {
  ItemSet wanted(groups.empty() ? 0 : groups.back());
  for (uint32_t group : groups) wanted.Add(group);
  const bool areAll = wanted.GetHighest() + 1 == groups.size();
  const auto forEachWanted = [&](auto take) {
    const auto takeWanted = [&](uint64_t pair) {
      const uint32_t group = static_cast<uint32_t>(pair >> 32);
      if (!wanted.Contains(group)) return;
      take(areAll ? group : std::ranges::lower_bound(groups, group) - groups.begin(), static_cast<uint32_t>(pair));
    };
    for (const Part& part : parts) part.ForEach(takeWanted);
  };
  ValuesOfGroups gathered;
  gathered.ends.resize(groups.size() + 1);
  forEachWanted([&](size_t place, uint32_t) { gathered.ends[place + 1]++; });
  std::inclusive_scan(gathered.ends.begin(), gathered.ends.end(), gathered.ends.begin());
  gathered.values.resize(gathered.ends.back());
  std::vector<size_t> next(gathered.ends.begin(), gathered.ends.end() - 1);
  forEachWanted([&](size_t place, uint32_t value) { gathered.values[next[place]++] = value; });
  return gathered;
}
