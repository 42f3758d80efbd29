/*
 * Checks that a profile tells of its first database build only when the preferences allow it, and
 * only once. The program first shows the request without sending it, then sends it to a web server
 * of the test, which answers 404 until the file `report` exists. The failed attempt leaves no
 * record, so the next build tries again.
 */
#include <unistd.h>

#include "logs/remote/servers.h"
#include "paths.h"
#include "program/program_test.h"

using testing::HasSubstr;

TEST_F(ProgramTest, TellsOfTheFirstBuildOnlyWhereThatIsAllowed) {
  const ScratchDirectory servers;
  const TestCertificate tls(servers);
  const WebServer web(servers, directory + "site", tls);
  const std::string address = "https://" + GetOwnAddress() + ":2443/report";
  const std::string record = "talkback/profiles/site/talkback_sent.cfg";
  RunCommand(KORVANE_SOURCE "/scripts/install-data " + logAnalysisInfo);
  std::string format = ReadFile("log_formats/apache_combined.cfg");
  // 15 is the length of "apache_combined". The copy gets a name of its own, which the request
  // gives only as "custom".
  WriteFile("log_formats/acme.cfg", format.replace(format.find("apache_combined = "), 15, "acme"));
  Output(
      {"-a", "new_profile", "-name", "site", "-format", "acme", "-log", KORVANE_SOURCE "/samples/apache_combined.log"});
  Output({"-p", "site", "-a", "build_database"});
  Output({"-p", "site", "-a", "remove_database_data", "-f", "true"});  // later actions change nothing

  const std::string request = "log_entries_accepted=14&build_duration=";
  const std::string shown = Output({"-p", "site", "-a", "talkback"});
  EXPECT_THAT(shown, testing::AllOf(HasSubstr(request), HasSubstr("&log_format=custom&"), HasSubstr("was not sent")));

  SetPreference("talkback", "true");
  SetPreference("talkback_address", address);
  EXPECT_THAT(Run({"-p", "site", "-a", "talkback"}).errors, HasSubstr("404"));
  EXPECT_FALSE(Exists(record));

  std::filesystem::create_directories(directory + "site");
  std::ofstream(directory + "site/report") << "thanks";
  Output({"-p", "site", "-a", "build_database"});
  // The record may appear after the build has ended.
  EXPECT_TRUE(WaitFor([&] { return Exists(record); }));
  EXPECT_THAT(ReadFile(record), HasSubstr(address + "?" + request));
  EXPECT_THAT(Output({"-p", "site", "-a", "talkback"}), HasSubstr("Each profile reports once."));
}
