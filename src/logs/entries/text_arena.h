#pragma once

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

// Room for the texts of one log entry. Taken piece by piece and given back all at once; the memory is
// kept, so that a steady stream of lines allocates nothing.
class TextArena {
 public:
  char* Take(size_t n) {
    if (n > size - used) Grow(n);
    char* place = current + used;
    used += n;
    return place;
  }

  std::string_view Copy(std::string_view text) {
    if (text.empty()) return {};
    char* place = Take(text.size());
    std::memcpy(place, text.data(), text.size());
    return {place, text.size()};
  }

  void Clear() {
    if (size > maxKept) {
      blocks.clear();
      current = nullptr;
      size = 0;
    } else if (blocks.size() > 1) {
      blocks.erase(blocks.begin(), blocks.end() - 1);  // the largest one serves the next lines
    }
    used = 0;
  }

 private:
  static constexpr size_t minBlock = 1024;
  static constexpr size_t maxKept = 1 << 20;

  void Grow(size_t n) {
    size = std::max({n, 2 * size, minBlock});
    blocks.push_back(std::make_unique_for_overwrite<char[]>(size));
    current = blocks.back().get();
    used = 0;
  }

  std::vector<std::unique_ptr<char[]>> blocks;
  char* current = nullptr;  // the last block: its size and the part of it in use
  size_t size = 0;
  size_t used = 0;
};
