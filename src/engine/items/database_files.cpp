#include "engine/items/database_files.h"

#include <algorithm>
#include <filesystem>

#include "base/errors.h"
#include "base/files.h"
#include "base/sstring.h"
#include "config/database_fields.h"
#include "config/size_units.h"

namespace {

ItemRules GetItemRules(const DatabaseFieldSet& fields, int number) {
  const DatabaseFieldDef& field = fields.GetField(number);
  return {.caseSensitive = field.IsCaseSensitive(),
          .packsIpAddresses = number == fields.Numbers().host,
          .longestItem = static_cast<size_t>(std::max(field.GetFieldLength(), 0))};
}

StoredField::Order GetItemOrder(const DatabaseFieldNumbers& numbers, int number) {
  if (number == numbers.dateTime) return StoredField::Order::Time;
  bool isNumber = number == numbers.dayOfWeek || number == numbers.hourOfDay || number == numbers.weekOfYear;
  return isNumber ? StoredField::Order::Number : StoredField::Order::Text;
}

// A field that tells visitors apart by a text of the log has the items of the field that keeps this text, if that does
// not cut it.
int FindFieldOfWholeValues(const DatabaseFieldSet& fields, const DatabaseFieldDef& unique) {
  for (int n = 0; n < static_cast<int>(fields.GetNumFields()); n++) {
    const DatabaseFieldDef& field = fields.GetField(n);
    if (field.GetType() == DatabaseFieldType::String && field.HasItemNums() && !fields.IsSessionField(n) &&
        std::string_view(field.GetLogFieldName()) == unique.GetLogFieldName() && field.GetLevels().KeepsWholeValues() &&
        field.GetFieldLength() == unique.GetFieldLength())
      return n;
  }
  return -1;
}

int GetFieldOfItems(const DatabaseFieldSet& fields, int number) {
  const DatabaseFieldNumbers& numbers = fields.Numbers();
  const DatabaseFieldDef& field = fields.GetField(number);
  int source = number == numbers.ssessionUser   ? numbers.sessionVisitorId
               : number == numbers.ssessionPage ? numbers.sessionPage
               : number == numbers.ssessionId   ? numbers.sessionId
               : field.GetType() == DatabaseFieldType::Unique && !fields.IsSessionField(number)
                   ? FindFieldOfWholeValues(fields, field)
                   : -1;
  return source == -1 ? number : GetFieldOfItems(fields, source);
}

}  // namespace

DatabaseFiles::DatabaseFiles(RunContext& ctx, Profile& profile, Access access)
    : directory(profile.GetMainDirectory(ctx)), access(access) {
  constexpr uint64_t fewestListBytes = 1 << 20;
  std::string_view listBytes = profile.GetOption(ctx, "database.tuning.list_cache_size");
  if (!listBytes.empty()) listLimits.bytes = std::max(fewestListBytes, ParseSizeWithUnits(ctx, listBytes));

  const DatabaseFieldSet& fieldSet = profile.GetDatabaseFields(ctx);
  const DatabaseFieldNumbers& numbers = fieldSet.Numbers();
  items.resize(fieldSet.GetNumFields());
  for (int n = 0; n < static_cast<int>(fieldSet.GetNumFields()); n++) {
    int fieldOfItems = GetFieldOfItems(fieldSet, n);
    fields.push_back({.name = fieldSet.GetField(n).GetName(),
                      .rules = GetItemRules(fieldSet, fieldOfItems),
                      .order = GetItemOrder(numbers, fieldOfItems),
                      .fieldOfItems = fieldOfItems});
  }
}

int DatabaseFiles::FindField(std::string_view name) const {
  auto found = std::ranges::find(fields, name, &StoredField::name);
  return found == fields.end() ? -1 : static_cast<int>(found - fields.begin());
}

void DatabaseFiles::LimitRows(std::string_view table, uint64_t rows) {
  std::lock_guard lock(mutex);
  limitOfTable[ToLowerASCII(table)] = rows;
}

uint64_t DatabaseFiles::GetRowLimit(std::string_view table) const {
  std::lock_guard lock(mutex);
  auto limit = limitOfTable.find(ToLowerASCII(table));
  return limit == limitOfTable.end() ? noLimit : limit->second;
}

// Without their items they say nothing, and new items would get the numbers of lost ones.
void DatabaseFiles::CheckItemsExist(const std::string& itemsDirectory) const {
  std::error_code error;
  const uintmax_t entries = std::filesystem::file_size(directory + "Tables/main_table/data.tbl", error);
  if (!error && entries > 0 && !FileExists(itemsDirectory + "header"))
    throw Error("$lang_messages.ERROR_ITEM_TABLE_DAMAGED", {itemsDirectory});
}

ItemNums& DatabaseFiles::GetItems(RunContext& ctx, int number) {
  std::lock_guard lock(mutex);
  const StoredField& field = fields[fields[number].fieldOfItems];
  std::unique_ptr<ItemNums>& table = items[field.fieldOfItems];
  if (!table) {
    const std::string path = directory + "items/" + field.name + "/";
    CheckItemsExist(path);
    table = std::make_unique<ItemNums>(ctx, path, field.rules, access == ReadOnly);
  }
  return *table;
}

void DatabaseFiles::SaveItems(RunContext& ctx) {
  std::lock_guard lock(mutex);
  for (std::unique_ptr<ItemNums>& table : items) {
    if (table) table->Save(ctx);
  }
}
