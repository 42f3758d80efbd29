#include <chrono>
#include <filesystem>

#include "loading/log_run_fixture.h"
#include "logs/sources/seen_data.h"

using testing::ElementsAre;

// The header was read by the run before, but it still says what the columns are.
TEST_F(LogRunTest, UpdatesKnowTheHeaderOfAFileThatHasGrown) {
  SetUpProfile({{"log.miscellaneous.log_data_type", "csv"},
                {"log.fields.name.index", "1"},
                {"log.fields.size.index", "2"},
                {"log.format.field_separator", ","},
                {"database.fields.name.type", "string"},
                {"database.fields.size.type", "string"}});
  directory.Write("a.log", "Size,Name\n1,one\n");
  EXPECT_THAT(Run(), ElementsAre("one 1"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  Set("log.fields.name.index", "1");
  Set("log.fields.size.index", "2");
  std::ofstream(directory + "a.log", std::ios::app) << "2,two\n";
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("two 2"));
}

// Some programs write their log in blocks, which may end anywhere, and rest for hours.
TEST_F(LogRunTest, HalfALineWaitsForItsRest) {
  SetUpProfile({{"log.fields.name.index", "1"},
                {"log.fields.size.index", "2"},
                {"database.fields.name.type", "string"},
                {"database.fields.size.type", "string"}});
  const auto append = [&](const std::string& text) {
    std::ofstream(directory + "a.log", std::ios::app) << text;
    const auto now = std::filesystem::file_time_type::clock::now();
    std::filesystem::last_write_time(directory + "a.log", now - std::chrono::hours(3));
  };
  append("one 100\ntw");
  EXPECT_THAT(Run(ReadMode::All), ElementsAre("one 100"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  EXPECT_THAT(Run(ReadMode::New), ElementsAre());
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  append("o 200\nthree 3");
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("two 200"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  append("00\n");
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("three 300"));
}

TEST_F(LogRunTest, ATableWithoutALastLineEndIsWholeSoonAfterItWasWritten) {
  SetUpProfile({{"log.fields.name.index", "1"}, {"database.fields.name.type", "string"}});
  directory.Write("a.log", "one\ntwo");
  EXPECT_THAT(Run(ReadMode::All), ElementsAre("one"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  const auto now = std::filesystem::file_time_type::clock::now();
  std::filesystem::last_write_time(directory + "a.log", now - std::chrono::hours(3));
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("two"));
}

// A crash leaves NULs from the middle of a line on, and some servers keep room behind the last line.
TEST_F(LogRunTest, HolesInALogCostNoLineBehindThem) {
  SetUpProfile({{"log.fields.name.index", "1"},
                {"log.fields.size.index", "2"},
                {"database.fields.name.type", "string"},
                {"database.fields.size.type", "string"}});
  const std::string hole(5000, '\0'), largeHole(300'000, '\0');
  const std::string address = "/" + std::string(60, '@') + "x";  // which a visitor has chosen
  const std::string before = "one 1\ntwo 2" + hole + "three 3\n" + hole + "four 4\nfi" + largeHole + "six 6\n" +
                             address + " 7\nei" + std::string(1, '\0') + "ght 8\n";
  directory.Write("a.log", before + largeHole);
  EXPECT_THAT(Run(),
              ElementsAre("one 1", "two 2", "three 3", "four 4", "fi (empty)", "six 6", address + " 7", "ei@ght 8"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  directory.Write("a.log", before + "nine 9\n" + largeHole);
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("nine 9"));

  directory.Write("a.log", "one 1\ntwo 2" + hole);
  EXPECT_THAT(Run(), ElementsAre("one 1", "two 2"));
  SaveSeenDataRecords(GetCurrentProfile(ctx));
  directory.Write("a.log", "one 1\ntwo 2" + hole + "three 3\n");
  EXPECT_THAT(Run(ReadMode::New), ElementsAre("three 3"));
}
