#pragma once

#include <algorithm>
#include <vector>

// Before elements are added: a large array gets room for many more at once. What stays unused takes no memory, and what
// is there need not be copied again and again.
template <class Element>
void MakeRoomFor(size_t more, std::vector<Element>& elements) {
  constexpr size_t large = (4 << 20) / sizeof(Element);
  const size_t needed = elements.size() + more, capacity = elements.capacity();
  if (needed > capacity) elements.reserve(std::max(needed, capacity * (capacity < large ? 2 : 16)));
}
