/*
 * Counts different values per group in one of two ways, which the constructor picks by size: one
 * shared table of bits that all threads set at once, or lists of pairs that each thread gathers in
 * its own Part. The pairs are brought together by group only in Count, so the parts must have been
 * handed over with Take before. Both ways walk sets through ForEachWord, 64 values at a time, and
 * leave out `noValues` only when they count.
 */
#include "engine/tables/distinct_values.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <utility>

#include "base/threads.h"
#include "engine/items/integer_lists.h"
#include "engine/tables/item_set.h"

namespace {

constexpr uint64_t mostWords = 8 << 20;  // 64 MB

// Gives the number of each word in which the values from the first to the last one have bits, and these bits.
template <class Take>
void ForEachWord(uint32_t first, uint32_t last, Take take) {
  if (first > last) return;
  uint64_t values = ~uint64_t{0} << first % 64;
  for (uint32_t number = first / 64; number < last / 64; number++) {
    take(number, values);
    values = ~uint64_t{0};
  }
  // Both masks meet here when one word holds the whole range: 3 to 5 gives bits 3 to 5 of word 0.
  // From 60 to 70, the loop gives bits 60 to 63 of word 0 and this line bits 0 to 6 of word 1.
  take(last / 64, values & ~uint64_t{0} >> (63 - last % 64));
}

// The same for the values of a set, or for a single one where there are no sets.
template <class Take>
void ForEachWord(IntegerLists* sets, uint32_t value, uint32_t highestValue, Take take) {
  // A value above the highest one makes a range that ends before it begins, so nothing is taken.
  if (!sets) return ForEachWord(value, std::min(value, highestValue), take);
  uint32_t last = 0;
  uint64_t values = 0;  // in the last word, which are taken together
  sets->ForEachRange(value, [&](uint32_t firstOfRange, uint32_t lastOfRange) {
    ForEachWord(firstOfRange, std::min(lastOfRange, highestValue), [&](uint32_t number, uint64_t more) {
      // A word is handed on only when a range reaches another one; the last word has no successor,
      // hence the call after the loop. An empty set gives word 0 without bits.
      if (number != last) take(std::exchange(last, number), std::exchange(values, 0));
      values |= more;
    });
  });
  take(last, values);
}

// Counts the different values of one group after the other. Its bits stay in the cache of the processor.
class ValueCounter {
 public:
  ValueCounter(uint32_t highestValue, const std::vector<uint32_t>& noValues)
      : highestValue(highestValue), noValues(noValues), bits(highestValue / 64 + 1) {}

  void Add(IntegerLists* sets, uint32_t value) {
    ForEachWord(sets, value, highestValue, [this](uint32_t number, uint64_t values) {
      if (bits[number] == 0) usedWords.push_back(number);
      bits[number] |= values;
    });
  }
  // Visits just the words in use, so a group with few values stays cheap when the highest value is
  // large. Each word is set back to 0 on the way: the counter is ready for the next group, and a
  // word listed twice counts once.
  uint32_t Finish() {
    for (uint32_t none : noValues) bits[none / 64] &= ~(uint64_t{1} << none % 64);
    uint32_t count = 0;
    for (uint32_t number : usedWords) count += std::popcount(std::exchange(bits[number], 0));
    usedWords.clear();
    return count;
  }

 private:
  const uint32_t highestValue;
  const std::vector<uint32_t>& noValues;
  std::vector<uint64_t> bits;
  std::vector<uint32_t> usedWords;
};

std::vector<uint32_t> KeepPossible(std::vector<uint32_t> noValues, uint32_t highestValue) {
  noValues.push_back(0);
  std::erase_if(noValues, [&](uint32_t none) { return none > highestValue; });
  std::ranges::sort(noValues);
  // CountBits subtracts one for each entry whose bit is set, so a number that came twice would be
  // subtracted twice.
  noValues.erase(std::ranges::unique(noValues).begin(), noValues.end());
  return noValues;
}

}  // namespace

DistinctValues::DistinctValues(uint32_t groupCount, uint32_t highestValue, std::vector<uint32_t> noValues,
                               IntegerLists* sets)
    : highestValue(highestValue),
      noValues(KeepPossible(std::move(noValues), highestValue)),
      sets(sets),
      wordsPerGroup(highestValue / 64 + 1) {
  // With 9,999 as the highest value a group takes 157 words: 50,000 groups need 7,850,000 and get
  // bits, while 100,000 exceed the limit of 8,388,608 and are kept as pairs. So does an unknown
  // number of groups, UINT32_MAX.
  const uint64_t words = uint64_t{groupCount} * wordsPerGroup;
  if (words <= mostWords) bits = std::vector<std::atomic<uint64_t>>(words);
}

