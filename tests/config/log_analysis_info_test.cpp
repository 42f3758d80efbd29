/*
 * Checks where the directory of the installation is looked for: under its own name, under a former
 * one, or where a location file points. The names are relative, so each test makes a scratch
 * directory the current one. What was found is kept for the whole process and has to be cleared
 * after each test.
 */
#include "config/log_analysis_info.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "config/installation.h"
#include "config/process_state.h"
#include "config/run_context.h"
#include "support/scratch_directory.h"

class LogAnalysisInfoTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(chdir(directory.Path().c_str()), 0); }
  void TearDown() override {
    SetLogAnalysisInfoDirectory("");
    // The scratch directory goes with the fixture, so the process must have left it by then.
    ASSERT_EQ(chdir(before.c_str()), 0);
  }
  sstring Locate() {
    LocateLogAnalysisInfo();
    return GetLogAnalysisInfoDirectory();
  }

  std::filesystem::path before = std::filesystem::current_path();
  ScratchDirectory directory;
  ProcessState state;
  RunContext ctx{state};
};

TEST_F(LogAnalysisInfoTest, LiesBesideTheProgram) {
  std::filesystem::create_directory("LogAnalysisInfo");
  std::filesystem::create_directory("KorvaneInfo");
  // With both names present the current one wins, and the other directory is not touched.
  EXPECT_EQ(Locate(), "LogAnalysisInfo/");
  EXPECT_TRUE(std::filesystem::exists("KorvaneInfo"));
  std::filesystem::remove("LogAnalysisInfo");
  EXPECT_EQ(Locate(), "LogAnalysisInfo/");  // once found it stays
}

TEST_F(LogAnalysisInfoTest, TakesOverTheNameOfEarlierVersions) {
  std::filesystem::create_directory("KorvaneInfo");
  EXPECT_EQ(Locate(), "LogAnalysisInfo/");
  // The former name is not merely accepted: afterwards the directory exists under the current
  // name.
  EXPECT_TRUE(std::filesystem::exists("LogAnalysisInfo"));
}

TEST_F(LogAnalysisInfoTest, LiesWhereTheLocationFilePoints) {
  std::filesystem::create_directory("elsewhere");
  directory.Write("LogAnalysisInfoDirLoc", directory + "elsewhere\n");
  // The newline at the end of the file is dropped and a slash is added.
  EXPECT_EQ(Locate(), (directory + "elsewhere/").c_str());
}
