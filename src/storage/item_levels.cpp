/*
 * Tells single items from whole levels of a hierarchy by the character at their open end.
 */
#include "storage/item_levels.h"

#include "fields/database_fields.h"
#include "fields/log_fields.h"

bool IsBottomLevelItem(RunContext& ctx, int databaseField, std::string_view item) {
  const LogFieldDef& field = *GetLogFieldDef(ctx, GetDatabaseFieldDef(ctx, databaseField)->GetLogFieldNum(ctx));
  if (field.GetType() == LogFieldType::DateTime) return !item.starts_with('_');  // "__/Mar/2024 __:__:__" is a month
  if (item.empty()) return false;
  if (field.GetType() == LogFieldType::Flat) return true;
  std::string_view dividers = std::string_view(field.GetHierarchyDividers()).substr(0, 3);
  // Left to right, "/a/" ends with a divider and is a level; otherwise the divider stands in
  // front, as in ".com".
  return dividers.find(field.IsLeftToRight() ? item.back() : item.front()) == dividers.npos;
}
