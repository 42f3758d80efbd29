#pragma once

#include <functional>
#include <map>

#include "reports/field_items.h"
#include "reports/item_labels.h"

class DatabaseFieldSet;
class LogFieldSet;
class SQLDatabase;

// The database fields of a profile with their items and labels, each read when a query first needs it.
class ReportFields {
 public:
  using ReadItems = std::function<FieldItems(int field)>;
  ReportFields(const DatabaseFieldSet& fields, const LogFieldSet& logFields, ReadItems readItems)
      : fields(fields), logFields(logFields), readItems(std::move(readItems)) {}
  explicit ReportFields(SQLDatabase& database);

  const FieldItems& GetItems(int field);
  const ItemLabels& GetLabels(int field);
  // What tells an item apart from the level of the same name, where a column may show both: " (version not given)" for
  // "Android" beside "Android/". Else "".
  std::string GetRemarkBesideLevel(int field, uint32_t item);
  // What pages show for an item in such a column, with that: "/docs/ (default page)". Within a level without its name.
  std::string GetShownLabel(int field, uint32_t item, std::string_view inside = "");
  // The item that somebody means who types this text into a filter: a level, which needs no divider behind it, or an
  // item as it is stored or shown, with or without the dividers at its ends. 0 when there is none.
  uint32_t FindTypedItem(int field, std::string_view text);
  // The item "-" where it reads the same as "(empty)" and the log has both, so that reports show them as one; else 0.
  uint32_t FindSecondEmptyItem(int field);

  const DatabaseFieldSet& fields;

 private:
  const LogFieldSet& logFields;
  ReadItems readItems;
  std::map<int, FieldItems> items;
  std::map<int, ItemLabels> labels;
};
