/*
 * Gives the table benchmarks a profile node "bench" whose two lists of fields are empty, and opens
 * database files for it. The constructor fills in the profile before it opens the files, because
 * the settings are read from it; NewTable then makes its tables in those files.
 */
#pragma once

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "config/config_node.h"
#include "config/database_info.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "context.h"
#include "database/database_settings.h"
#include "engine/items/database_files.h"
#include "engine/tables/local_file_table.h"

// A context for tables of a database without fields.
struct TableContext : BenchContext {
  TableContext() {
    state.profile = AddSubnode(state.profiles, "bench");
    SetNodeString(state.profile, "log.fields", "");
    SetNodeString(state.profile, "database.fields", "");
    files.emplace(GetDatabaseSettings(GetCurrentProfile(ctx)), DatabaseFiles::ReadWrite);
  }

  // The columns are names and types.
  std::unique_ptr<LocalFileTable> NewTable(const char* name, std::vector<std::pair<const char*, const char*>> columns) {
    TableSchema schema;
    for (auto& [column, type] : columns) schema.push_back(MakeColumn(column, type));
    return NewLocalFileTable(*files, schema, name);
  }

  // Optional because the files can be opened only in the constructor's body, once the profile is
  // set. NewTable dereferences it without a check.
  std::optional<DatabaseFiles> files;
};
