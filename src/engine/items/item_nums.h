#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>

#include "engine/items/item_index.h"
#include "engine/items/item_texts.h"
#include "engine/items/packed_ip_address.h"

// How a table of items compares and stores them. `packsIpAddresses` never changes for the files of a table.
struct ItemRules {
  bool caseSensitive = true;
  bool packsIpAddresses = false;
  size_t longestItem = 0;  // longer ones are cut; 0 stands for any length
};

// The distinct texts of one field. Each is stored once and has a number, by which all tables refer to it: 1 is the
// empty text, the root of hierarchies; new items count up.
//
// One table is used by one thread. While one process adds items, others may read the same files: they see every item
// that is complete. A writer that is killed leaves a good table, with all items whose numbers it had handed out.
class ItemNums {
 public:
  // Without a directory the table lives in memory only. A table that does not exist is made, or is empty when it is
  // opened for reading.
  ItemNums(const std::string& directory, const ItemRules& rules, bool readOnly);
  // Opens the files of the table once more, for reading in another thread.
  std::unique_ptr<ItemNums> OpenAgain() const { return std::make_unique<ItemNums>(directory, rules, true); }

  // The number of an item. One that is not there gets a new number if `add` says so and the table can be written;
  // otherwise it has 0.
  uint32_t GetNumFromItem(std::string_view item, bool add);
  // Call it for an item some others earlier than GetNumFromItem: in a large table most of the time goes by waiting for
  // the memory.
  void Prefetch(std::string_view item);
  // The text of an item, or null when nothing has this number. Good as long as the table is open, but an IP address
  // only until the next call. An error when the disk has changed it.
  const char* GetItemFromNum(uint32_t itemnum);
  bool ContainsItem(std::string_view item) { return GetNumFromItem(item, false) != 0; }
  // The highest number.
  uint32_t GetNumItems() const { return texts->GetNumItems(); }

  // Stores a text under a number of the caller's choice, in place of what had it.
  void AddItemWithNum(uint32_t itemnum, std::string_view item);
  void CopyItemsTo(ItemNums& other);
  // Copies the table, which may live in memory only, to files in a directory that has none.
  void WriteCacheToDisk(const std::string& newDirectory);

  // Leaves the files so that the next process finds texts in them at once, without reading them all. Call it when much
  // was added, and at the end.
  void Save();
  // Saves, and goes on as a table that can or cannot be written.
  void SetReadOnly(bool newReadOnly);

  // After all items were read, of which most are not needed again soon.
  void ReleaseMemory() const { texts->ReleaseMemory(); }

  void Dump(std::ostream& out);
  struct Statistics {
    size_t indexSize, numOffsets;  // in items
    uint64_t poolSize, usedPool;   // in bytes, as the sums
    uint64_t allocated, used;
  };
  Statistics GetStatistics();
  // Finds items without a text, and those whose text the disk has changed. Repairing gives each a text of its own.
  // Returns how many there are.
  uint32_t CheckAndRepair(bool repair, std::ostream& out);

 private:
  void Open();
  std::string_view StoredForm(std::string_view item);
  bool IgnoresCase(std::string_view form) const;
  uint32_t Hash(std::string_view form) const { return index->Hash(form, IgnoresCase(form)); }

  void OpenIndex();
  bool IsIndexRight();
  void IndexNewItems();
  void ForgetIndex();
  const ItemIndex::Slot* FindInIndex(std::string_view form, uint32_t hash);
  uint32_t FindNum(std::string_view form, uint32_t hash);
  // The stored form of the item, or null.
  const char* FindForm(uint32_t itemnum);
  void RequireAsStored(uint32_t itemnum, const char* form) {
    if (!texts->IsAsStored(itemnum, form)) RaiseChanged(itemnum);
  }
  [[noreturn]] void RaiseChanged(uint32_t itemnum) const;

  std::string directory;  // with a "/" at its end; empty for a table in memory
  ItemRules rules;
  bool readOnly;
  std::optional<ItemTexts> texts;  // in the form that StoredForm gives them
  std::optional<ItemIndex> index;  // opened when a text is looked for
  std::string formBuffer;
  char address[longestIpAddress + 1];  // the last one that was given out
};
