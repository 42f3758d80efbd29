#include "program/program_test.h"

// The program starts itself for much of its work; what the user said must reach the copy unchanged.
class ChildProcessesTest : public ProgramTest {};

TEST_F(ChildProcessesTest, GetTheirArgumentsUnchanged) {
  AddProfile("site");
  AddAction("show", "volatile.word");
  for (const char* word : {"plain", "two words", R"(a\.b\\%20)", "it's", "\"quoted\"", "$x {=1=}", "*", ""}) {
    std::vector<std::string> arguments = {"-v", "0", "-a", "show", "-volatile.word", word, "-p", "site"};
    std::string direct = Run(arguments).output;
    arguments.back() = "pattern:s*";
    EXPECT_EQ(Run(arguments).output, direct) << word;
  }
}