void DistinctValues::Add(std::span<const uint32_t> groups, std::span<const uint32_t> values, Part& part) {
  for (size_t i = 0; i < groups.size(); i++) {
    if (values[i] == 0) continue;
    if (bits.empty()) {
      part.Add(uint64_t{groups[i]} << 32 | values[i]);
      continue;
    }
    std::atomic<uint64_t>* const words = &bits[groups[i] * wordsPerGroup];
    ForEachWord(sets, values[i], highestValue, [words](uint32_t number, uint64_t more) {
      // Most values were there before, and reading does not take the word from other threads.
      if (more & ~words[number].load(std::memory_order_relaxed))
        words[number].fetch_or(more, std::memory_order_relaxed);
    });
  }
}

uint32_t DistinctValues::CountBits(uint32_t group) const {
  const auto first = bits.begin() + group * wordsPerGroup;
  uint32_t count = 0;
  for (size_t i = 0; i < wordsPerGroup; i++) count += std::popcount(first[i].load(std::memory_order_relaxed));
  for (uint32_t none : noValues) count -= first[none / 64] >> none % 64 & 1;
  return count;
}

std::vector<uint32_t> DistinctValues::Count(std::span<const uint32_t> groups) const {
  std::vector<uint32_t> counts(groups.size());
  if (!bits.empty()) {
    std::ranges::transform(groups, counts.begin(), [this](uint32_t group) { return CountBits(group); });
    return counts;
  }
  const ValuesOfGroups added = Gather(groups);
  constexpr size_t fewValues = 1000;  // that are counted before another thread has begun
  const size_t threads = std::clamp<size_t>(added.values.size() / fewValues, 1, GetThreadCount());
  // Small portions keep threads busy when some groups are much larger than others: 1,280 groups
  // for 8 threads go out 1280 / 128 + 1 = 11 at a time.
  const size_t groupsAtOnce = groups.size() / (16 * threads) + 1;
  std::atomic<size_t> next = 0;
  RunSideBySide(threads, [&](size_t) {
    ValueCounter counter(highestValue, noValues);
    for (size_t first; (first = next.fetch_add(groupsAtOnce)) < groups.size();) {
      for (size_t place = first; place < std::min(first + groupsAtOnce, groups.size()); place++) {
        for (uint32_t value : added.Get(place)) counter.Add(sets, value);
        counts[place] = counter.Finish();
      }
    }
  });
  return counts;
}

// Brings together what was added to each of the groups, in no order: each part has a thread.
DistinctValues::ValuesOfGroups DistinctValues::Gather(std::span<const uint32_t> groups) const {
  ItemSet wanted(groups.empty() ? 0 : groups.back());
  for (uint32_t group : groups) wanted.Add(group);
  // Groups that ascend from 0 without gaps are their own places, which saves the search.
  const bool areAll = wanted.GetHighest() + 1 == groups.size();
  const auto forEachWanted = [&](auto take) {
    const auto takeWanted = [&](uint64_t pair) {
      const uint32_t group = static_cast<uint32_t>(pair >> 32);
      if (!wanted.Contains(group)) return;
      take(areAll ? group : std::ranges::lower_bound(groups, group) - groups.begin(), static_cast<uint32_t>(pair));
    };
    RunSideBySide(parts.size(), [&](size_t part) {
      for (const std::vector<uint64_t>& block : parts[part].blocks) std::ranges::for_each(block, takeWanted);
    });
  };
  const auto countUp = [](size_t& number) { return std::atomic_ref(number).fetch_add(1, std::memory_order_relaxed); };
  ValuesOfGroups gathered;
  gathered.ends.resize(groups.size() + 1);
  forEachWanted([&](size_t place, uint32_t) { countUp(gathered.ends[place + 1]); });
  // Group sizes 2, 0 and 3 stand as 0, 2, 0, 3 and become 0, 2, 2, 5: the start of each group,
  // then the end of the last.
  std::inclusive_scan(gathered.ends.begin(), gathered.ends.end(), gathered.ends.begin());
  gathered.values.resize(gathered.ends.back());
  std::vector<size_t> next(gathered.ends.begin(), gathered.ends.end() - 1);
  // countUp returns the number before its step, so threads that fill the same group get different
  // places.
  forEachWanted([&](size_t place, uint32_t value) { gathered.values[countUp(next[place])] = value; });
  return gathered;
}
