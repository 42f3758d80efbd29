#include "engine/tables/item_set.h"

#include <algorithm>

bool ItemSet::IsEmpty() const {
  return std::ranges::all_of(bits, [](uint64_t word) { return word == 0; });
}

void ItemSet::Unite(const ItemSet& other) {
  for (size_t i = 0; i < bits.size(); i++) bits[i] |= other.bits[i];
}

void ItemSet::Intersect(const ItemSet& other) {
  for (size_t i = 0; i < bits.size(); i++) bits[i] &= other.bits[i];
}

void ItemSet::Invert() {
  for (uint64_t& word : bits) word = ~word;
  bits[0] &= ~uint64_t{1};
  bits.back() &= ~uint64_t{0} >> (63 - highestItem % 64);
}
