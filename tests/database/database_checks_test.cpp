/*
 * Damages item numbers in a small database and expects the checks to find them, repair them and
 * then find nothing more. The constructor of the fixture writes the main table and its items but
 * leaves the derived tables to Update or to a repairing Check. Each helper opens the database
 * anew, so a step sees what the one before it left in the files. A last test reads the printed
 * statistics.
 */
#include "database/database_checks.h"

#include <gmock/gmock.h>

#include <regex>
#include <sstream>

#include "base/files.h"
#include "database/database.h"
#include "database/database_statistics.h"
#include "database/upkeep.h"
#include "support/error_of.h"
#include "support/test_context.h"
#include "support/test_profile.h"

using testing::HasSubstr;

namespace {

struct DatabaseChecksTest : testing::Test, TestContext {
  DatabaseChecksTest() {
    installation.Write("sql_keywords.cfg", "sql_keywords = { }\n");
    SetUpTestProfile(ctx, {{"log.fields.page.type", "page"},
                           {"database.fields.page.log_field", "page"},
                           {"database.fields.hits.type", "int"},
                           {"database.options.server.type", "internal"},
                           {"database.cross_reference_groups.by_page.fields.page", ""},
                           {"database.cross_reference_groups.by_page.fields.hits", ""}});
    Profile& profile = GetCurrentProfile(ctx);
    auto database = SQLDatabase::Create(profile);
    auto table = OpenLocalFileTable(database->GetFiles(), "main_table", false);
    for (rownum_t row = 0; row < numRows; row++) {
      // The first column counts from 1 while rows count from 0. All rows get the same page and one
      // hit, so hits equal rows in the counts below.
      table->SetIntCell(row, 0, static_cast<int64_t>(row) + 1);
      table->SetIntCell(row, pageColumn, database->AddItem(0, "/a"));
      table->SetIntCell(row, pageColumn + 1, 1);
    }
    table->Close();
    database->GetFiles().SaveItems();
    database->SetExtent({numRows, 0, 0});
    SetNodeBool(profile.GetDatabaseInfo().GetNode(), "initial_build_done", true);
    profile.GetDatabaseInfo().Write();
  }

  // Overwrites a single cell without looking whether the item exists. The table may be a derived
  // one too, but then it has to be built already.
  void Damage(const std::string& table, rownum_t row, colnum_t column, int64_t itemnum) {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadWrite);
    auto damaged = OpenLocalFileTable(database.GetFiles(), table, false);
    damaged->SetIntCell(row, column, itemnum);
    damaged->Close();
  }
  void Update() {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadWrite);
    UpdateAllTables(database);
  }
  std::string Check(bool repairs, const std::function<void(const DatabaseCheck&)>& check) {
    std::ostringstream out;
    SQLDatabase database(GetCurrentProfile(ctx), repairs ? DatabaseFiles::ReadWrite : DatabaseFiles::ReadOnly);
    check({database, repairs, out});
    // A repair changes tables from which others are derived, so these are brought up to date
    // before the database is closed.
    if (repairs) UpdateAllTables(database);
    return out.str();
  }
  std::string CountHits(const std::string& page) {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
    auto hits = database.Query("select sum(hits) from main_table where page = '" + page + "'");
    return hits->GetNumRows() == 0 ? "" : hits->GetCellText(0, 0, ItemsAs::Numbers);
  }

  static constexpr rownum_t numRows = 100;
  static constexpr colnum_t pageColumn = 1;
};

TEST_F(DatabaseChecksTest, FindAndRepairItemsThatDoNotExist) {
  Damage("main_table", 57, pageColumn, 99);
  Damage("main_table", 58, pageColumn, 99);
  // The cast yields -294,967,296, so this tests a negative item number, besides the one that is
  // merely too high.
  Damage("main_table", 60, pageColumn, static_cast<int32_t>(4'000'000'000));
  // An update has to stop at damaged entries instead of deriving tables from them.
  EXPECT_THAT(ErrorOf([&] { Update(); }), HasSubstr("ERROR_ENTRIES_DAMAGED"));

  const std::string found = Check(false, CheckMainTable);
  EXPECT_THAT(found, HasSubstr("segment 0, row 57; itemnum=99 but numitem=2, for the page field\n"));
  EXPECT_THAT(found, HasSubstr("100 rows checked\n!!! 3 errors found\n"));
  Check(true, CheckMainTable);
  EXPECT_THAT(Check(false, CheckMainTable), HasSubstr("checked\n0 errors found\n"));
  // Rows 57 and 58 keep their number 99, which gets an item with a made-up name. The negative
  // number of row 60 becomes the empty item, and the other 97 rows are untouched.
  EXPECT_EQ(CountHits("item#99") + " " + CountHits("(empty)") + " " + CountHits("/a"), "2 1 97");
  const std::string items = GetCurrentProfile(ctx).GetMainDirectory() + "items/page/";
  // Had the repair made room for an item number of four billion, this file would take gigabytes.
  EXPECT_LT(GetFileSize(items + "offsets_by_num"), 100'000);

  // The new item 99 leaves a gap behind item 2: the numbers 3 to 98 have no item, which makes 96
  // errors.
  EXPECT_THAT(Check(true, [](auto& check) { CheckItems(check, "page"); }), HasSubstr("found 96 errors\n"));
  EXPECT_THAT(Check(false, [](auto& check) { CheckItems(check, "page"); }), HasSubstr("found 0 errors\n"));

  const auto checkXrefs = [](const DatabaseCheck& check) { CheckXrefTables(check, ""); };
  // Damages the derived table alone, with a number above 99, the highest item so far. The repair
  // adds an item for it, as it did for the main table.
  Damage("xref0", 0, 0, 150);
  EXPECT_THAT(Check(false, checkXrefs), HasSubstr("xref table (0: page), segment 0, slot 0; itemnum=150"));
  EXPECT_THAT(Check(true, checkXrefs), HasSubstr("REPAIRED: NOW itemnum 150 is 'item#150'\n"));
  EXPECT_THAT(Check(false, checkXrefs), HasSubstr("checked\n0 errors found\n"));
}

TEST_F(DatabaseChecksTest, StatisticsAreNamesAndValues) {
  // The fixture has not built the index whose size is expected below.
  Update();
  SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
  std::stringstream out;
  PrintDatabaseStatistics(database, out);
  EXPECT_THAT(out.str(), HasSubstr("\nmain_table.segment0.num_rows = 100\n"));
  EXPECT_THAT(out.str(), HasSubstr("\nmain_table.segment0.index.page.bytes_used = "));
  std::string line;
  // Takes the title off the stream, so that the loop sees just the lines that must have exactly
  // one equals sign.
  std::getline(out, line);
  EXPECT_EQ(line, "Database statistics for 'test");
  while (std::getline(out, line)) EXPECT_TRUE(std::regex_match(line, std::regex("[^=]+ = [^=]+"))) << line;
}

}  // namespace
