#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>

#include "fields/database_fields.h"
#include "foundation/mapped_file.h"

// How a table of items compares and stores them. It never changes for the files of a table.
struct ItemRules {
  bool caseSensitive = true;
  bool packsIpAddresses = false;
  ItemHashFunction hashFunction = ItemHashFunction::MultSumCI;
  size_t longestItem = 0;  // longer ones are cut; 0 stands for any length
};
ItemRules GetItemRules(RunContext& ctx, int databaseField);
// Where the items of a database field are kept: main/items/<field>/ in the database of the current profile.
sstring GetItemDirectory(RunContext& ctx, int databaseField);

// The distinct texts of one field. Each is stored once and has a number, by which all tables refer to it: 1 is the
// empty text, the root of hierarchies; new items count up.
//
// One table is used by one thread. While one process adds items, others may read the same files: they see every item
// that is complete. A writer that is killed leaves a good table, with all items that it had returned a number for.
class ItemNums {
 public:
  // Without a directory the table lives in memory only. A table that does not exist is made, or is empty when it is
  // opened for reading.
  ItemNums(RunContext& ctx, const sstring& directory, const ItemRules& rules, bool readOnly);
  ~ItemNums();

  // The number of an item. One that is not there gets a new number if `add` says so and the table can be written;
  // otherwise it has 0.
  uint32_t GetNumFromItem(RunContext& ctx, std::string_view item, bool add);
  // The text of an item, or null when nothing has this number. Good as long as the table is open, but for IP addresses
  // only as long as a temporary string.
  const char* GetItemFromNum(RunContext& ctx, uint32_t itemnum);
  bool ContainsItem(RunContext& ctx, std::string_view item) { return GetNumFromItem(ctx, item, false) != 0; }
  // The highest number.
  uint32_t GetNumItems() const;

  // Stores a text under a number of the caller's choice.
  void AddItemWithNum(RunContext& ctx, uint32_t itemnum, std::string_view item);
  void CopyItemsTo(RunContext& ctx, ItemNums& other);

  // Leaves the files so that the next process finds texts in them at once, without reading them all. Call it when much
  // was added, and at the end.
  void Save(RunContext& ctx);

 private:
  struct Impl;
  std::unique_ptr<Impl> impl;
};
