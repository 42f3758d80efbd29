/*
 * Exchanges the files of an installation and its program for new ones and checks that a whole
 * version, old or new, is there afterwards. WriteOldVersion lays out the start, PutInPlace runs
 * one exchange, and Describe puts four files into one string to compare with oldVersion or
 * newVersion.
 */
#include "app/update/file_exchange.h"

#include <gmock/gmock.h>

#include "support/killed_run.h"
#include "support/test_context.h"

namespace {

class FileExchangeTest : public testing::Test {
 protected:
  void WriteOldVersion() {
    for (const char* name : {"a.cfg", "gone.cfg"}) installation().Write(name, "old");
    std::filesystem::remove_all(installation() + "added");
    programs.Write("korvane", "old");
  }
  void PutInPlace(bool isKept) {
    FileExchange files(test.ctx, programs + "korvane");
    for (const std::string name : {"a.cfg", "added/b.cfg"}) std::ofstream(files.GetNewPath(name)) << "new";
    std::ofstream(files.GetNewProgramPath()) << "new";
    files.Remove("gone.cfg");
    files.PutInPlace();
    // Without Keep the exchange is taken back when `files` goes out of scope.
    if (isKept) files.Keep();
  }
  std::string Describe() {
    return programs.Read("korvane") + " " + installation().Read("a.cfg") + " " + installation().Read("gone.cfg") + " " +
           installation().Read("added/b.cfg");
  }
  ScratchInstallation& installation() { return test.installation; }

  // A missing file reads as empty: the old version ends in a space for added/b.cfg, and the new
  // one has two spaces around gone.cfg.
  const std::string oldVersion = "old old old ", newVersion = "new new  new";
  TestContext test;
  ScratchDirectory programs;
};

}  // namespace

TEST_F(FileExchangeTest, GivesOneVersionOrTheOther) {
  WriteOldVersion();
  PutInPlace(false);
  EXPECT_EQ(Describe(), oldVersion);
  PutInPlace(true);
  EXPECT_EQ(Describe(), newVersion);
  EXPECT_EQ(programs.Count(), 1u);
  EXPECT_FALSE(std::filesystem::exists(installation() + "update"));
}

// Killed at each call of the system, and the undoing after that, too.
TEST_F(FileExchangeTest, LeavesAWholeVersionWhenItIsKilled) {
  int countOld = 0, countNew = 0;
  bool isKilled = true;
  // Ends with the first run that makes fewer calls than `call` and so is not killed.
  for (int call = 1; isKilled; call++) {
    WriteOldVersion();
    isKilled = RunUntilCall(call, [&] { PutInPlace(true); });
    EXPECT_THAT(programs.Read("korvane"), testing::AnyOf("old", "new")) << call;
    // The number goes round below 60, so that the undoing breaks off at varying places; the next
    // line then completes it.
    if (IsExchangeOpen()) RunUntilCall(call % 60, [&] { UndoInterruptedExchange(); });
    if (IsExchangeOpen()) UndoInterruptedExchange();
    EXPECT_THAT(Describe(), testing::AnyOf(oldVersion, newVersion)) << call;
    (Describe() == oldVersion ? countOld : countNew)++;
  }
  EXPECT_GT(countOld, 10);
  EXPECT_GT(countNew, 1);
}
