/*
 * Builds a local database of 60,000 entries and checks that a search reads few rows when its
 * filter asks for something rare, and all of them otherwise. AddEntries writes rows straight into
 * the main table and then brings the other tables up to date. Find runs a filter and reports both
 * how much there was to read and how many entries passed. The test then adds as many entries again
 * and removes some, since the saving has to survive both.
 */
#include <gmock/gmock.h>

#include "database/database.h"
#include "database/upkeep.h"
#include "reports/data_removal.h"
#include "reports/entry_search.h"
#include "support/test_context.h"
#include "support/test_profile.h"

namespace {

// Log entries with a page that is nearly everywhere, and one that is rare.
struct IndexedRowsTest : testing::Test, TestContext {
  IndexedRowsTest() {
    installation.Write("sql_keywords.cfg", "sql_keywords = { }\n");
    SetUpTestProfile(ctx, {{"log.fields.page.type", "page"},
                           {"log.fields.page.hierarchy_dividers", "/"},
                           {"log.fields.host.type", "host"},
                           {"database.fields.page.log_field", "page"},
                           {"database.fields.host.log_field", "host"},
                           {"database.fields.hits.type", "int"},
                           {"database.options.server.type", "internal"}});
    SQLDatabase::Create(GetCurrentProfile(ctx));
    AddEntries(numRows);
  }

  // Can be called again: new rows follow those already there, and the pattern goes on because it
  // depends on the row number alone.
  void AddEntries(rownum_t count) {
    ConfigNode* info = GetCurrentProfile(ctx).GetDatabaseInfo().GetNode();
    SetNodeBool(info, "initial_build_done", true);
    GetCurrentProfile(ctx).GetDatabaseInfo().Write();
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadWrite);
    auto table = OpenLocalFileTable(database.GetFiles(), "main_table", false);
    const auto getItem = [&](const char* field, const char* text) {
      return database.AddItem(database.GetFields().FindField(field), text);
    };
    const uint32_t often = getItem("page", "/often"), rare = getItem("page", "/rare/a");
    const uint32_t host = getItem("host", "10.0.0.1"), other = getItem("host", "10.0.0.2");
    const rownum_t first = table->GetNumRows();
    for (rownum_t row = first; row < first + count; row++) {
      // Of the first 60,000 rows, 0, 1, 20000, 20001, 40000 and 40001 get the rare page; 1, 20001
      // and 40001 also get the other host. Odd rows have one hit.
      const bool isRare = row % 20'000 < 2;
      table->SetIntCell(row, table->GetColumnNumber("loadorder"), static_cast<int64_t>(row) + 1);
      table->SetIntCell(row, table->GetColumnNumber("page"), isRare ? rare : often);
      table->SetIntCell(row, table->GetColumnNumber("host"), row % 20'000 == 1 ? other : host);
      table->SetIntCell(row, table->GetColumnNumber("hits"), static_cast<int64_t>(row % 2));
    }
    table->Close();
    database.GetFiles().SaveItems();
    // This is the total after the call, 120,000 the second time, and not the number of rows added.
    database.SetExtent({first + count, 0, 0});
    GetCurrentProfile(ctx).GetDatabaseInfo().Write();
    UpdateAllTables(database);
  }

  // "by index" or "all", and how many entries pass.
  std::string Find(const std::string& filter) {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
    const FoundEntries found = FindEntries(database, {.filters = filter}, {});
    const rownum_t allRows = found.source.table->GetNumRows();
    rownum_t rowsToRead = 0;
    // A range may end beyond the table, so its end is cut to the number of rows before counting.
    for (const RowRange& range : found.source.ranges) rowsToRead += std::min(range.end, allRows) - range.first;
    // Judged by the rows left to read: fewer than 6,000 of 60,000 count as found by index.
    return (rowsToRead < allRows / 10 ? "by index " : "all ") + std::to_string(found.rows.size());
  }

  static constexpr rownum_t numRows = 60'000;
};

TEST_F(IndexedRowsTest, SaveReadingWhereAFilterAsksForWhatIsRare) {
  // With "or", one frequent half is enough to make all rows necessary: the rare page or hits > 0
  // passes the 30,000 odd rows and the rare rows 0, 20000 and 40000, which makes 30003.
  const struct {
    const char* filter;
    const char* found;
  } cases[] = {
      {"page within '/rare/'", "by index 6"},
      {"page within '/often'", "all 59994"},
      {"not (page within '/often')", "by index 6"},
      {"page within '/rare/' and host within '10.0.0.1'", "by index 3"},
      {"page within '/often' and host within '10.0.0.2'", "by index 0"},
      {"page within '/rare/' or host within '10.0.0.2'", "by index 6"},
      {"page within '/rare/' or hits > 0", "all 30003"},
      {"not (page within '/rare/' and hits > 0)", "all 59997"},
  };
  for (const auto& c : cases) EXPECT_EQ(Find(c.filter), c.found) << c.filter;

  AddEntries(numRows);
  EXPECT_EQ(Find("page within '/rare/'"), "by index 12");
  {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadWrite);
    RemoveDatabaseData(database, {.filters = "host within '10.0.0.2'"});
    UpdateAllTables(database);
  }
  EXPECT_EQ(Find("page within '/rare/'"), "by index 6");
}

}  // namespace
