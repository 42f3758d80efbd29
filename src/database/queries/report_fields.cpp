/*
 * Reads the items and labels of a field when they are first asked for and keeps them by field
 * number, so that later calls answer from the maps. Nothing here drops what is kept.
 */
#include "database/queries/report_fields.h"

#include "fields/database_fields.h"
#include "fields/log_fields.h"

const FieldItems& ReportFields::GetItems(int field) {
  auto found = items.find(field);
  return found != items.end() ? found->second : items.emplace(field, readItems(field)).first->second;
}

const ItemLabels& ReportFields::GetLabels(int field) {
  auto found = labels.find(field);
  if (found != labels.end()) return found->second;
  const DatabaseFieldDef& definition = fields.GetField(field);
  const LogFieldDef& logField = logFields.GetField(definition.GetLogFieldNum(ctx));
  return labels.emplace(field, ItemLabels(ctx, definition, logField)).first->second;
}
