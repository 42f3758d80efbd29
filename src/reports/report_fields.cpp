#include "reports/report_fields.h"

#include <algorithm>
#include <string>
#include <vector>

#include "config/database_fields.h"
#include "config/log_fields.h"
#include "database/database.h"
#include "database/derived_tables.h"

ReportFields::ReportFields(SQLDatabase& database)
    : ReportFields(database.GetFields(), database.GetProfile().GetLogFields(), [&database](int field) {
        return FieldItems(database.GetItems(field), ReadItemsAbove(database, field));
      }) {}

const FieldItems& ReportFields::GetItems(int field) {
  auto found = items.find(field);
  return found != items.end() ? found->second : items.emplace(field, readItems(field)).first->second;
}

const ItemLabels& ReportFields::GetLabels(int field) {
  auto found = labels.find(field);
  if (found != labels.end()) return found->second;
  const DatabaseFieldDef& definition = fields.GetField(field);
  const LogFieldDef& logField = logFields.GetField(definition.GetLogFieldNum());
  return labels.emplace(field, ItemLabels(definition, logField)).first->second;
}

static std::string_view WithoutOuter(std::string_view characters, std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
  return text.substr(0, text.find_last_not_of(characters) + 1);
}

uint32_t ReportFields::FindTypedItem(int field, std::string_view text) {
  const FieldItems& fieldItems = GetItems(field);
  const LogFieldDef& logField = logFields.GetField(fields.GetField(field).GetLogFieldNum());
  const std::string_view dividers = logField.GetHierarchyDividers();
  text = WithoutOuter(" \t", text);
  std::vector<std::string> wanted;
  for (char divider : dividers) {
    wanted.push_back(logField.IsLeftToRight() ? std::string(text) + divider : divider + std::string(text));
  }
  wanted.insert(wanted.begin() + std::min<size_t>(wanted.size(), 1), std::string(text));
  for (const std::string& candidate : wanted) {
    uint32_t item = fieldItems.Find(candidate);
    if (item > FieldItems::root) return item;
  }

  const ItemLabels& fieldLabels = GetLabels(field);
  std::string buffer;
  uint32_t similar = 0;
  for (uint32_t item = FieldItems::root + 1; item <= fieldItems.GetHighest(); item++) {
    std::string stored = fieldItems.GetText(item);
    const std::string_view name = fieldLabels.GetSearchText(stored, buffer);
    if (EqualsIgnoreCase(name, text)) return item;
    if (text.ends_with(')')) {
      const std::string label = fieldLabels.GetShownLabel(stored);
      const std::string beside = label + " " + fieldLabels.GetRemarkBesideLevel();
      if (EqualsIgnoreCase(label, text) || (EqualsIgnoreCase(beside, text) && !fieldItems.HasSubitems(item)))
        return item;
    }
    const std::string shown = ItemLabels::MayBeShownOtherwise(name) ? fieldLabels.GetShownSingleLabel(stored) : "";
    if (!shown.empty() && EqualsIgnoreCase(shown, text)) return item;
    auto isSimilar = [&](std::string_view other) {
      return EqualsIgnoreCase(WithoutOuter(dividers, other), WithoutOuter(dividers, text));
    };
    if (similar == 0 && (isSimilar(name) || (!shown.empty() && isSimilar(shown)))) similar = item;
  }
  return similar;
}

uint32_t ReportFields::FindSecondEmptyItem(int field) {
  const FieldItems& fieldItems = GetItems(field);
  const uint32_t second = fieldItems.Find("-");
  if (second == 0 || fieldItems.Find("(empty)") == 0) return 0;
  const ItemLabels& fieldLabels = GetLabels(field);
  std::string buffer, secondBuffer;
  const bool isSame = fieldLabels.GetSearchText("(empty)", buffer) == fieldLabels.GetSearchText("-", secondBuffer);
  return isSame ? second : 0;
}
