/*
 * Lets table tests run on local file tables without a database behind them. The constructor sets
 * up a profile and points the global item callbacks at lists in memory, one list per field. Tables
 * are then made from pairs of column name and type, opened again by name and read back column by
 * column.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "support/error_of.h"
#include "support/test_context.h"
#include "support/test_profile.h"
#include "tables/database_items.h"
#include "tables/local_file_table.h"

// A profile with the fields "page", "date_time" and "hour_of_day", whose items this fixture keeps in the place of a
// database.
struct TableFixture : testing::Test, TestContext {
  using Columns = std::vector<std::pair<std::string, std::string>>;  // names and types

  TableFixture() {
    SetUpTestProfile(ctx, {{"log.fields.page.type", "page"},
                           {"log.fields.date_time.type", "date_time"},
                           {"log.fields.hour_of_day.type", "flat"},
                           {"database.fields.page.log_field", "page"},
                           {"database.fields.date_time.log_field", "date_time"},
                           {"database.fields.hour_of_day.log_field", "hour_of_day"}});
    items.clear();
    // Item n stands at index n - 1, and a number past the end gives nullptr. The pointer holds
    // only until the field gets its next item, which may move the texts.
    databaseItems.getItemFromNum = [](RunContext&, int field, uint32_t itemnum) {
      return itemnum <= items[field].size() ? items[field][itemnum - 1].c_str() : nullptr;
    };
    // 0 means not found, as numbers start at 1: with "a" and "b" kept, "b" gives 1 + 1 = 2.
    databaseItems.findNumFromItem = [](RunContext&, int field, std::string_view item) {
      auto& texts = items[field];
      auto found = std::find(texts.begin(), texts.end(), item);
      return found == texts.end() ? 0 : static_cast<uint32_t>(found - texts.begin() + 1);
    };
    // Appends without a search, so a text given twice gets two numbers, of which the lookup above
    // finds the first.
    databaseItems.getNumFromItem = [](RunContext&, int field, std::string_view item) {
      items[field].emplace_back(item);
      return static_cast<uint32_t>(items[field].size());
    };
  }

  std::unique_ptr<LocalFileTable> NewTable(const Columns& columns, const char* name = "t") {
    ScopedNode header(ctx, NewNode(ctx, nullptr, "columns"));
    for (auto& [column, type] : columns) {
      ConfigNode* node = AddSubnode(ctx, header.get(), column);
      SetNodeString(ctx, node, "table_field_type", type);
      if (type.ends_with("_itemnum")) SetNodeString(ctx, node, "database_field_name", column);
    }
    return NewLocalFileTable(ctx, header.get(), name);
  }
  std::unique_ptr<LocalFileTable> Open(bool readOnly = true) { return OpenLocalFileTable(ctx, "t", readOnly); }

  std::vector<int64_t> Column(LocalFileTable& table, colnum_t col) {
    std::vector<int64_t> cells;
    for (rownum_t row = 0; row < table.GetNumRows(); row++) cells.push_back(table.GetIntCell(ctx, row, col));
    return cells;
  }

  std::string TableFile(const char* name) { return installation + "Databases/test/main/Tables/t/" + name; }

  // Static because the lambdas capture nothing; the constructor empties it for each test.
  static inline std::map<int, std::vector<std::string>> items;  // by field; item 1 is the first
};
