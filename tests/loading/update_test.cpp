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
