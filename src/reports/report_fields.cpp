/*
 * Gives reports the items and labels of database fields and finds the item that a typed text
 * means. GetItems and GetLabels fill one map each on first use, and the other methods build on
 * these two, so a field is read once for the life of the object. Lookups return item numbers,
 * where 0 stands for none.
 */
#include "reports/report_fields.h"

#include <algorithm>
#include <string>
#include <vector>

#include "config/database_fields.h"
#include "config/log_fields.h"
#include "database/database.h"
#include "database/derived_tables.h"

// The reading function keeps a reference to the database, as do the field sets, so the database
// must outlive this object.
ReportFields::ReportFields(SQLDatabase& database)
    : ReportFields(database.GetFields(), database.GetProfile().GetLogFields(), [&database](int field) {
        return FieldItems(database.GetItems(field), ReadItemsAbove(database, field));
      }) {}

const FieldItems& ReportFields::GetItems(int field) {
  auto found = items.find(field);
  // References into a std::map stay valid when other fields are added later, so callers may hold
  // several at once.
  return found != items.end() ? found->second : items.emplace(field, readItems(field)).first->second;
}

const ItemLabels& ReportFields::GetLabels(int field) {
  auto found = labels.find(field);
  if (found != labels.end()) return found->second;
  const DatabaseFieldDef& definition = fields.GetField(field);
  const LogFieldDef& logField = logFields.GetField(definition.GetLogFieldNum());
  return labels.emplace(field, ItemLabels(definition, logField)).first->second;
}

std::string ReportFields::GetRemarkBesideLevel(int field, uint32_t item) {
  const std::string& remark = GetLabels(field).GetRemarkBesideLevel();
  const FieldItems& fieldItems = GetItems(field);
  // Three things must hold: the field has a remark, the item has nothing below it, and a level
  // with the same text and "/" exists.
  const bool isBeside =
      !remark.empty() && !fieldItems.HasSubitems(item) && fieldItems.Find(fieldItems.GetText(item) + "/") != 0;
  return isBeside ? " " + remark : "";
}

std::string ReportFields::GetShownLabel(int field, uint32_t item, std::string_view inside) {
  return GetLabels(field).GetShownLabel(GetItems(field).GetText(item), inside) + GetRemarkBesideLevel(field, item);
}

static std::string_view WithoutOuter(std::string_view characters, std::string_view text) {
  // If the text has no other characters, the search gives npos and min cuts it to the full size.
  // The result is then empty, as npos + 1 is 0 in the next line.
  text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
  return text.substr(0, text.find_last_not_of(characters) + 1);
}

// "9" for "09:00", which is the begin of "09:00 - 10:00".
static std::string_view TakeHour(std::string_view text) {
  // Longer texts such as "09:00 - 10:00" and those with other minutes stay as they are. "10:00"
  // gives "10", and "00:00" gives "0".
  if (text.size() > std::string_view("09:00").size() || !text.ends_with(":00")) return text;
  text.remove_suffix(std::string_view(":00").size());
  if (text.size() == 2 && text[0] == '0') text.remove_prefix(1);
  return text;
}

uint32_t ReportFields::FindTypedItem(int field, std::string_view text) {
  const FieldItems& fieldItems = GetItems(field);
  const LogFieldDef& logField = logFields.GetField(fields.GetField(field).GetLogFieldNum());
  const std::string_view dividers = logField.GetHierarchyDividers();
  text = WithoutOuter(" \t", text);
  if (field == fields.Numbers().hourOfDay) text = TakeHour(text);
  std::vector<std::string> wanted;
  for (char divider : dividers) {
    wanted.push_back(logField.IsLeftToRight() ? std::string(text) + divider : divider + std::string(text));
  }
  // The plain text comes second, behind the form with the first divider: with dividers "/" and
  // "?", read from left to right, "docs" is tried as "docs/", "docs", "docs?". Without dividers it
  // is the only candidate.
  wanted.insert(wanted.begin() + std::min<size_t>(wanted.size(), 1), std::string(text));
  for (const std::string& candidate : wanted) {
    uint32_t item = fieldItems.Find(candidate);
    // Passes over both 0, for not found, and the root, which is no item to filter by.
    if (item > FieldItems::root) return item;
  }

  const ItemLabels& fieldLabels = GetLabels(field);
  const uint32_t secondEmptyItem = FindSecondEmptyItem(field);
  const auto isTyped = [&](std::string_view name) { return EqualsIgnoreCase(name, text); };
  const auto isSimilar = [&](std::string_view name) {
    return EqualsIgnoreCase(WithoutOuter(dividers, name), WithoutOuter(dividers, text));
  };
  // Shown labels are built for each item just when the text ends like a remark.
  const bool hasRemark = text.ends_with(')');
  uint32_t similar = 0;
  for (uint32_t item = FieldItems::root + 1; item <= fieldItems.GetHighest(); item++) {
    if (item == secondEmptyItem) continue;  // "(empty)" stands for both
    const std::string stored = fieldItems.GetText(item);
    if (fieldLabels.HasName(stored, isTyped) || (hasRemark && isTyped(GetShownLabel(field, item)))) return item;
    // Only the first similar item is kept, and it is returned after the whole loop, so an exact
    // name further on still wins.
    if (similar == 0 && fieldLabels.HasName(stored, isSimilar)) similar = item;
  }
  return similar;
}

uint32_t ReportFields::FindSecondEmptyItem(int field) {
  const FieldItems& fieldItems = GetItems(field);
  const uint32_t second = fieldItems.Find("-");
  // Both items must exist, or there is nothing to merge.
  if (second == 0 || fieldItems.Find("(empty)") == 0) return 0;
  const ItemLabels& fieldLabels = GetLabels(field);
  std::string buffer, secondBuffer;
  const bool isSame = fieldLabels.GetSearchText("(empty)", buffer) == fieldLabels.GetSearchText("-", secondBuffer);
  return isSame ? second : 0;
}
