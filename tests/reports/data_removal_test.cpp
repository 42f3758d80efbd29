/*
 * Removes log entries from a small database and checks what is left, once for each database type
 * the tests are instantiated for. Build fills the main table by hand, Remove deletes by a filter
 * and brings the dependent tables up to date, and Count and ReadMine open the database anew to see
 * what was really stored. One test kills the removal at ever later system calls and accepts only
 * the state before or after it. The other renumbers the items and expects a table made by a query
 * to keep its texts.
 */
#include "reports/data_removal.h"

#include <gmock/gmock.h>

#include "database/database.h"
#include "database/derived_tables.h"
#include "database/server/server_tables.h"
#include "database/unused_items.h"
#include "database/upkeep.h"
#include "engine/tables/table_directory.h"
#include "engine/tables/table_info.h"
#include "reports/report_view.h"
#include "support/database_types.h"
#include "support/killed_run.h"
#include "support/test_context.h"
#include "support/test_profile.h"

namespace {

struct DataRemovalTest : testing::TestWithParam<const char*>, TestContext {
  DataRemovalTest() {
    installation.Write("sql_keywords.cfg", "sql_keywords = { }\n");
    SetUpTestProfile(ctx, {{"log.fields.page.type", "page"},
                           {"log.fields.page.hierarchy_dividers", "/"},
                           {"log.fields.date_time.type", "date_time"},
                           {"database.fields.date_time.suppress_bottom", "3"},
                           {"database.fields.page.log_field", "page"},
                           {"database.fields.hits.type", "int"},
                           {"database.cross_reference_groups.by_page.fields.page", ""},
                           {"database.cross_reference_groups.by_page.fields.hits", ""}});
    // The options have to be in the profile before Build creates the database from it.
    for (const auto& [option, value] : GetServerOptions(GetParam())) {
      SetNodeString(state.profile, "database.options.server." + option, value);
    }
  }

  // A second is a log entry, and each page has its share of them.
  void Build() {
    auto database = SQLDatabase::Create(GetCurrentProfile(ctx));
    auto table = OpenLocalFileTable(database->GetFiles(), "main_table", false);
    auto getItem = [&](const char* field, const std::string& text) {
      return database->GetItems(database->GetFields().FindField(field)).GetNumFromItem(text, true);
    };
    uint32_t day = 0;
    // Goes from the month down to the day, so that the last number, which stays in day, is that of
    // the bottom level.
    for (const char* level : {"__/___/2024 __:__:__", "__/Mar/2024 __:__:__", "01/Mar/2024 __:__:__"})
      day = getItem("date_time", level);
    const uint32_t pages[] = {getItem("page", "/0"), getItem("page", "/1"), getItem("page", "/2")};
    // Row 0 has load order 1, and row % 3 gives each of the three pages 100 of the 300 rows.
    for (rownum_t row = 0; row < numRows; row++) {
      table->SetIntCell(row, table->GetColumnNumber("loadorder"), static_cast<int64_t>(row) + 1);
      table->SetIntCell(row, table->GetColumnNumber("date_time"), firstTime + static_cast<int64_t>(row));
      table->SetIntCell(row, table->GetColumnNumber("bottomleveldate"), day);
      table->SetIntCell(row, table->GetColumnNumber("page"), pages[row % 3]);
      table->SetIntCell(row, table->GetColumnNumber("hits"), 1);
    }
    table->Close();
    database->GetFiles().SaveItems();
    database->SetExtent({numRows, firstTime, firstTime + numRows - 1});
    // No real build has run here, so its mark is set by hand, along with the extent above.
    SetNodeBool(database->GetProfile().GetDatabaseInfo().GetNode(), "initial_build_done", true);
    database->GetProfile().GetDatabaseInfo().Write();
    UpdateServerTables(*database);
  }
  void Remove(const std::string& filter) {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadWrite);
    RemoveDatabaseData(database, {.filters = filter});
    UpdateDerivedTables(database);
    UpdateServerTables(database);
  }
  void Query(const std::string& statement) {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadWrite);
    database.Query(statement);
  }
  // The table with a page, a set of pages and a number.
  std::string ReadMine() {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
    const auto table = OpenLocalFileTable(database.GetFiles(), "mine", true);
    ItemNums& pages = database.GetItems(database.GetFields().FindField("page"));
    std::string text;
    for (rownum_t row = 0; row < table->GetNumRows(); row++) {
      text += (row == 0 ? "" : ", ") + table->GetCellText(row, 0, ItemsAs::Texts) + " {";
      IntegerLists::Cursor cursor;
      IntegerLists& sets = table->GetSetColumnIntegerLists(1);
      int32_t page = sets.GetFirst(table->GetSetCellListNum(row, 1), cursor);
      // Members are joined without a divider, which is readable here because each set holds just
      // one page.
      for (; page != IntegerLists::endOfList; page = sets.GetNext(cursor)) text += pages.GetItemFromNum(page);
      text += "} " + table->GetCellText(row, 2, ItemsAs::Texts);
    }
    return text;
  }
  // Of all rows, and of the first page
  std::string Count() {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
    auto cell = [&](const char* query) { return std::to_string(database.Query(query)->GetIntCell(0, 0)); };
    return cell("select sum(hits) from main_table") + ' ' + cell("select max(loadorder) from main_table") + ' ' +
           cell("select sum(hits) from xref0 where page = 1") + ' ' +
           cell("select sum(hits) from xref0 where page = 2") + ' ' + std::to_string(database.GetNumRows()) + ' ' +
           std::to_string(database.GetExtent().firstTime - firstTime);
  }

  static constexpr rownum_t numRows = 300;
  static constexpr int64_t firstTime = 1'709'251'200;  // 1 March 2024
};

