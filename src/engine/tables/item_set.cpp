/*
 * Works on whole words of 64 items; a set that is united or intersected with this one needs at
 * least as many words.
 */
#include "engine/tables/item_set.h"

#include <algorithm>
#include <bit>

bool ItemSet::IsEmpty() const {
  return std::ranges::all_of(bits, [](uint64_t word) { return word == 0; });
}

std::pair<uint32_t, uint32_t> ItemSet::GetEnds() const {
  const auto isUsed = [](uint64_t word) { return word != 0; };
  const auto first = std::ranges::find_if(bits, isUsed);
  const auto last = std::find_if(bits.rbegin(), bits.rend(), isUsed);
  // If only bits 2 and 10 of word 1 are set, this gives 64 + 2 = 66 and 2 * 64 - 1 - 53 = 74.
  return {static_cast<uint32_t>((first - bits.begin()) * 64 + std::countr_zero(*first)),
          static_cast<uint32_t>((bits.rend() - last) * 64 - 1 - std::countl_zero(*last))};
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
  // With 70 as the highest item, bits 0 to 6 of word 1 stay; otherwise GetEnds could return items
  // above 70.
  bits.back() &= ~uint64_t{0} >> (63 - highestItem % 64);
}
