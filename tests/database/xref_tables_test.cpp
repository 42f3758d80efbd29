/*
 * Checks that the xref table holds the right totals for each pair of page and day on all their
 * levels, also when updates are killed. AddLine writes a row to the main table and adds the same
 * line to `expected`. Update then brings the hierarchies and the xref table up to date, and
 * ReadTotals reads the table back for comparison. The main table must be closed and opened again
 * between adding lines and updating.
 */
#include "database/xref_tables.h"

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

#include "database/database_settings.h"
#include "database/hierarchies.h"
#include "database/table_access.h"
#include "engine/items/database_files.h"
#include "engine/items/integer_lists.h"
#include "support/killed_run.h"
#include "support/test_context.h"
#include "support/test_profile.h"

namespace {

struct Total {
  int64_t hits = 0, entries = 0;
  double size = 0;
  std::set<int32_t> visitors;
  bool operator==(const Total&) const = default;
};
using Totals = std::map<std::pair<std::string, std::string>, Total>;  // by page and day

struct XrefTablesTest : testing::Test, TestContext {
  XrefTablesTest() {
    SetUpTestProfile(ctx, {{"log.fields.page.type", "page"},
                           {"log.fields.page.hierarchy_dividers", "/?"},
                           {"log.fields.date_time.type", "date_time"},
                           {"log.fields.hostname.type", "host"},
                           {"database.fields.page.log_field", "page"},
                           {"database.fields.page.suppress_bottom", "9"},
                           {"database.fields.date_time.log_field", "date_time"},
                           {"database.fields.date_time.suppress_bottom", "3"},
                           {"database.fields.visitors.type", "unique"},
                           {"database.fields.visitors.log_field", "hostname"}});
    files.emplace(GetDatabaseSettings(GetCurrentProfile(ctx)), DatabaseFiles::ReadWrite);
    // AddLine sets the cells by position, so it depends on this order.
    const TableSchema schema = {MakeColumn("page", "database_itemnum", "page"),
                                MakeColumn("bottomleveldate", "database_itemnum", "date_time"),
                                MakeColumn("hits", "int8"),
                                MakeColumn("size", "float"),
                                MakeColumn("visitors", "database_itemnum", "visitors"),
                                MakeColumn("loadorder", "int64")};
    mainTable = NewLocalFileTable(*files, schema, "main_table");
  }

  const ItemLevels& Levels(const char* field) {
    return GetDatabaseFieldSet(ctx).GetField(files->FindField(field)).GetLevels();
  }
  ItemNums& Items(const char* field) { return files->GetItems(files->FindField(field)); }
  // Adds the items above first, from the empty one at the top down, so an item has its whole path
  // in the list before it gets a number itself.
  uint32_t AddItem(const char* field, const std::string& item) {
    if (!item.empty()) AddItem(field, Levels(field).GetItemAbove(item));
    return Items(field).GetNumFromItem(item, true);
  }

  void AddLine(const std::string& page, const std::string& time, double size, int visitor) {
    std::string storedPage = Levels("page").GetStoredItem(page), day = Levels("date_time").GetStoredItem(time);
    rownum_t row = mainTable->GetNumRows();
    mainTable->SetIntCell(row, 0, AddItem("page", storedPage));
    mainTable->SetIntCell(row, 1, AddItem("date_time", day));
    // Two hits for one entry, so a sum of hits cannot be mistaken for a count of entries.
    mainTable->SetIntCell(row, 2, 2);
    mainTable->SetFloatCell(row, 3, size);
    mainTable->SetIntCell(row, 4, visitor);
    mainTable->SetIntCell(row, 5, static_cast<int64_t>(row) + 1);
    // A line counts for every pair of a page level and a day level: three levels of one and two of
    // the other make six totals. The loops end with a break after the adding, because the empty
    // item at the top has a total too.
    for (std::string upPage = storedPage;; upPage = Levels("page").GetItemAbove(upPage)) {
      for (std::string upDay = day;; upDay = Levels("date_time").GetItemAbove(upDay)) {
        Total& total = expected[{upPage, upDay}];
        total.hits += 2;
        total.entries++;
        total.size += size;
        total.visitors.insert(visitor);
        if (upDay.empty()) break;
      }
      if (upPage.empty()) break;
    }
  }

  void Update() {
    // The hierarchies come first, since the xref table finds the levels in the "pagesubitem" and
    // "date_timesubitem" tables written here.
    for (const std::string field : {"page", "date_time"}) {
      UpdateHierarchy(*files, {.field = files->FindField(field),
                               .levels = Levels(field.c_str()),
                               .subitems = field + "subitem",
                               .bottomLevelItems = field + "bottomlevelitem",
                               .markName = field + ".cfg"});
    }
    UpdateXrefTables(*files, {xref});
  }