INSTANTIATE_FOR_DATABASE_TYPES(DataRemovalTest);

TEST_P(DataRemovalTest, LeavesAllOrTheRestWheneverItIsKilled) {
  // Page 1 is the root with all hits, and page 2 is /0 with 100. Without /0, 200 rows remain,
  // their load order ends at 200 again, and the first entry is one second later, because row 0
  // belonged to /0.
  const std::string all = "300 300 300 100 300 0", rest = "200 200 200 0 200 1";
  Build();
  EXPECT_EQ(Count(), all);
  bool isKilled = true;
  const int step = GetParam() == std::string("mysql") ? 140 : 7;  // a server takes its time
  // The kill comes later each time, until the removal finishes before it and RunUntilCall returns
  // false.
  for (int systemCall = 0; isKilled; systemCall += step) {
    isKilled = RunUntilCall(systemCall, [&] { Remove("page within '/0'"); });
    AwaitServer(GetParam());
    const std::string count = Count();
    // Both branches need the same matcher type, so a finished run is compared with rest twice.
    EXPECT_THAT(count, isKilled ? testing::AnyOf(all, rest) : testing::AnyOf(rest, rest)) << systemCall;
    // A killed run may have got as far as removing everything, and the next one needs something to
    // remove. If all rows are still there, the next run continues with the database just as the
    // killed one left it.
    if (count == rest && isKilled) Build();
  }
  // The last 60 seconds go, from 240 to 299. A third of them belonged to /0 and are gone already,
  // so 200 - 40 = 160 rows remain.
  Remove("date_time >= '01/Mar/2024 00:04:00'");
  EXPECT_EQ(Count(), "160 160 160 0 160 1");
}

// Texts have other numbers then.
TEST_P(DataRemovalTest, LeavesTablesThatPeopleHaveMade) {
  Build();
  Query("create table mine select page, set(page) as pages, sum(hits) as hits from main_table group by page");
  Query("create unique index by_page on mine (page)");
  {
    const std::string directory =
        GetTableDirectory(SQLDatabase(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly).GetFiles(), "mine");
    TableInfo info(directory, TableInfo::Change);
    // All three pages have 100 hits, so the rows contradict this unique index. It is put straight
    // into the table's description, and the updates below have to cope with it.
    info.indices.push_back({.name = "by_hits", .column = "hits", .isUnique = true});  // earlier versions let it pass
    info.Write();
  }
  const std::string mine = "/0 {/0} 100, /1 {/1} 100, /2 {/2} 100";
  EXPECT_EQ(ReadMine(), mine);
  // The second round starts from numbers that the first has already changed. The rows of /0 and /1
  // must stay in this table although the main table has lost these pages.
  for (const char* filter : {"page within '/0'", "page within '/1'"}) {
    {
      SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadWrite);
      RemoveDatabaseData(database, {.filters = filter});
    }
    ForgetUnusedItems(GetCurrentProfile(ctx));
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadWrite);
    UpdateAllTables(database);
    EXPECT_EQ(ReadMine(), mine);
  }
  // The row inserted below has 100 hits like the others, which this index would forbid.
  Query("drop index by_hits on mine");
  Query("delete from mine where page = '/2'");
  // Only /2 is left in the main table, so this adds the one row just deleted, and the unique index
  // on page still holds.
  Query("insert into mine select page, set(page), sum(hits) from main_table group by page");
  EXPECT_EQ(ReadMine(), mine);
}

}  // namespace
