/*
 * Opens the items of fields on first use and keeps them, with the row limits of tables, for all
 * threads of a process. One mutex guards both, so a second thread that asks for the same items
 * waits and gets the same object.
 */
#include "engine/items/database_files.h"

#include <algorithm>
#include <filesystem>

#include "base/errors.h"
#include "base/files.h"
#include "base/sstring.h"

DatabaseFiles::DatabaseFiles(DatabaseSettings itsSettings, Access access)
    : settings(std::move(itsSettings)), access(access), items(settings.fields.size()) {}

int DatabaseFiles::FindField(std::string_view name) const {
  const std::vector<StoredField>& fields = settings.fields;
  auto found = std::ranges::find(fields, name, &StoredField::name);
  return found == fields.end() ? -1 : static_cast<int>(found - fields.begin());
}

void DatabaseFiles::LimitRows(std::string_view table, uint64_t rows, uint64_t withSums) {
  std::lock_guard lock(mutex);
  // Both limits are replaced: a later call without withSums lifts an earlier limit of the sums.
  limitsOfTable[ToLowerASCII(table)] = {rows, withSums};
}

DatabaseFiles::Limits DatabaseFiles::GetLimits(std::string_view table) const {
  std::lock_guard lock(mutex);
  const auto limits = limitsOfTable.find(ToLowerASCII(table));
  return limits == limitsOfTable.end() ? Limits() : limits->second;
}

// Without their items they say nothing, and new items would get the numbers of lost ones.
void DatabaseFiles::CheckItemsExist(const std::string& itemsDirectory) const {
  std::error_code error;
  // A main table that does not exist sets the error and counts as empty, so a new database passes.
  const uintmax_t entries = std::filesystem::file_size(GetDirectory() + "Tables/main_table/data.tbl", error);
  if (!error && entries > 0 && !FileExists(itemsDirectory + "header"))
    throw Error("$lang_messages.ERROR_ITEM_TABLE_DAMAGED", {itemsDirectory});
}

ItemNums& DatabaseFiles::GetItems(int number) {
  std::lock_guard lock(mutex);
  // If field 7 has fieldOfItems 3, the directory and the rules are those of field 3. The number
  // must be set, as the default -1 is no index.
  const StoredField& field = GetField(GetField(number).fieldOfItems);
  std::unique_ptr<ItemNums>& table = items[field.fieldOfItems];
  if (!table) {
    const std::string path = GetDirectory() + "items/" + field.name + "/";
    CheckItemsExist(path);
    table = std::make_unique<ItemNums>(path, field.rules, access == ReadOnly);
  }
  return *table;
}

void DatabaseFiles::SaveItems() {
  std::lock_guard lock(mutex);
  for (std::unique_ptr<ItemNums>& table : items) {
    // Fields nobody has asked for are null and have nothing to save.
    if (table) table->Save();
  }
}
