#include "database/upkeep.h"

#include "config/sql_names.h"
#include "database/derived_tables.h"
#include "database/field_indices.h"
#include "database/server/server_tables.h"

void UpdateAllTables(RunContext& ctx, SQLDatabase& database) {
  UpdateDerivedTables(ctx, database);
  UpdateServerTables(ctx, database);
  UpdateFieldIndices(ctx, database);
}

std::vector<std::string> GetUpkeepSteps(const Profile& profile) {
  std::vector<std::string> steps = GetDerivedTableSteps();
  if (GetSQLServerType(profile) != SQLServerType::Internal) steps.push_back(serverTablesStep);
  if (HasFieldIndices(profile)) steps.push_back(indexingStep);
  return steps;
}
