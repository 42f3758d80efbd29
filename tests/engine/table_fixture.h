#pragma once

#include <gtest/gtest.h>

#include <optional>
#include <string>
#include <vector>

#include "engine/items/database_files.h"
#include "engine/tables/local_file_table.h"
#include "support/error_of.h"
#include "support/test_context.h"
#include "support/test_profile.h"

// A database with the fields "page", "date_time" and "hour_of_day".
struct TableFixture : testing::Test, TestContext {
  using Columns = std::vector<std::pair<std::string, std::string>>;  // names and types

  TableFixture() {
    SetUpTestProfile(ctx, {{"log.fields.page.type", "page"},
                           {"log.fields.date_time.type", "date_time"},
                           {"log.fields.hour_of_day.type", "flat"},
                           {"database.fields.page.log_field", "page"},
                           {"database.fields.date_time.log_field", "date_time"},
                           {"database.fields.hour_of_day.log_field", "hour_of_day"}});
    OpenDatabase();
  }

  void OpenDatabase() { database.emplace(ctx, GetCurrentProfile(ctx), DatabaseFiles::ReadWrite); }
  // Gives an item a number if it has none.
  uint32_t ItemNum(const char* field, std::string_view item) {
    return database->GetItems(ctx, database->FindField(field)).GetNumFromItem(ctx, item, true);
  }

  std::unique_ptr<LocalFileTable> NewTable(const Columns& columns, const char* name = "t") {
    OwnedNode header(ctx, NewNode(ctx, nullptr, "columns"));
    for (auto& [column, type] : columns) {
      ConfigNode* node = AddSubnode(ctx, header.get(), column);
      SetNodeString(ctx, node, "table_field_type", type);
      if (type.ends_with("_itemnum")) SetNodeString(ctx, node, "database_field_name", column);
    }
    return NewLocalFileTable(ctx, *database, header.get(), name);
  }
  std::unique_ptr<LocalFileTable> Open(bool readOnly = true) {
    return OpenLocalFileTable(ctx, *database, "t", readOnly);
  }

  std::vector<int64_t> Column(LocalFileTable& table, colnum_t col) {
    std::vector<int64_t> cells;
    for (rownum_t row = 0; row < table.GetNumRows(); row++) cells.push_back(table.GetIntCell(ctx, row, col));
    return cells;
  }

  std::string TableFile(const char* name) { return installation + "Databases/test/main/Tables/t/" + name; }

  std::optional<DatabaseFiles> database;
};
