/*
 * Runs the work that follows a change of the entries in a fixed order: derived tables, server
 * tables, indices. The list of progress steps keeps the same order.
 */
#include "database/upkeep.h"

#include "config/sql_names.h"
#include "database/derived_tables.h"
#include "database/field_indices.h"
#include "database/server/server_tables.h"

void UpdateAllTables(SQLDatabase& database) {
  UpdateDerivedTables(database);
  WithWholeTables(database, [&] { UpdateServerTables(database); });
  UpdateFieldIndices(database);
}

// The server step is missing with the internal server, and the indexing step where the profile has
// no field indices.
std::vector<std::string> GetUpkeepSteps(const Profile& profile) {
  std::vector<std::string> steps = GetDerivedTableSteps();
  if (GetSQLServerType(profile) != SQLServerType::Internal) steps.push_back(serverTablesStep);
  if (HasFieldIndices(profile)) steps.push_back(indexingStep);
  return steps;
}
