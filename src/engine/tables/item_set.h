#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

// Some of the items of a database field: a bit for each.
class ItemSet {
 public:
  explicit ItemSet(uint32_t highestItem) : bits(highestItem / 64 + 1), highestItem(highestItem) {}

  void Add(uint32_t item) { bits[item / 64] |= Bit(item); }
  bool Contains(uint32_t item) const { return item <= highestItem && (bits[item / 64] & Bit(item)) != 0; }
  bool IsEmpty() const;
  uint32_t GetHighest() const { return highestItem; }  // that could be in it
  // The items with the least and the greatest number in it. It is not empty.
  std::pair<uint32_t, uint32_t> GetEnds() const;

  void Unite(const ItemSet& other);
  void Intersect(const ItemSet& other);
  void Invert();  // 0, which is no item, is in no set

 private:
  static uint64_t Bit(uint32_t item) { return uint64_t{1} << item % 64; }

  std::vector<uint64_t> bits;
  uint32_t highestItem;
};
