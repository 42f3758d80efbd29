/*
 * Loads a growing log into a database and compares the sizes per page that SQL returns with the
 * totals kept while the log was written. AddLines extends the log and those totals, Load makes one
 * reading pass, and CountDatabase opens the result read-only. The tests interrupt an update by a
 * kill or by a limit on file sizes, expect no half-loaded state, and let another ReadMode::New
 * pass catch up.
 */
#include "logproc/database_loader.h"

#include <sys/resource.h>

#include <fstream>
#include <map>

#include "fields/profile.h"
#include "logproc/log_run_fixture.h"
#include "support/child_process.h"
#include "support/error_of.h"
#include "support/killed_writer.h"
#include "support/shipped_data.h"

// Loads a log that grows into a database, and counts the log by itself.
class DatabaseLoaderTest : public LogRunTest {
 protected:
  DatabaseLoaderTest() {
    AddShippedData(ctx, "sql_keywords");
    SetUpProfile({{"log.fields.date.index", "1"},
                  {"log.fields.time.index", "2"},
                  {"log.fields.page.type", "page"},
                  {"log.fields.page.index", "3"},
                  {"log.fields.page.hierarchy_dividers", "/"},
                  {"log.fields.size.index", "4"},
                  {"database.fields.date_time.suppress_bottom", "3"},
                  {"database.fields.page.suppress_bottom", "9"},
                  {"database.fields.size.type", "int"}});
  }

  void AddLines(int count) {
    std::ofstream file(directory + "a.log", std::ios::app);
    for (int i = 0; i < count; i++) {
      std::string page = "/" + std::to_string(lines % 7) + "/" + std::to_string(lines % 1000);
      file << "2024-03-0" << 1 + lines / 5000 % 9 << " 04:05:06 " << page << ' ' << lines << '\n';
      sizeOfPage[page] += lines++;
    }
  }
  void Load(ReadMode mode, const std::function<void()>& atSafePoint = {}) {
    struct Loader : DatabaseLoader {
      using DatabaseLoader::DatabaseLoader;
      void ReachSafePoint(RunContext& ctx) override {
        // The base class does its work first, so the report comes after it.
        DatabaseLoader::ReachSafePoint(ctx);
        if (report) report();
      }
      std::function<void()> report;
    } loader(ctx, GetCurrentProfile(ctx), mode);
    loader.report = atSafePoint;
    ReadAllLogSources(ctx, GetCurrentProfile(ctx), loader, mode);
    loader.Finish(ctx);
  }

  std::map<std::string, int64_t> CountDatabase() {
    SQLDatabase database(ctx, GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
    auto rows = database.Query(ctx, "select page, sum(size), min(loadorder) from main_table group by page");
    std::map<std::string, int64_t> counted;
    for (rownum_t row = 0; row < rows->GetNumRows(); row++) {
      const char* page = database.GetItems(ctx, 1).GetItemFromNum(ctx, rows->GetIntCell(ctx, row, 0));
      counted[page] = rows->GetIntCell(ctx, row, 1);
    }
    return counted;
  }

  int64_t lines = 0;
  std::map<std::string, int64_t> sizeOfPage;
};

TEST_F(DatabaseLoaderTest, CountsEachLineOnceWhereverAnUpdateIsKilled) {
  AddLines(10'000);
  Load(ReadMode::All);
  EXPECT_EQ(CountDatabase(), sizeOfPage);
  for (size_t reports = 1; reports < 12; reports++) {
    auto before = CountDatabase();
    AddLines(20'000);
    RunAndKill(
        [&](const Report& report) {
          Load(ReadMode::New, [&] { report(0); });
          // A finished load keeps reporting, so that rounds with a higher count than the load has
          // safe points are served too.
          for (;;) report(0);
        },
        reports);
    // The update had come to its end or changes nothing.
    auto after = CountDatabase();
    EXPECT_TRUE(after == before || after == sizeOfPage) << reports;
  }
  Load(ReadMode::New);
  EXPECT_EQ(CountDatabase(), sizeOfPage);
}

TEST_F(DatabaseLoaderTest, KeepsTheDatabaseWhenTheDiskIsFull) {
  AddLines(1'000);
  Load(ReadMode::All);
  auto before = CountDatabase();
  // These lines take more than 200'000 * 20 = 4'000'000 bytes, so they are written here, before
  // the child limits its files to 2'000'000.
  AddLines(200'000);
  std::string message;
  pid_t process = StartProcess([&] {
    // By default the signal would end the process; when it is ignored, the write fails with an
    // error instead.
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit{2'000'000, 2'000'000};
    setrlimit(RLIMIT_FSIZE, &limit);
    return ErrorOf([&] { Load(ReadMode::New); }).find("a.log") == std::string::npos ? 0 : 1;
  });
  WaitForProcess(process);
  EXPECT_EQ(CountDatabase(), before);
  Load(ReadMode::New);
  EXPECT_EQ(CountDatabase(), sizeOfPage);
}