  // A pair may have several rows, as updates can add rows before they are merged. Numbers are
  // therefore added up and visitors joined in a set, where a visitor found in two rows counts
  // once.
  Totals ReadTotals() {
    Totals totals;
    auto table = OpenLocalFileTable(*files, "xref0", true);
    numXrefRows = table->GetNumRows();
    for (rownum_t row = 0; row < numXrefRows; row++) {
      Total& total = totals[{Items("page").GetItemFromNum(table->GetIntCell(row, 0)),
                             Items("date_time").GetItemFromNum(table->GetIntCell(row, 1))}];
      total.hits += table->GetIntCell(row, 2);
      total.entries += table->GetIntCell(row, 5);
      total.size += table->GetFloatCell(row, 3);
      // The cell holds only the number of a list; the visitors are in the lists of the column.
      IntegerLists& lists = table->GetSetColumnIntegerLists(4);
      IntegerLists::Cursor cursor;
      int32_t visitor = lists.GetFirst(table->GetSetCellListNum(row, 4), cursor);
      for (; visitor != IntegerLists::endOfList; visitor = lists.GetNext(cursor)) total.visitors.insert(visitor);
    }
    return totals;
  }

  std::optional<DatabaseFiles> files;
  std::unique_ptr<LocalFileTable> mainTable;
  // ReadTotals relies on the order of these columns. The last one is counted, not summed, so the
  // ascending load orders yield the number of entries.
  XrefTable xref{.name = "xref0",
                 .markName = "0.cfg",
                 .columns = {{"page", "page", Aggregation::None, true, "pagesubitem"},
                             {"bottomleveldate", "date_time", Aggregation::None, true, "date_timesubitem"},
                             {"hits", "", Aggregation::IntSum},
                             {"size", "", Aggregation::Sum},
                             {"visitors", "visitors", Aggregation::Unique},
                             {"loadorder", "", Aggregation::Count}}};
  Totals expected;
  rownum_t numXrefRows = 0;
};

TEST_F(XrefTablesTest, AddUpWhatTheLogHasWheneverAnUpdateIsKilled) {
  std::mt19937 random(1);
  const char* pages[] = {"/", "/a.html", "/docs/", "/docs/a/b.html", "/docs/a/c.html?x=1", "/docs/b/", "(empty)"};
  rownum_t mostRows = 0;
  int merges = 0;
  // 45 rounds of 40 lines each. A larger `moment` lets the first update get further before it is
  // killed.
  for (int moment = 0; moment < 400; moment += 9) {
    for (int line = 0; line < 40; line++) {
      std::string day = std::to_string(10 + random() % 15);
      // Sizes are whole numbers, so their sums are exact and the totals can be compared with ==.
      AddLine(pages[random() % std::size(pages)], day + "/Mar/2024 14:33:09", random() % 1000, 1 + random() % 90);
    }
    const rownum_t rowsBefore = numXrefRows;
    mainTable->Close();
    mainTable = OpenLocalFileTable(*files, "main_table", false);
    RunUntilCall(moment, [&] { Update(); });
    // Has to finish what the killed update began without counting any line twice; if that one got
    // to its end, there is nothing left to add.
    Update();
    EXPECT_EQ(ReadTotals(), expected) << moment;
    // Lines are only ever added, so fewer rows than after the last round mean that rows of the
    // same pair were merged.
    merges += numXrefRows < rowsBefore;
    mostRows = std::max(mostRows, numXrefRows);
  }
  // The table does not grow with the number of updates.
  EXPECT_GT(merges, 1);
  EXPECT_LT(mostRows, 2 * expected.size() + 1500);

  // Other fields make another table.
  xref.hasLevels = false;
  Update();
  EXPECT_EQ(ReadTotals().count({"", ""}), 0);
}

// Many totals are written in parts, which have some folders each; one of these is too large for a part.
TEST_F(XrefTablesTest, AddUpManyPagesInLargeAndSmallFolders) {
  // Every line has a page of its own. Of these, 3125 go to five small folders and 21,875 to the
  // nine below /docs/, on three days from 10 to 12 March.
  for (int line = 0; line < 25'000; line++) {
    const std::string folder =
        line % 8 == 0 ? "/" + std::to_string(line % 5) + "/" : "/docs/" + std::to_string(line % 9) + "/";
    AddLine(folder + std::to_string(line) + ".html", std::to_string(10 + line / 10'000) + "/Mar/2024 14:33:09",
            line % 1000, 1 + line % 90);
  }
  // The first three are folders that contain pages from above, so the same item has lines of its
  // own as well as totals from below.
  for (const char* page : {"/", "/docs/", "/docs/3/", "(empty)"}) AddLine(page, "11/Mar/2024 14:33:09", 5, 7);
  mainTable->Close();
  mainTable = OpenLocalFileTable(*files, "main_table", false);
  Update();
  EXPECT_TRUE(ReadTotals() == expected);
}

}  // namespace
