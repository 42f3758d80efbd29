/*
 * Builds the same database twice, with different step sizes of the follower, and expects the same
 * total from a derived table. BuildAndCount writes the rows itself and tells the follower how far
 * the file has grown. It then closes the table, records the extent, lets the follower finish and
 * has the derived tables updated before it queries one.
 */
#include "database/build_follower.h"

#include <gmock/gmock.h>

#include "base/threads.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "support/test_context.h"
#include "support/test_profile.h"

namespace {

// Builds a database of so many rows, each tenth with a new page, and returns the number of hits of a directory.
int64_t BuildAndCount(TestContext& test, uint64_t rowsOfStep) {
  RunContext& ctx = test.ctx;
  auto database = SQLDatabase::Create(GetCurrentProfile(ctx));
  BuildFollower follower(*database, rowsOfStep);
  auto table = OpenLocalFileTable(database->GetFiles(), "main_table", false);
  const colnum_t page = table->GetColumnNumber("page"), hits = table->GetColumnNumber("hits");
  ItemNums& pages = database->GetItems(database->GetFields().FindField("page"));
  // Added before the other pages to fix their numbers, as the query below relies on /docs/ being
  // item 2.
  for (const char* level : {"/docs/", "/other/"}) pages.GetNumFromItem(level, true);
  constexpr uint64_t numRows = 200'000;
  for (uint64_t row = 0; row < numRows; row++) {
    // Ten rows in a row share a number, so rows 0 to 9 use the pages /docs/0 and /other/0.
    std::string text = (row % 3 ? "/docs/" : "/other/") + std::to_string(row / 10);
    table->SetIntCell(row, page, pages.GetNumFromItem(text, true));
    table->SetIntCell(row, hits, 1);
    if (row % 1000 == 0) follower.ReachRow(table->GetNumRowsInFile());
  }
  table->Close();
  database->SetExtent({.numRows = numRows});
  database->GetProfile().GetDatabaseInfo().Write();
  follower.Finish();
  UpdateDerivedTables(*database);
  auto result = database->Query("select sum(hits) as hits from xref0 where page = 2 group by page");
  return result->GetIntCell(0, 0);
}

TEST(BuildFollower, LeavesTheTablesAsTheyAreWithoutIt) {
  EnableThreads();
  TestContext test;
  test.installation.Write("sql_keywords.cfg", "sql_keywords = { }\n");
  SetUpTestProfile(test.ctx, {{"log.fields.page.type", "page"},
                              {"log.fields.page.hierarchy_dividers", "/"},
                              {"database.fields.page.log_field", "page"},
                              {"database.fields.hits.type", "int"},
                              {"database.cross_reference_groups.by_page.fields.page", ""},
                              {"database.cross_reference_groups.by_page.fields.hits", ""}});
  // Of 200,000 rows, 66,667 have a number divisible by 3 and go to /other/, which leaves 133,333.
  // The rows do not reach a step of a million, but they make twenty steps of 10,000.
  EXPECT_EQ(BuildAndCount(test, 1'000'000), 133'333);
  EXPECT_EQ(BuildAndCount(test, 10'000), 133'333);
}

}  // namespace
