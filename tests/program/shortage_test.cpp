#include <sys/resource.h>

#include <csignal>

#include "program/program_test.h"

using testing::HasSubstr;
using testing::StartsWith;

// Runs of the program that get less of a resource than they need.
class ShortageTest : public ProgramTest {
 protected:
  RunResult RunWithLimit(__rlimit_resource resource, rlim_t limit, const std::string& expression) {
    AddAction("need", expression);
    rlimit before;
    getrlimit(resource, &before);
    rlimit lowered = {limit, before.rlim_max};
    setrlimit(resource, &lowered);
    RunResult result = Run({"-v", "0", "-a", "need"});
    setrlimit(resource, &before);
    return result;
  }
};

TEST_F(ShortageTest, OfMemoryEndsInOneClearLine) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the address sanitizer needs terabytes of address space";
#endif
  RunResult result =
      RunWithLimit(RLIMIT_AS, 500'000'000,
                   "string text = 'ten bytes!'; for (int i = 0; i < 40; i++) ( text .= text; ); length(text)");
  EXPECT_EQ(result.status, 255);
  EXPECT_THAT(result.errors, StartsWith("#### Out of memory: "));
}

TEST_F(ShortageTest, OfDiskSpaceKeepsTheSettings) {
  Evaluate("1");  // the first run makes the preferences
  std::string before = ReadFile("preferences.cfg");
  auto previous = signal(SIGXFSZ, SIG_IGN);  // a limit on the size of files then fails like a full disk
  const std::string longText = "string text = 'ten bytes!'; for (int i = 0; i < 15; i++) ( text .= text; ); ";
  RunResult saving =
      RunWithLimit(RLIMIT_FSIZE, 20'000, longText + "preferences.note = text; save_node('preferences');");
  RunResult printing = RunWithLimit(RLIMIT_FSIZE, 20'000, longText + "text");
  signal(SIGXFSZ, previous);
  EXPECT_EQ(saving.status, 255);
  EXPECT_THAT(saving.errors, HasSubstr("preferences.cfg"));
  EXPECT_EQ(ReadFile("preferences.cfg"), before);
  EXPECT_EQ(printing.status, 255);
  EXPECT_THAT(printing.errors, HasSubstr("standard output"));
}
