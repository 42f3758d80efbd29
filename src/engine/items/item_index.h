#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/mapped_file.h"
#include "engine/items/text_hash.h"

// Finds the number of an item by its text. A file keeps this hash table from one process to the next, so that the first
// text costs no more than the others.
class ItemIndex {
 public:
  struct Slot {
    uint32_t hash;
    uint32_t itemnum;  // 0: free
    uint32_t place;    // of the text in ItemTexts
  };

  // Uses the file if it was made with the same rule for capital letters, and a writer only if the disk has not changed
  // it. Otherwise, and without a path, it knows no item yet. What is added to it while the file has room is there at
  // once; the rest comes with Save.
  ItemIndex(const std::string& path, bool ignoresCase, bool readOnly);

  uint32_t Hash(std::string_view text, bool ignoreCase) const {
    return ignoreCase ? HashText<true>(text, seeds) : HashText<false>(text, seeds);
  }
  // The item with this hash whose slot passes the test, or null.
  template <class Test>
  const Slot* Find(uint32_t hash, Test&& isWanted) const {
    const size_t mask = slots.size() - 1;
    for (size_t i = hash & mask; slots[i].itemnum != 0; i = (i + 1) & mask) {
      if (slots[i].hash == hash && isWanted(slots[i])) return &slots[i];
    }
    return nullptr;
  }
  // Puts an item in the place of another one that Find found, or null.
  void Set(const Slot& item, const Slot* old);
  void Clear();

  // The items up to this number are in it.
  uint32_t GetNumItems() const;
  void SetNumItems(uint32_t count);

  // From then on the file is used, and the memory is free.
  void Save();
  std::span<const Slot> GetSlots() const { return slots; }

 private:
  struct Header;
  using Slots = std::vector<Slot>;

  bool UseFile();
  bool IsAsWritten();
  Header& FileHeader() const;
  uint64_t& FileSum() const;
  void Put(const Slot& item);
  void TakeIntoMemory(Slots newSlots);
  void Double();

  const std::string path;
  const bool ignoresCase;
  const bool readOnly;
  HashSeeds seeds;
  std::optional<MappedFile> file;  // holds the slots, or the memory does
  Slots memory;
  std::span<Slot> slots;  // a power of two, at least half of them free
  size_t usedSlots = 0;
  uint32_t numItems = 0;  // of the slots in memory
};
