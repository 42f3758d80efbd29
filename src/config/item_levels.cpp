/*
 * Splits the items of a database field into levels and cuts them to those that the field keeps.
 * The constructor settles the kind: dates are blanked part by part, hierarchies are cut at their
 * dividers, flat items have no levels. GetStoredItem gives the item to store, GetItemAbove goes up
 * from an item one level at a time until it returns "", and IsBottomLevelItem tells where the way
 * down ends. All of them share the range from top to bottom, counted from 1.
 */
#include "config/item_levels.h"

#include <algorithm>

#include "base/ip_address.h"
#include "config/database_fields.h"
#include "config/log_fields.h"

namespace {

// Year, month, day, hour, minute, second: the parts of a date and time from the highest level down.
constexpr std::string_view noDate = "__/___/____ __:__:__";
struct DatePart {
  size_t start, length;
};
// In "05/Mar/2024 13:45:10" the year stands at 7, the month at 3 and the day at 0.
constexpr DatePart dateParts[] = {{7, 4}, {3, 3}, {0, 2}, {12, 2}, {15, 2}, {18, 2}};

// Looks at length and separators only, so dates with blanked parts pass too.
bool IsDate(std::string_view item) {
  return item.size() == noDate.size() && item[2] == '/' && item[6] == '/' && item[14] == ':' && item[17] == ':';
}

int CountDateLevels(std::string_view date) {
  // A part counts unless it begins with an underscore: "__/Mar/2024 __:__:__" has 2 levels.
  return static_cast<int>(std::ranges::count_if(dateParts, [&](DatePart part) { return date[part.start] != '_'; }));
}

std::string CutDate(std::string_view date, int level) {
  std::string cut(noDate);
  // Level 2 of "05/Mar/2024 13:45:10" gives "__/Mar/2024 __:__:__"; a level above 6 gives the
  // whole date.
  for (int i = 0; i < std::min<int>(level, std::size(dateParts)); i++) {
    cut.replace(dateParts[i].start, dateParts[i].length, date.substr(dateParts[i].start, dateParts[i].length));
  }
  return cut;
}

}  // namespace

// Two suppressed levels at the top make level 3 the first one, and bottom is never less than top.
ItemLevels::ItemLevels(const DatabaseFieldDef& field, const LogFieldDef& logField)
    : isHost(logField.GetType() == LogFieldType::Host),
      leftToRight(logField.IsLeftToRight()),
      top(std::max(field.GetSuppressTop(), 0) + 1),
      bottom(std::max(field.GetSuppressBottom(), top)),
      keepsWholeValues(field.GetAlwaysIncludeBottomLevelItems()) {
  const std::string_view known = logField.GetHierarchyDividers();
  // The last known divider is repeated to the end of the array, so that no place stays unset.
  for (size_t i = 0; i < dividers.size() && !known.empty(); i++) dividers[i] = known[std::min(i, known.size() - 1)];
  if (field.GetType() != DatabaseFieldType::String) return;
  switch (logField.GetType()) {
    case LogFieldType::DateTime:
      kind = Kind::Date;
      break;
    case LogFieldType::Page:
    case LogFieldType::Url:
    case LogFieldType::Host:
    case LogFieldType::Hierarchical:
      if (!known.empty()) kind = Kind::Hierarchy;
      break;
    default:
      break;
  }
}

bool ItemLevels::IsFlat(std::string_view item) const {
  // The dots of a numeric address are not the levels of a domain name, so it stays whole.
  return kind == Kind::Flat || (kind == Kind::Date ? !IsDate(item) : isHost && IsNumericIPAddress(item));
}

bool ItemLevels::EndsWithDivider(std::string_view item) const {
  return !item.empty() && IsDivider(leftToRight ? item.back() : item.front());
}

// The length of the level below the one with this length. One divider several times in a row counts once, and those at
// the beginning belong to the first level.
size_t ItemLevels::GetNextLevel(std::string_view item, size_t length) const {
  auto at = [&](size_t i) { return leftToRight ? item[i] : item[item.size() - 1 - i]; };
  if (length == 0) {
    while (length < item.size() && IsDivider(at(length))) length++;
  }
  while (length < item.size() && !IsDivider(at(length))) length++;
  for (size_t first = length; length < item.size() && at(length) == at(first);) length++;
  return length;
}

int ItemLevels::CountLevels(std::string_view item) const {
  int count = 0;
  for (size_t length = 0; length < item.size(); count++) length = GetNextLevel(item, length);
  return count;
}

std::string_view ItemLevels::CutToLevel(std::string_view item, int level) const {
  size_t length = 0;
  for (int i = 0; i < level && length < item.size(); i++) length = GetNextLevel(item, length);
  return Cut(item, length);
}

std::string_view ItemLevels::Cut(std::string_view item, size_t length) const {
  return leftToRight ? item.substr(0, length) : item.substr(item.size() - length);
}

std::string ItemLevels::GetStoredItem(std::string_view value) const {
  if (IsFlat(value)) return std::string(value);
  if (kind == Kind::Date) return CutDate(value, bottom);
  // An item that is stored never has others below it.
  constexpr std::string_view nothing = "{default}";
  std::string item(value);
  // "/docs/" becomes "/docs/{default}", which keeps the page apart from the level "/docs/" above
  // it. This comes before the cut: with bottom 1 the result is "/docs/" again.
  if (EndsWithDivider(item)) item.insert(leftToRight ? item.size() : 0, nothing);
  return keepsWholeValues ? item : std::string(CutToLevel(item, bottom));
}

std::string ItemLevels::GetItemAbove(std::string_view item) const {
  if (IsFlat(item)) return "";
  if (kind == Kind::Date) {
    const int above = std::min(CountDateLevels(item) - 1, bottom);
    return above < top ? "" : CutDate(item, above);
  }
  // Ends as the number of levels less one, but at most bottom. "/a/b" has two levels, so the
  // result is "/a/". With bottom 1, a whole value "/a/b/c" goes straight to "/a/".
  int above = -1;
  size_t lengthAbove = 0;
  for (size_t length = 0; length < item.size() && above < bottom; length = GetNextLevel(item, length)) {
    above++;
    lengthAbove = length;
  }
  return above < top ? "" : std::string(Cut(item, lengthAbove));
}

bool ItemLevels::IsBottomLevelItem(std::string_view item) const {
  if (item.empty()) return false;
  if (IsFlat(item)) return true;
  if (kind == Kind::Date) return CountDateLevels(item) >= std::min<int>(bottom, std::size(dateParts));
  // A divider at the end means that items lie below, unless values are cut at bottom and this one
  // has reached it.
  return !EndsWithDivider(item) || (!keepsWholeValues && CountLevels(item) == bottom);
}
