#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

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

struct DatabaseSettings {
  static constexpr uint64_t noRow = UINT64_MAX;

  std::string directory;            // main/, with a "/" at its end
  std::vector<StoredField> fields;  // by their numbers in the profile
  bool isOnServer = false;          // whether rows of the main table may be there and not here
  ListLimits listLimits = {};

  // For people who look for mistakes. When a query, or the making of an index, comes to such a row, the run ends: a
  // profiler sees the work up to there.
  bool usesIndices = true;
  uint64_t lastRowOfQuery = noRow;
  uint64_t lastRowOfIndex = noRow;
};

// What one database keeps in its directory main/: the items of each field in items/<field>/, and in Tables/ the tables,
// which engine/tables/ opens, makes and drops in such an object. It outlives them.
//
// Any thread may ask for anything; the items of one field are used by one thread at a time.
class DatabaseFiles {
 public:
  enum Access { ReadOnly, ReadWrite };  // to the items: each table is opened with an access of its own

  DatabaseFiles(DatabaseSettings settings, Access access);
  DatabaseFiles(const DatabaseFiles&) = delete;
  DatabaseFiles& operator=(const DatabaseFiles&) = delete;

  const DatabaseSettings& GetSettings() const { return settings; }
  const std::string& GetDirectory() const { return settings.directory; }
  const StoredField& GetField(int field) const { return settings.fields[field]; }
  // The field of exactly this name, or -1.
  int FindField(std::string_view name) const;

  static constexpr uint64_t noLimit = UINT64_MAX;
  // Whoever opens this table for reading sees no more rows than these, whatever the length of its file: the others
  // belong to a writer that is at work, or was killed. These are complete, whether or not it has saved them. The sums
  // behind the first `withSums` rows may be those of others, which an older version of the program has cut off.
  void LimitRows(std::string_view table, uint64_t rows, uint64_t withSums = noLimit);
  uint64_t GetRowLimit(std::string_view table) const { return GetLimits(table).rows; }
  uint64_t GetSumLimit(std::string_view table) const { return GetLimits(table).withSums; }
  // What a file has in place of rows on a server says nothing.
  bool HasSums(std::string_view table) const { return !settings.isOnServer || table != "main_table"; }

  // The items of a field, opened on first use. Good as long as this object. Two fields with the same values share them:
  // pages and visitors of sessions have those of the log, and visitors are the same texts as hosts.
  ItemNums& GetItems(int field);
  // Leaves all items so that the next process finds texts in them at once. Call it when much was added, and at the end.
  void SaveItems();

  // A table that ends with this object.
  void KeepTemporaryTable(std::shared_ptr<void> table) { temporaryTables.push_back(std::move(table)); }

 private:
  struct Limits {
    uint64_t rows = noLimit;
    uint64_t withSums = noLimit;
  };
  Limits GetLimits(std::string_view table) const;
  void CheckItemsExist(const std::string& itemsDirectory) const;

  const DatabaseSettings settings;
  const Access access;

  mutable std::mutex mutex;                                  // of what follows
  std::map<std::string, Limits, std::less<>> limitsOfTable;  // by the names in small letters
  std::vector<std::unique_ptr<ItemNums>> items;              // by field; null until somebody asks

  std::vector<std::shared_ptr<void>> temporaryTables;  // the last member: they use the others
};
