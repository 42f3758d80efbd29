#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "config/profile.h"
#include "engine/items/integer_lists.h"
#include "engine/items/item_nums.h"

// What items and tables depend on in a database field.
struct StoredField {
  enum class Order { Text, Time, Number };

  std::string name;
  ItemRules rules;
  Order order = Order::Text;  // in which people expect the items
  int fieldOfItems = -1;      // the field that holds the items: see GetItems
};

// What one database keeps in its directory main/: the items of each field in items/<field>/, and in Tables/ the tables,
// which engine/tables/ opens, makes and drops in such an object. It outlives them.
//
// It copies what it needs to know of the profile, which may change meanwhile. Any thread may ask for
// anything; the items of one field are used by one thread at a time.
class DatabaseFiles {
 public:
  enum Access { ReadOnly, ReadWrite };  // to the items: each table is opened with an access of its own

  DatabaseFiles(RunContext& ctx, Profile& profile, Access access);
  DatabaseFiles(const DatabaseFiles&) = delete;
  DatabaseFiles& operator=(const DatabaseFiles&) = delete;

  const std::string& GetDirectory() const { return directory; }  // with a "/" at its end
  const StoredField& GetField(int field) const { return fields[field]; }
  const ListLimits& GetListLimits() const { return listLimits; }
  // The field of exactly this name, or -1.
  int FindField(std::string_view name) const;

  static constexpr uint64_t noLimit = UINT64_MAX;
  // Whoever opens this table for reading sees no more rows than these, whatever the length of its file: the others
  // belong to a writer that is at work, or was killed. These are complete, whether or not it has saved them.
  void LimitRows(std::string_view table, uint64_t rows);
  uint64_t GetRowLimit(std::string_view table) const;

  // The items of a field, opened on first use. Good as long as this object. Two fields with the same values share them:
  // pages and visitors of sessions have those of the log, and visitors are the same texts as hosts.
  ItemNums& GetItems(RunContext& ctx, int field);
  // Leaves all items so that the next process finds texts in them at once. Call it when much was added, and at the end.
  void SaveItems(RunContext& ctx);

  // A table that ends with this object.
  void KeepTemporaryTable(std::shared_ptr<void> table) { temporaryTables.push_back(std::move(table)); }

 private:
  void CheckItemsExist(const std::string& itemsDirectory) const;

  std::string directory;
  Access access;
  ListLimits listLimits;
  std::vector<StoredField> fields;  // by their numbers in the profile

  mutable std::mutex mutex;                                   // of what follows
  std::map<std::string, uint64_t, std::less<>> limitOfTable;  // by the names in small letters
  std::vector<std::unique_ptr<ItemNums>> items;               // by field; null until somebody asks

  std::vector<std::shared_ptr<void>> temporaryTables;  // the last member: they use the others
};
