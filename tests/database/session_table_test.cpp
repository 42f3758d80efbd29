/*
 * Compares the sessions table built in one go with the same table built under a small memory
 * limit, from a growing log, or after updates that were killed midway. Random lines go into the
 * main table, UpdateSessionTable derives the sessions, and the raw bytes of the rows are compared.
 * The order of the rows and every cell must therefore agree, not just the set of sessions.
 */
#include "database/session_table.h"

#include <gmock/gmock.h>

#include <map>
#include <random>

#include "database/database_settings.h"
#include "database/table_access.h"
#include "engine/items/database_files.h"
#include "engine/tables/table_cells.h"
#include "support/killed_run.h"
#include "support/test_context.h"
#include "support/test_profile.h"

namespace {

struct Line {
  int64_t time;
  int visitor, page;
  bool isPageView;
};

struct SessionTableTest : testing::Test, TestContext {
  SessionTableTest() {
    SetUpTestProfile(ctx, {});
    files.emplace(GetDatabaseSettings(GetCurrentProfile(ctx)), DatabaseFiles::ReadWrite);
  }

  // Writes the first `end` lines from row 0 on, so a call with a larger `end` gives the earlier
  // rows again with new ones behind them.
  void MakeMainTable(const std::vector<Line>& log, size_t end) {
    const TableSchema schema = {MakeColumn("date_time", "int64"), MakeColumn("hostname", "int"),
                                MakeColumn("page", "int"), MakeColumn("page_views", "int8")};
    auto table = NewLocalFileTable(*files, schema, "main_table");
    for (size_t i = 0; i < end; i++) {
      table->SetIntCell(i, 0, log[i].time);
      table->SetIntCell(i, 1, log[i].visitor);
      table->SetIntCell(i, 2, log[i].page);
      table->SetIntCell(i, 3, log[i].isPageView);
    }
    table->Close();
  }
  // Removes only the mark and leaves the table itself; the tests do this before an update that is
  // to start from the beginning of the log.
  void ForgetSessions() { std::filesystem::remove(files->GetDirectory() + sessionMarkName); }
  std::string GetSessions() {
    UpdateSessionTable(*files, source);
    auto table = OpenLocalFileTable(*files, "sessions", true);
    return std::string(table->GetRows(), table->GetNumRows() * table->GetRowSize());
  }

  std::optional<DatabaseFiles> files;
  SessionSource source{.event = "page_views",
                       .visitor = "hostname",
                       .page = "page",
                       .rules = {.timeout = 1800, .longestDuration = 7200, .removeReloads = true, .logoutPage = 7}};
};

// Mostly ascending, as a log is, but with a second server's lines that come late.
std::vector<Line> MakeLog(std::mt19937& random, size_t numLines = 60) {
  auto pick = [&](int count) { return static_cast<int>(random() % count); };
  std::vector<Line> log(numLines);
  int64_t time = 1'700'000'000;
  for (Line& line : log) {
    // A quarter of the steps are 0 to 2 seconds, which gives equal times and quick reloads. The
    // others reach 2499 seconds, so some pauses exceed the time-out of 1800 and some do not.
    time += pick(4) == 0 ? pick(3) : pick(2500);
    // A late line lies up to 19,999 seconds back, but `time` itself keeps going forward. The
    // braces evaluate the picks from left to right, so a seed gives the same log each time.
    line = {.time = pick(8) == 0 ? time - pick(20'000) : time,
            .visitor = 2 + pick(4),
            .page = 2 + pick(5),
            .isPageView = pick(5) != 0};
  }
  return log;
}

TEST_F(SessionTableTest, DoesNotDependOnHowTheLogWasCutNorOnKilledUpdates) {
  std::mt19937 random(1);
  for (int round = 0; round < 40; round++) {
    SCOPED_TRACE(round);
    std::vector<Line> log = MakeLog(random);
    // Rounds 0, 10, 20 and 30 run without a time-out.
    source.rules.timeout = round % 10 == 0 ? 0 : 1800;
    MakeMainTable(log, log.size());
    ForgetSessions();
    source.mostInMemory = 1000;
    const std::string atOnce = GetSessions();
    ForgetSessions();
    // Far below the 60 lines of the log, unlike the 1000 before.
    source.mostInMemory = 10;
    EXPECT_EQ(GetSessions(), atOnce);

    ForgetSessions();
    source.mostInMemory = 1000;
    for (size_t end = 0; end < log.size();) {
      // Adds 1 to 25 lines, so the loop always advances and ends with the whole log.
      end = std::min(end + 1 + random() % 25, log.size());
      MakeMainTable(log, end);
      // The update may stop at any of its first calls. About half the time no full update follows,
      // so the next one meets both new lines and whatever the killed one left.
      RunUntilCall(random() % 200, [&] { GetSessions(); });
      if (random() % 2) GetSessions();
    }
    EXPECT_EQ(GetSessions(), atOnce);
  }
}

TEST_F(SessionTableTest, IsTheSameWhenALongLogIsTakenStepByStep) {
  std::mt19937 random(1);
  constexpr size_t numLines = 150'000;
  MakeMainTable(MakeLog(random, numLines), numLines);
  const std::string atOnce = GetSessions();
  ForgetSessions();
  source.mostInMemory = 70'000;
  // Not EXPECT_EQ, which would print both tables if they differed.
  EXPECT_TRUE(GetSessions() == atOnce);
}

}  // namespace
