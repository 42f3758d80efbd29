/*
 * Checks that the tables of a profile on a MySQL server stay equal to the log and to the local
 * tables, whatever happens between two updates. AddLines() appends predictable lines to the log,
 * Load() does one whole update from the log through the local tables to the server, and
 * CheckTables() opens the database afresh and compares both sides. The counter of written lines
 * ties them together: it decides what the next line contains and, as a line counts one view, which
 * totals to expect. Set() between two calls changes the profile, and the next database that is
 * opened has to follow.
 */
#include "database/server/server_tables.h"

#include <algorithm>
#include <fstream>

#include "base/threads.h"
#include "database/derived_tables.h"
#include "database/server/row_upload.h"
#include "database/server/server_table.h"
#include "loading/database_loader.h"
#include "loading/log_reading.h"
#include "loading/log_run_fixture.h"
#include "reports/data_removal.h"
#include "reports/report_view.h"
#include "support/database_types.h"
#include "support/killed_run.h"

namespace {

// The tables of a profile on a database server.
class ServerTablesTest : public LogRunTest {
 protected:
  ServerTablesTest() {
    SetUpProfileWithSessions();
    for (const char* field : {"page", "views"}) {
      Set("database.cross_reference_groups.by_page.fields." + std::string(field), "");
    }
    for (const auto& [option, value] : GetServerOptions("mysql")) Set("database.options.server." + option, value);
  }

  void AddLines(int count) {
    std::ofstream file(directory + "a.log", std::ios::app);
    for (int i = 0; i < count; i++, lines++) {
      char time[20];
      snprintf(time, sizeof time, "%02d:%02d:00", lines / 60 % 24, lines % 60);
      file << "2024-03-0" << 1 + lines / 1440 << ' ' << time << " h" << lines * 7 % 9 << " /" << lines % 5 << "/"
           << lines / 3 << " 1\n";
    }
  }
  void Load(ReadMode mode) {
    DatabaseLoader loader(GetCurrentProfile(ctx), mode);
    LogReading reading(GetCurrentProfile(ctx), mode);
    bool goesOn = true;
    const LineCounts counts = ReadIntoDatabase(GetCurrentProfile(ctx), loader, reading, goesOn);
    // Finish() is for runs that read something. The two updates below run in any case, since a
    // killed update may have left tables behind although the log has no new lines.
    if (counts.lines > 0) loader.Finish();
    UpdateDerivedTables(loader.GetDatabase());
    UpdateServerTables(loader.GetDatabase());
  }

  // The rows of a table, on the server or here, in no order.
  static std::vector<std::string> Sort(std::vector<std::string> rows) {
    std::ranges::sort(rows);
    return rows;
  }
  // Brings the server's rows into the binary layout of the local table, so that both sides compare
  // byte by byte. The buffer starts as zeros, and bytes that ReadServerRow() leaves alone do not
  // differ by chance.
  std::vector<std::string> ReadServer(SQLDatabase& database, const std::string& name, LocalFileTable& table) {
    SQLConnection& server = database.ConnectToServer();
    auto result = server.Query("select * from " + server.GetTableName(name));
    std::vector<std::string> rows;
    while (result->FetchNextRow()) {
      std::string& row = rows.emplace_back(table.GetRowSize(), '\0');
      ReadServerRow(*result, GetServerColumns(table, server.GetServer()), table, row.data());
    }
    return Sort(rows);
  }
  std::vector<std::string> ReadHere(LocalFileTable& table) {
    const char* row = table.GetRows();
    std::vector<std::string> rows;
    // The length is given explicitly because a row may contain zero bytes, which must not end the
    // string.
    for (rownum_t i = 0; i < table.GetNumRows(); i++, row += table.GetRowSize())
      rows.emplace_back(row, table.GetRowSize());
    return Sort(rows);
  }
  // All entries are there once, and all other tables are as those here.
  void CheckTables(int64_t numEntries) {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
    SQLConnection& server = database.ConnectToServer();
    // The four numbers agree only if no entry is missing, doubled or skipped in the numbering:
    // entries 1, 2 and 4 would give 3, 3, 4 and 3.
    auto result =
        server.Query("select count(*), count(distinct loadorder), max(loadorder), sum(views) from main_table");
    // A failing ASSERT leaves only this function. A test that must not go on has to ask
    // HasFailure() itself.
    ASSERT_TRUE(result->FetchNextRow());
    for (size_t column = 0; column < 4; column++) EXPECT_EQ(result->GetInt(column), numEntries) << column;
    result.reset();
    for (const char* name : {"sessions", "pagesubitem", "pagebottomlevelitem", "hostsubitem", "hostbottomlevelitem",
                             "bottomleveldatebottomlevelitem"}) {
      auto table = OpenLocalFileTable(database.GetFiles(), name, true);
      // Compared as a truth value, so that a failure names the table and prints no binary rows.
      EXPECT_TRUE(ReadServer(database, name, *table) == ReadHere(*table)) << name;
    }
    // An entry without its row in sessions_join lowers this count, and one with two rows raises
    // it.
    result = server.Query("select count(*) from sessions_join s join main_table m on m.loadorder = s.loadorder");
    ASSERT_TRUE(result->FetchNextRow());
    EXPECT_EQ(result->GetInt(0), numEntries);
    // The assignment alone would destroy the old result only after the new query has run on the
    // same connection.
    result.reset();
    // Item numbers start at 1 and have no gaps, so the rows must match the local items one by one
    // and end together with them.
    result = server.Query("select itemnum, page from pageitemnum order by itemnum");
    ItemNums& pages = database.GetItems(database.GetFields().FindField("page"));
    for (uint32_t item = 1; item <= pages.GetNumItems(); item++) {
      ASSERT_TRUE(result->FetchNextRow());
      EXPECT_EQ(result->GetInt(0), item);
      EXPECT_EQ(result->GetText(1), pages.GetItemFromNum(item));
    }
    EXPECT_FALSE(result->FetchNextRow());
  }
  // Opens a database of its own for each statement, so it works with the settings and tables of
  // that moment.
  int64_t Query(const std::string& statement) {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
    return database.Query(statement)->GetIntCell(0, 0);
  }

