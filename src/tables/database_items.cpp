/*
 * Holds the callbacks through which tables ask the database, and maps session fields to the fields
 * whose items they share.
 */
#include "tables/database_items.h"

#include "fields/database_fields.h"

DatabaseItems databaseItems;

int GetFieldOfItems(RunContext& ctx, int databaseField) {
  if (databaseField == -1) return -1;
  const DatabaseFieldNumbers& numbers = GetDatabaseFieldSet(ctx).Numbers();
  if (databaseField == numbers.ssessionUser) return numbers.sessionVisitorId;
  if (databaseField == numbers.ssessionPage) return numbers.sessionPage;
  // Without a sessionId field the column keeps its own items.
  if (databaseField == numbers.ssessionId && numbers.sessionId != -1) return numbers.sessionId;
  return databaseField;
}
