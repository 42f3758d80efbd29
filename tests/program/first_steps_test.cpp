#include <filesystem>

#include "program/program_test.h"

using testing::HasSubstr;

// What the help page tells a new user to do.
class FirstStepsTest : public ProgramTest {};

TEST_F(FirstStepsTest, ALogFileBecomesAProfile) {
  // A path that does not begin with "/" counts from where the user stands.
  const std::string log = std::filesystem::relative(KORVANE_SOURCE "/samples/apache_combined.log").string();
  EXPECT_THAT(Output({"-a", "new_profile", "-name", "My Site", "-log", log}),
              HasSubstr("-p my_site -a build_database"));
  EXPECT_THAT(ReadFile("profiles/my_site.cfg"), HasSubstr(std::filesystem::current_path().string() + "/" + log));
  EXPECT_THAT(Output({"-p", "my_site", "-a", "list_reports"}), HasSubstr("overview\n"));

  EXPECT_THAT(Run({"-a", "np", "-name", "my_site", "-log", log}).errors, HasSubstr("already"));
  EXPECT_THAT(Run({"-a", "np", "-name", "none", "-log", "/no/such.log"}).errors, HasSubstr("/no/such.log"));
}
