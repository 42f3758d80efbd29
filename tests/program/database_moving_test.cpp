/*
 * Builds a database for one profile, exports it to a folder and imports it into a second profile
 * that reads the same log. Both must then print the same totals, entries and sessions, and both
 * must read just the one line added to the log afterwards. Folders that do not suit an import or
 * export are refused at the end, with the copy unchanged.
 */
#include "program/program_test.h"

using testing::HasSubstr;

// A database goes from one profile to a copy of it, as it would to another machine.
class DatabaseMovingProgramTest : public ProgramTest {
 protected:
  static std::string Line(const std::string& host, const std::string& time, const std::string& page) {
    return host + " - - [05/Mar/2024:" + time + " +0000] \"GET " + page + " HTTP/1.1\" 200 1000 \"-\" \"x\"\n";
  }
  // Its totals, entries and sessions
  std::string ShowDatabase(const std::string& profile) {
    const std::string text =
        Output({"-p", profile, "-a", "print_values"}) + Output({"-p", profile, "-a", "dump_main_table"});
    return text + Output({"-p", profile, "-a", "export_csv_table", "-rn", "individual_sessions"});
  }
};

TEST_F(DatabaseMovingProgramTest, TheCopyHasTheSameReportsAndGoesOnWhereTheFirstOneStopped) {
  // The comma in the second page would split a field of a comma-separated file that did not quote
  // it. The first host returns after five minutes and then after almost two hours.
  const std::string log = Line("10.0.0.1", "10:00:00", "/a") + Line("10.0.0.2", "10:00:01", "/a?x=1,2") +
                          Line("10.0.0.1", "10:05:00", "/b/") + Line("10.0.0.1", "12:00:00", "/a");
  WriteFile("logs/access.log", log);
  Output({"-a", "new_profile", "-name", "first", "-log", logAnalysisInfo + "logs/access.log"});
  Output({"-p", "first", "-a", "build_database"});
  std::string profile = ReadFile("profiles/first.cfg");
  // Just the first "first" in the text is replaced, so the profile's name has to come before any
  // other use of the word. The log's path stays the same.
  WriteFile("profiles/copy.cfg", profile.replace(profile.find("first"), 5, "copy"));

  const std::string folder = directory + "export";
  EXPECT_THAT(Output({"-p", "first", "-a", "export_database", "-d", folder}), HasSubstr("Log entries exported: 4."));
  EXPECT_THAT(Output({"-p", "copy", "-a", "import_database", "-d", folder}), HasSubstr("Log entries imported: 4,"));
  EXPECT_EQ(ShowDatabase("copy"), ShowDatabase("first"));

  // The log still begins with the four old lines. Reading one line of five shows that the copy
  // knows how far the first database had got.
  WriteFile("logs/access.log", log + Line("10.0.0.1", "12:01:00", "/new"));
  for (const char* name : {"first", "copy"})
    EXPECT_THAT(Output({"-p", name, "-a", "update_database"}), HasSubstr(": Lines read: 1, entries: 1."));
  EXPECT_EQ(ShowDatabase("copy"), ShowDatabase("first"));

  const RunResult wrong = Run({"-p", "copy", "-a", "import_database", "-d", logAnalysisInfo});
  EXPECT_EQ(wrong.status, 255);
  EXPECT_THAT(wrong.errors, HasSubstr("database_fields.cfg"));
  EXPECT_EQ(Run({"-p", "first", "-a", "export_database", "-d", logAnalysisInfo}).status, 255);
  EXPECT_EQ(ShowDatabase("copy"), ShowDatabase("first"));
}