  int lines = 0;
};

// The update is killed at system call 0, 151, 302 and so on, until one gets through alive. After
// each of them a single further Load() must put everything right.
TEST_F(ServerTablesTest, FollowTheLogWhereverAnUpdateIsKilled) {
  AddLines(200);
  Load(ReadMode::All);
  CheckTables(lines);
  bool isKilled = true;
  for (int systemCall = 0; isKilled; systemCall += 151) {
    AddLines(20);
    isKilled = RunUntilCall(systemCall, [&] { Load(ReadMode::New); });
    AwaitServer("mysql");
    // As 151 is odd, this holds in every second round. The repairing update then finds a line that
    // the killed one could not know; in the other rounds the log is unchanged.
    if (systemCall % 2) AddLines(1);
    Load(ReadMode::New);
    SCOPED_TRACE(systemCall);
    CheckTables(lines);
    EXPECT_EQ(Query("select sum(views) as n from xref0 where page = 1"), lines);
    if (HasFailure()) return;
  }
}

// Also by whoever only reads: he gets the log entries back from the server.
TEST_F(ServerTablesTest, FollowTheSettings) {
  AddLines(3000);
  Load(ReadMode::All);
  // A host's lines are 540 seconds apart, which the timeout in force here does not split: one
  // session for each of the nine hosts.
  EXPECT_EQ(Query("select sum(ssession_entrances) as n from sessions"), 9);
  Set("statistics.miscellaneous.session_timeout", "60");
  // Now 540 seconds exceed the timeout and each line is a session of its own. No Load() ran in
  // between, so opening the database has to bring the sessions up to date.
  EXPECT_EQ(Query("select sum(ssession_entrances) as n from sessions"), lines);
  AddLines(10);
  Load(ReadMode::New);
  CheckTables(lines);
}

TEST_F(ServerTablesTest, FollowARemovalOfDataThatAnUpdateFinishes) {
  Set("statistics.miscellaneous.session_timeout", "60");
  AddLines(100);
  Load(ReadMode::All);
  {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadWrite);
    // Pages below /0/ come from every fifth line, 20 of 100. The 80 that stay and the 40 added
    // later make 120, and CheckTables() also wants them numbered up to 120 without gaps.
    EXPECT_EQ(RemoveDatabaseData(database, {.filters = "page within '/0/'"}), 20u);
  }
  AddLines(40);
  Load(ReadMode::New);
  CheckTables(120);
}

TEST_F(ServerTablesTest, GetRowsThroughSeveralConnectionsWhileOthersAreAdded) {
  AddLines(3000);
  Load(ReadMode::All);
  EnableThreads();
  SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadWrite);
  EXPECT_EQ(Query("select count(loadorder) as n from main_table"), 3000);  // brings them here
  // Query() worked with a database of its own, after this one had been opened.
  database.Refresh();
  database.SetRowsOnServer(0);
  RowUpload upload(database, 100);
  // The steps of 30 do not fit the 100 given to the upload. The last one is 2940, so Finish() has
  // to see to the remaining 60 rows.
  for (int rows = 0; rows <= 2950; rows += 30) upload.ReachRow(rows);
  upload.Finish(3000);
  database.GetProfile().GetDatabaseInfo().Write();
  UpdateServerTables(database);
  CheckTables(3000);
}

// Its totals need all log entries once more. No page waits for that.
TEST_F(ServerTablesTest, GetTheTotalsOfANewReportWithTheNextUpdate) {
  AddLines(3000);
  Load(ReadMode::All);
  Set("statistics.reports.hosts.report_elements.hosts.report_element_type", "table");
  Set("statistics.reports.hosts.report_elements.hosts.header.host", "");
  // The first round looks before any update knows the report and must find no fitting group. The
  // second looks after an update without new log lines, which must have made one.
  for (const bool isUpdated : {false, true}) {
    if (isUpdated) Load(ReadMode::New);
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
    const DerivedTablesInUse inUse(database);
    // In both rounds none of the rows 0 to 2999 is here: neither opening the database nor the
    // update may leave them behind.
    EXPECT_EQ(database.GetFirstRowHere(), 3000U);
    std::vector<bool> fields(database.GetFields().GetNumFields());
    for (const char* field : {"host", "date_time", "views"}) fields[database.GetFields().FindField(field)] = true;
    EXPECT_EQ(FindSmallestXrefGroup(ListXrefGroups(database), fields, true) != nullptr, isUpdated);
  }
  // In this table loadorder counts entries. A sum of the entries' own numbers would be 4501500 and
  // not 3000.
  EXPECT_EQ(Query("select sum(loadorder) as n from xref_date_time_host"), lines);
}

}  // namespace
