/*
 * Gives each test a fresh database in a scratch directory, with helpers to make, open and read
 * tables. The constructor sets the trash folder first and then opens the database from settings. A
 * test can change settings and call OpenDatabase again to work under other ones.
 */
#pragma once

#include <gtest/gtest.h>

#include <optional>
#include <string>
#include <vector>

#include "base/file_trees.h"
#include "engine/items/database_files.h"
#include "engine/tables/local_file_table.h"
#include "support/error_of.h"
#include "support/scratch_directory.h"

// A database with the fields "page", "date_time" and "hour_of_day".
struct TableFixture : testing::Test {
  using Columns = std::vector<std::pair<std::string, std::string>>;  // names and types

  TableFixture() {
    SetTrashFolder(directory + "DeleteMe");  // readers keep the files of tables that are gone
    OpenDatabase();
  }
  ~TableFixture() override { SetTrashFolder(""); }

  // Replaces an open database, so tables and references taken from the old one must not be used
  // afterwards.
  void OpenDatabase() { database.emplace(settings, DatabaseFiles::ReadWrite); }
  // Gives an item a number if it has none.
  uint32_t ItemNum(const char* field, std::string_view item) {
    return database->GetItems(database->FindField(field)).GetNumFromItem(item, true);
  }

  std::unique_ptr<LocalFileTable> NewTable(const Columns& columns, const char* name = "t") {
    TableSchema schema;
    for (auto& [column, type] : columns) {
      schema.push_back(MakeColumn(column, type));
      // Such a column takes its items from the field of the same name, so "page" needs no further
      // setting.
      if (type.ends_with("_itemnum")) schema.back().itemsField = column;
    }
    return NewLocalFileTable(*database, schema, name);
  }
  std::unique_ptr<LocalFileTable> Open(bool readOnly = true) { return OpenLocalFileTable(*database, "t", readOnly); }

  std::vector<int64_t> Column(LocalFileTable& table, colnum_t col) {
    std::vector<int64_t> cells;
    for (rownum_t row = 0; row < table.GetNumRows(); row++) cells.push_back(table.GetIntCell(row, col));
    return cells;
  }

  std::string TableFile(const char* name) { return directory + "Tables/t/" + name; }

  // Declared before settings and database: its path is needed to build the former, and it must
  // outlive the latter.
  ScratchDirectory directory{GetFastPlace()};
  const ItemRules rules = {.caseSensitive = false};
  DatabaseSettings settings = {
      .directory = directory.Path(),
      .fields = {{.name = "page", .rules = rules, .fieldOfItems = 0},
                 {.name = "date_time", .rules = rules, .order = StoredField::Order::Time, .fieldOfItems = 1},
                 {.name = "hour_of_day", .rules = rules, .order = StoredField::Order::Number, .fieldOfItems = 2}}};
  std::optional<DatabaseFiles> database;
};
