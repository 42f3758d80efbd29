/*
 * Runs the program while a limit of the operating system keeps memory or file sizes small, and
 * checks what it reports, what it still prints and what is left of its files. RunWithLimit lowers
 * the limit of the test process itself, from which the program inherits it, and puts it back after
 * the run. The tests compare the files and the output of such runs with those of runs that had
 * enough.
 */
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "program/program_test.h"

using testing::HasSubstr;
using testing::StartsWith;

// Runs of the program that get less of a resource than they need.
class ShortageTest : public ProgramTest {
 protected:
  // Only the soft limit changes: the hard one stays, so that the old value can be set again
  // without special rights. Until then the limit holds for the test process too.
  RunResult RunWithLimit(__rlimit_resource resource, rlim_t limit, const std::vector<std::string>& arguments) {
    rlimit before;
    getrlimit(resource, &before);
    rlimit lowered = {limit, before.rlim_max};
    auto previous = signal(SIGXFSZ, SIG_IGN);  // a limit on the size of files then fails like a full disk
    setrlimit(resource, &lowered);
    RunResult result = Run(arguments);
    setrlimit(resource, &before);
    signal(SIGXFSZ, previous);
    return result;
  }
  RunResult RunWithLimit(__rlimit_resource resource, rlim_t limit, const std::string& expression) {
    AddAction("need", expression);
    return RunWithLimit(resource, limit, {"-v", "0", "-a", "need"});
  }
};

TEST_F(ShortageTest, OfMemoryEndsInOneClearLine) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the address sanitizer needs terabytes of address space";
#endif
  // Ten bytes doubled 26 times are 671,088,640, more than the limit, so the loop cannot reach its
  // 40 rounds.
  RunResult result =
      RunWithLimit(RLIMIT_AS, 500'000'000,
                   "string text = 'ten bytes!'; for (int i = 0; i < 40; i++) ( text .= text; ); length(text)");
  EXPECT_EQ(result.status, 255);
  EXPECT_THAT(result.errors, StartsWith("#### Out of memory: "));
}

TEST_F(ShortageTest, OfDiskSpaceKeepsTheSettings) {
  Evaluate("1");  // the first run makes the preferences
  std::string before = ReadFile("preferences.cfg");
  // Ten bytes doubled 15 times are 327,680, far over the 20,000 that a file may have in both runs.
  const std::string longText = "string text = 'ten bytes!'; for (int i = 0; i < 15; i++) ( text .= text; ); ";
  RunResult saving =
      RunWithLimit(RLIMIT_FSIZE, 20'000, longText + "preferences.note = text; save_node('preferences');");
  RunResult printing = RunWithLimit(RLIMIT_FSIZE, 20'000, longText + "text");
  EXPECT_EQ(saving.status, 255);
  EXPECT_THAT(saving.errors, HasSubstr("preferences.cfg"));
  EXPECT_EQ(ReadFile("preferences.cfg"), before);
  EXPECT_EQ(printing.status, 255);
  EXPECT_THAT(printing.errors, HasSubstr("standard output"));
}

TEST_F(ShortageTest, OfDiskSpaceLeavesReports) {
  const auto writeLog = [&](int entries) {
    std::string log;
    for (int i = 0; i < entries; i++) {
      log += "10.0.0.1 - - [10/Mar/2024:10:00:00 +0000] \"GET /" + std::to_string(i) +
             "/a/b/c/d/e HTTP/1.1\" 200 100 \"-\" \"x\"\n";
    }
    WriteFile("logs/access.log", log);
  };
  const std::vector<std::string> update = {"-p", "site", "-a", "update_database"},
                                 csv = {"-p", "site", "-a", "export_csv_table", "-rn", "hour_of_day"};
  writeLog(200);
  Output({"-a", "new_profile", "-name", "site", "-log", logAnalysisInfo + "logs/access.log"});
  Output(update);

  // Each entry adds many rows to the totals of pages, one for each level: no other file is as large.
  const std::string totals = logAnalysisInfo + "Databases/site/main/Tables/xref1/data.tbl";
  // The size for 200 entries becomes the limit, so the totals for 400 cannot fit.
  const auto size = std::filesystem::file_size(totals);
  writeLog(400);
  EXPECT_THAT(RunWithLimit(RLIMIT_FSIZE, size, update).errors, HasSubstr(totals));
  const RunResult withoutTotals = RunWithLimit(RLIMIT_FSIZE, size, csv);
  // 400 entries of 100 bytes each make the 40000: the report is complete though the totals of
  // pages are missing.
  EXPECT_THAT(withoutTotals.output, HasSubstr("11:00,400,400,1,40000\n"));
  EXPECT_FALSE(std::filesystem::exists(totals));
  // Also when nothing but the report can be written any more.
  const size_t length = withoutTotals.output.size();
  EXPECT_EQ(RunWithLimit(RLIMIT_FSIZE, length, csv).output, withoutTotals.output);

  Output(update);
  EXPECT_GT(std::filesystem::file_size(totals), size);
  EXPECT_EQ(Output(csv), withoutTotals.output);
}
