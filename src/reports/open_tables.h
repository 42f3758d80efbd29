#pragma once

#include <map>
#include <memory>
#include <string>

#include "config/config_node.h"
#include "engine/tables/local_file_table.h"

// The tables that scripts have open. A value of a script points to one of these and does not own it: a table lives
// until unload_table, or until the run ends.
struct OpenTables : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Builtins;

  Table* Add(std::shared_ptr<Table> table) {
    Table* added = table.get();
    tables[added] = std::move(table);
    return added;
  }

  std::map<Table*, std::shared_ptr<Table>> tables;
  std::map<const Table*, OwnedNode> headers;             // of those whose columns a script has asked for
  std::map<std::string, Table*, std::less<>> ofReports;  // by the names that scripts gave them; their files have others
};
