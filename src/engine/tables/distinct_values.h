#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

class IntegerLists;

// Counts the different values in each of many groups, such as the visitors of each page.
class DistinctValues {
 public:
  // Values are at least 1: other numbers are no values, nor are `noValues`. With `sets`, the numbers of sets of values
  // are added in the place of values; 0 is an empty one. How many groups there are may be unknown yet (UINT32_MAX).
  DistinctValues(uint32_t groupCount, uint32_t highestValue, std::vector<uint32_t> noValues = {},
                 IntegerLists* sets = nullptr);

  // What one thread adds.
  class Part {
    friend class DistinctValues;
    void Add(uint64_t pair) {
      if (blocks.empty() || blocks.back().size() == blocks.back().capacity()) {
        const size_t size = blocks.empty() ? 8 << 10 : 256 << 10;
        blocks.emplace_back().reserve(size);
      }
      blocks.back().push_back(pair);
    }

    std::vector<std::vector<uint64_t>> blocks;  // of pairs of a group and what was added to it; none is copied
  };
  // Some values, each for its group.
  void Add(std::span<const uint32_t> groups, std::span<const uint32_t> values, Part& part);
  // When no thread adds any more.
  void Take(Part part) { parts.push_back(std::move(part)); }

  // For each of these groups, which ascend. Others cost nothing.
  std::vector<uint32_t> Count(std::span<const uint32_t> groups) const;

 private:
  struct ValuesOfGroups {
    std::span<const uint32_t> Get(size_t place) const {
      return std::span(values).subspan(ends[place], ends[place + 1] - ends[place]);
    }

    std::vector<uint32_t> values;  // of one group after the other
    std::vector<size_t> ends;      // of those of the group before
  };
  uint32_t CountBits(uint32_t group) const;
  ValuesOfGroups Gather(std::span<const uint32_t> groups) const;

  const uint32_t highestValue;
  const std::vector<uint32_t> noValues;  // with 0, and none above the highest value
  IntegerLists* const sets;
  const size_t wordsPerGroup;
  std::vector<std::atomic<uint64_t>> bits;  // for each pair of group and value, while there are few
  std::vector<Part> parts;                  // otherwise
};
