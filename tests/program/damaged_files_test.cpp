// What becomes of a database when the disk has changed a byte of it.

#include "program/program_test.h"

using testing::AllOf;
using testing::HasSubstr;

namespace {

// The constructor builds a database from the sample log for each test, so the byte changed later
// is the sole difference from a sound one.
class DamagedFilesTest : public ProgramTest {
 protected:
  DamagedFilesTest() {
    Output({"-a", "new_profile", "-name", "web", "-log", KORVANE_SOURCE "/samples/apache_combined.log"});
    Output({"-p", "web", "-a", "build_database"});
  }
  // Flipping the lowest bit always gives another byte and keeps the file's length, so a check of
  // the size alone would not notice. A place beyond the end fails the test, but the assertion
  // leaves just this method.
  void ChangeByte(const std::string& file, size_t place) {
    std::string bytes = ReadFile("Databases/web/main/" + file);
    ASSERT_LT(place, bytes.size());
    bytes[place] ^= 1;
    WriteFile("Databases/web/main/" + file, bytes);
  }
  RunResult Report(const std::string& name) { return Run({"-p", "web", "-a", "export_csv_table", "-rn", name}); }
  RunResult Check(const std::string& what, const std::string& repairs = "false") {
    return Run({"-p", "web", "-a", "check_" + what + "_integrity", "-volatile.repair", repairs});
  }
};

TEST_F(DamagedFilesTest, TablesThatFollowFromTheEntriesAreMadeAnew) {
  for (const auto& [file, report] :
       {std::pair("Tables/sessions/data.tbl", "entry_pages"), {"Tables/pagesubitem/data.tbl", "page"}}) {
    const std::string before = Report(report).output;
    ChangeByte(file, 50);
    // The check has to run before the next report. It repairs nothing here, as repairs stay
    // "false", so it is the report that makes the table anew and lets the last check give 0.
    const RunResult check = Check("cross_reference_tables");
    EXPECT_EQ(check.status, 255);
    EXPECT_THAT(check.output, AllOf(HasSubstr(file), HasSubstr("!!! 1 errors found")));
    const RunResult after = Report(report);
    EXPECT_EQ(after.status, 0) << after.errors;
    EXPECT_EQ(after.output, before);
    EXPECT_EQ(Check("cross_reference_tables").status, 0);
  }
}

TEST_F(DamagedFilesTest, EntriesAndTextsAreMissedUntilSomebodyGoesOnWithoutThem) {
  struct Case {
    const char *file, *check, *message;
  };
  for (const Case& damaged : {Case{"Tables/main_table/data.tbl", "main_table", "has changed log entries"},
                              Case{"items/page/texts", "itemnums", "has changed the text of item"}}) {
    // The second round damages the database that the first one has repaired.
    ChangeByte(damaged.file, 16);
    const RunResult report = Report("log_entries");
    EXPECT_EQ(report.status, 255);
    EXPECT_THAT(report.errors, AllOf(HasSubstr(damaged.message), HasSubstr(damaged.check)));
    // Without repair the check fails and leaves the damage in place, which the repairing run then
    // finds. The third run shows that the repair has lasted.
    EXPECT_EQ(Check(damaged.check).status, 255);
    EXPECT_EQ(Check(damaged.check, "true").status, 0);
    EXPECT_EQ(Check(damaged.check).status, 0);
    EXPECT_EQ(Report("log_entries").status, 0);
  }
}

}  // namespace
