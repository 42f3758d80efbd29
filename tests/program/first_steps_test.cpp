#include <filesystem>
#include <sstream>

#include "paths.h"
#include "program/program_test.h"

using testing::HasSubstr;

// What the help page tells a new user to do.
class FirstStepsTest : public ProgramTest {};

TEST_F(FirstStepsTest, ALogFileBecomesAProfile) {
  // A path that does not begin with "/" counts from where the user stands.
  const std::string log = std::filesystem::relative(KORVANE_SOURCE "/samples/apache_combined.log").string();
  const std::string answer = Output({"-a", "new_profile", "-name", "My Site", "-log", log});
  EXPECT_THAT(answer, HasSubstr("korvane -p my_site -a "));
  EXPECT_THAT(ReadFile("profiles/my_site.cfg"), HasSubstr(std::filesystem::current_path().string() + "/" + log));
  EXPECT_THAT(Output({"-p", "my_site", "-a", "list_reports"}), HasSubstr("overview\n"));

  // The step that the help names next is the one that the answer names.
  std::istringstream help(Output({"--help"}));
  std::string step;
  while (getline(help, step) && step.find("korvane -p shop -a ") == step.npos) {
  }
  EXPECT_THAT(answer, HasSubstr(step.substr(step.find(" -a ")) + "\n"));

  EXPECT_THAT(Run({"-a", "np", "-name", "my_site", "-log", log}).errors, HasSubstr("already"));
  EXPECT_THAT(Run({"-a", "np", "-name", "none", "-log", "/no/such.log"}).errors, HasSubstr("/no/such.log"));
}
