/*
 * Turns a profile's fields and options, together with switches of the process, into the settings
 * that tables and items are opened with. For each field it first finds the field whose items it
 * uses, which may be itself, and then takes item rules and order from that one. Fields that share
 * items thus agree on how these are compared, cut and sorted.
 */
#include "database/database_settings.h"

#include <algorithm>

#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/size_units.h"
#include "config/sql_names.h"

namespace {

ItemRules GetItemRules(const DatabaseFieldSet& fields, int number) {
  // A negative length becomes 0 before the cast, which would otherwise turn it into a huge limit.
  const DatabaseFieldDef& field = fields.GetField(number);
  return {.caseSensitive = field.IsCaseSensitive(),
          .packsIpAddresses = number == fields.Numbers().host,
          .longestItem = static_cast<size_t>(std::max(field.GetFieldLength(), 0))};
}

// Expects the number of the field that owns the items. What is neither a time nor one of the three
// numeric fields is sorted as text.
StoredField::Order GetItemOrder(const DatabaseFieldNumbers& numbers, int number) {
  if (number == numbers.dateTime) return StoredField::Order::Time;
  bool isNumber = number == numbers.dayOfWeek || number == numbers.hourOfDay || number == numbers.weekOfYear;
  return isNumber ? StoredField::Order::Number : StoredField::Order::Text;
}

// A field that tells visitors apart by a text of the log has the items of the field that keeps this text, if that does
// not cut it.
int FindFieldOfWholeValues(const DatabaseFieldSet& fields, const DatabaseFieldDef& unique) {
  // The first match wins, and -1 means that there is none. The lengths must be equal because a
  // different limit would cut the same text at another place, and visitors would be told apart
  // differently.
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
  int source = number == numbers.ssessionUser || number == numbers.ssessionUsers ? numbers.sessionVisitorId
               : number == numbers.ssessionPage                                  ? numbers.sessionPage
               : number == numbers.ssessionId                                    ? numbers.sessionId
               : field.GetType() == DatabaseFieldType::Unique && !fields.IsSessionField(number)
                   ? FindFieldOfWholeValues(fields, field)
                   : -1;
  // The source may itself use the items of another field, so the search goes on until it reaches
  // one that has its own. A source of -1 ends it.
  return source == -1 ? number : GetFieldOfItems(fields, source);
}

}  // namespace

static std::vector<StoredField> GetStoredFields(const DatabaseFieldSet& fieldSet) {
  std::vector<StoredField> fields;
  for (int n = 0; n < static_cast<int>(fieldSet.GetNumFields()); n++) {
    const int fieldOfItems = GetFieldOfItems(fieldSet, n);
    // Only the name is the field's own. If field 7 uses the items of field 3, the entry has the
    // name of 7, but the rules and order of 3, and 3 as its field of items.
    fields.push_back({.name = fieldSet.GetField(n).GetName(),
                      .rules = GetItemRules(fieldSet, fieldOfItems),
                      .order = GetItemOrder(fieldSet.Numbers(), fieldOfItems),
                      .fieldOfItems = fieldOfItems});
  }
  return fields;
}

DatabaseSettings GetDatabaseSettings(Profile& profile) {
  DatabaseSettings settings = {.directory = profile.GetMainDirectory(),
                               .fields = GetStoredFields(profile.GetDatabaseFields()),
                               .isOnServer = GetSQLServerType(profile) != SQLServerType::Internal};
  // The least size is 1048576 bytes: an option that amounts to 4096 is raised to that. An empty
  // option leaves the default limit alone.
  constexpr uint64_t fewestListBytes = 1 << 20;
  const std::string_view listBytes = profile.GetOption("database.tuning.list_cache_size");
  if (!listBytes.empty())
    settings.listLimits.bytes = std::max(fewestListBytes, ParseSizeWithUnits(profile.GetContext(), listBytes));

  ConfigNode* switches = profile.GetContext().processState.volatileNode;
  // Either switch is enough to turn the indices off.
  settings.usesIndices =
      !OptionBool(switches, "force_full_table_scan", false) && !OptionBool(switches, "disable_ksql_indices", false);
  // A switch that is not set leaves the default row in the settings.
  const auto readRow = [&](const char* name, uint64_t& row) {
    if (ConfigNode* option = switches->FindSubnode(name)) row = option->GetUint64Value();
  };
  readRow("exit_query_after_rows", settings.lastRowOfQuery);
  readRow("exit_index_after_rows", settings.lastRowOfIndex);
  return settings;
}
