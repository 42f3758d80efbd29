// Profiles that show the log entries of others, and servers that give each other theirs.

#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>

#include "program/program_test.h"
#include "program/running_server.h"

using testing::HasSubstr;

namespace {

constexpr const char* password = "shared_password";
// Already encoded for a URL, since MakeProof signs the target exactly as it goes over the wire.
constexpr const char* allRows = "select%20*%20from%20main_table";

// Gives the value of the Korvane-Proof header: the seconds, a space, and the HMAC-SHA256 of
// "ksqlquery <seconds> <target>" in hexadecimal digits, with the password as key. The time is both
// readable and signed, so it cannot be changed without making the proof wrong.
std::string MakeProof(const std::string& key, const std::string& target, time_t time) {
  const std::string seconds = std::to_string(time);
  const std::string text = "ksqlquery " + seconds + " " + target;
  // Has room for the longest digest. HMAC sets the length to what it wrote, 32 bytes for SHA-256,
  // which become 64 digits.
  unsigned char signature[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), reinterpret_cast<const unsigned char*>(text.data()),
       text.size(), signature, &length);
  std::string proof = seconds + " ";
  for (unsigned i = 0; i < length; i++) {
    char digits[3];
    snprintf(digits, sizeof digits, "%02x", signature[i]);
    proof += digits;
  }
  return proof;
}

class MergedProfilesTest : public ProgramTest {
 protected:
  MergedProfilesTest() { AddLogProfile("web", KORVANE_SOURCE "/samples/apache_combined.log"); }

  // The log needs its lines before this is called, as the format is detected from them and the
  // database is built at once.
  void AddLogProfile(const std::string& name, const std::string& log) {
    Output({"-a", "new_profile", "-name", name, "-log", log});
    Output({"-p", name, "-a", "build_database"});
  }
  void AddLines(const std::string& log, int first, int count) {
    std::ofstream file(directory + log, std::ios::app);
    // Commas, backslashes, percent signs and the word NULL could be taken for separators, escapes
    // or missing values on the way from one database to another. As 5 and 4 have no common
    // divisor, 20 lines in a row have each page with each agent.
    constexpr const char* pages[] = {"/a,b", "/c\\d", "/e?f=NULL", "/%20g", "/index.html"};
    constexpr const char* agents[] = {" Opera/9.0, a \\ b", "-", "NULL", "Lynx\\n1"};
    for (int i = first; i < first + count; i++) {
      char time[40];
      snprintf(time, sizeof time, "%02d:%02d:%02d", i / 3600, i / 60 % 60, i % 60);
      file << "192.0.2." << i % 7 << " - - [05/Mar/2024:" << time << " +0000] \"GET " << pages[i % 5]
           << " HTTP/1.1\" 200 " << i << " \"-\" \"" << agents[i % 4] << "\"\n";
    }
  }
  // All but their numbers, in an order of their own.
  std::vector<std::string> Entries(const std::vector<std::string>& profiles) {
    // The rows of all the profiles go into one list, and equal ones are kept. So an entry that the
    // merged profile lost or took twice makes the lists differ.
    std::vector<std::string> entries;
    for (const std::string& profile : profiles) {
      std::istringstream rows(
          Run({"-p", profile, "-a", "esq", "-resolve_sql_itemnums", "true", "-sq", "select * from main_table"}).output);
      std::string row;
      // Drops the names of the columns. Of the other rows only the part from the first comma on is
      // kept, because a merged profile numbers its entries itself. A row without a comma would
      // make substr throw.
      std::getline(rows, row);
      while (std::getline(rows, row)) entries.push_back(row.substr(row.find(',')));
    }
    std::ranges::sort(entries);
    return entries;
  }
};

TEST_F(MergedProfilesTest, MergedProfileHasTheEntriesOfItsSubprofiles) {
  AddLines("a.log", 0, 30);
  AddLines("b.log", 10, 50);
  AddLogProfile("site_a", directory + "a.log");
  AddLogProfile("site_b", directory + "b.log");
  // Held by a pointer so that the test can stop it halfway.
  auto server = std::make_unique<RunningServer>(logAnalysisInfo);
  const std::string address = "127.0.0.1:" + std::to_string(server->port);
  // A bare name is a profile of this installation, and host:port/name is one on a server. This
  // server works on the same directory, so the commands below can change site_b while the merged
  // profile gets it over HTTP.
  Output({"-a", "new_profile", "-name", "all", "-merge", "site_a " + address + "/site_b"});
  Output({"-p", "all", "-a", "build_database"});
  // 30 and 50 entries make 80. The numbers 10 to 29 are in both logs and have to be there twice.
  EXPECT_EQ(Entries({"all"}), Entries({"site_a", "site_b"}));

  AddLines("a.log", 100, 3);
  AddLines("b.log", 200, 5);
  for (const char* site : {"site_a", "site_b"}) Output({"-p", site, "-a", "update_database"});
  // 3 lines from one log and 5 from the other: only what is new is counted, not all 88.
  EXPECT_THAT(Output({"-p", "all", "-a", "update_database"}), HasSubstr("New entries: 8."));
  EXPECT_EQ(Entries({"all"}), Entries({"site_a", "site_b"}));

  // The others get new numbers.
  Output({"-p", "site_b", "-a", "remove_database_data", "-f", "(page within '/index.html')"});
  // Of the 55 lines so far, 11 ask for /index.html: 14, 19 and so on to 59, and 204. More lines
  // come than were taken out, so the number of entries alone does not show that some have gone.
  AddLines("b.log", 300, 20);
  Output({"-p", "site_b", "-a", "update_database"});
  Output({"-p", "all", "-a", "update_database"});
  const std::vector<std::string> entries = Entries({"all"});
  EXPECT_EQ(entries, Entries({"site_a", "site_b"}));

  server.reset();
  AddLines("a.log", 400, 1);
  Output({"-p", "site_a", "-a", "update_database"});
  // The update fails as a whole, but still takes the new entry of site_a and keeps the earlier
  // ones of site_b, hence one more than before.
  const RunResult incomplete = Run({"-p", "all", "-a", "update_database"});
  EXPECT_EQ(incomplete.status, 255);
  EXPECT_THAT(incomplete.errors, HasSubstr("Newer entries are missing. site_b on " + address));
  EXPECT_EQ(Entries({"all"}).size(), entries.size() + 1);
  // What is here stays when a new copy cannot be made.
  EXPECT_EQ(Run({"-p", "all", "-a", "build_database"}).status, 255);
  EXPECT_EQ(Entries({"all"}).size(), entries.size() + 1);

  EXPECT_THAT(Output({"-p", "*", "-a", "recreate_profile"}), HasSubstr("'all' is a merged profile"));
}

TEST_F(MergedProfilesTest, RestoredAndDeletedSubprofilesLeaveNoEntriesBehind) {
  AddLines("a.log", 0, 30);
  AddLogProfile("site_a", directory + "a.log");
  const std::string database = logAnalysisInfo + "Databases/site_a", backup = directory + "backup";
  std::filesystem::copy(database, backup, std::filesystem::copy_options::recursive);
  // These five get into the merged database but are not in the backup. Once that is restored, they
  // have to leave the merged database, although site_a has nothing new.
  AddLines("a.log", 100, 5);
  Output({"-p", "site_a", "-a", "update_database"});
  Output({"-a", "new_profile", "-name", "all", "-merge", "site_a web"});
  Output({"-p", "all", "-a", "build_database"});

  std::filesystem::remove_all(database);
  // A directory cannot be renamed to one that has files in it, so the old one has to go first.
  std::filesystem::rename(backup, database);
  Output({"-p", "all", "-a", "update_database"});
  EXPECT_EQ(Entries({"all"}), Entries({"site_a", "web"}));

  // Only the profile goes; its database stays on the disk and must not be used any more.
  std::filesystem::remove(logAnalysisInfo + "profiles/web.cfg");
  EXPECT_THAT(Run({"-p", "all", "-a", "update_database"}).errors,
              HasSubstr("The entries of 'web' have been taken out"));
  Output({"-p", "all", "-a", "update_database"});
  EXPECT_EQ(Entries({"all"}), Entries({"site_a"}));
}

// Somebody merges profiles in the browser. From then on whoever reads the database gets what is new in the others.
TEST_F(MergedProfilesTest, ReadersGetNewEntries) {
  AddLines("a.log", 0, 4);
  AddLogProfile("site_a", directory + "a.log");
  RunningServer server(logAnalysisInfo);
  Browser browser(server.port);
  browser.SetUp(ReadFile("SetupCode"));
  EXPECT_THAT(browser.Get("/?dp=new_profile").body, HasSubstr("name=\"merge_site_a\""));
  // The server is named as its own source, so it has to answer for "web" while the new profile is
  // being built.
  const std::string others = "127.0.0.1:" + std::to_string(server.port) + "/web";
  const HttpResponse created = browser.Post("/?dp=new_profile", "merge=true&merge_site_a=true&others=" + others +
                                                                    "%0D%0A&profile_name=Both+Sites&build=true");
  EXPECT_THAT(created.Header("Location"), HasSubstr("dp=progress&p=both_sites"));
  const std::string outcome = "Databases/both_sites/outcome.cfg";
  // Building goes on after the response, and outcome.cfg says "running" until it ends.
  const auto waitForUpdate = [&] {
    EXPECT_TRUE(WaitFor([&] { return ReadFile(outcome).find("\"running\"") == std::string::npos; }));
  };
  waitForUpdate();
  EXPECT_EQ(Entries({"both_sites"}), Entries({"site_a", "web"}));
  EXPECT_THAT(browser.Get("/?dp=settings&p=both_sites").body, HasSubstr("on 127.0.0.1:"));

  AddLines("a.log", 100, 2);
  Output({"-p", "site_a", "-a", "update_database"});
  const auto passAMinute = [&] {
    std::string text = ReadFile(outcome);
    // The 9 characters of the searched text are skipped, so this is where the value starts. What
    // stands before the next quote becomes 1000, a time long ago, and the next reader finds the
    // last update too old.
    const size_t ended = text.find("ended = \"") + 9;
    WriteFile(outcome, text.replace(ended, text.find('"', ended) - ended, "1000"));
  };
  // So soon after the build, readers get the database as it is, without the two new entries.
  EXPECT_EQ(Entries({"both_sites"}).size() + 2, Entries({"site_a", "web"}).size());
  passAMinute();
  EXPECT_EQ(Entries({"both_sites"}), Entries({"site_a", "web"}));

  std::filesystem::remove_all(logAnalysisInfo + "Databases/web");
  passAMinute();
  EXPECT_EQ(browser.Get("/?dp=report&p=both_sites").status, 200);
  waitForUpdate();
  EXPECT_THAT(browser.Get("/?dp=report&p=both_sites").body, HasSubstr("Newer entries are missing. web on 127.0.0.1:"));
  // The report is still shown, with a message, but a query from the command line fails when newer
  // entries are missing.
  EXPECT_EQ(Run({"-p", "both_sites", "-a", "esq", "-sq", "select count(*) from main_table"}).status, 255);
}

TEST_F(MergedProfilesTest, SaysWhichProfileKeepsItWaitingToThoseWhoMaySeeThat) {
  AddLines("a.log", 0, 4);
  AddLogProfile("site_a", directory + "a.log");
  Output({"-a", "new_profile", "-name", "all", "-merge", "site_a web"});
  Output({"-p", "all", "-a", "build_database"});
  std::filesystem::remove(directory + "a.log");
  EXPECT_EQ(Run({"-p", "site_a", "-a", "update_database"}).status, 255);
  RunningServer server(logAnalysisInfo);
  Browser browser(server.port);
  browser.SetUp(ReadFile("SetupCode"));
  const std::string report = "/?dp=report&p=all";
  EXPECT_THAT(browser.Get(report).body, HasSubstr("The last update of site_a did not succeed"));
  // This user gets the merged profile only, so the page may tell him of the failure but not the
  // name of site_a.
  browser.Post("/?dp=users&user=",
               "username=office&password1=long+enough&password2=long+enough&role=role_2&profile=all");
  Browser viewer(server.port);
  viewer.SignIn("office", "long enough");
  const std::string page = viewer.Get(report).body;
  EXPECT_THAT(page, HasSubstr("The last update did not succeed"));
  EXPECT_THAT(page, testing::Not(HasSubstr("site_a")));
}

TEST_F(MergedProfilesTest, EachEntryOfAnotherFormatCountsOnce) {
  AddLogProfile("messages", KORVANE_SOURCE "/samples/syslog.log");
  Output({"-a", "new_profile", "-name", "all", "-merge", "web messages"});
  Output({"-p", "all", "-a", "build_database"});
  // The line breaks on both sides make the whole number count: 12 would not be found in 112.
  EXPECT_THAT(Output({"-p", "all", "-a", "esq", "-sq", "select sum(hits) as hits from main_table"}),
              HasSubstr("\n" + std::to_string(Entries({"web", "messages"}).size()) + "\n"));
}

// Databases of earlier versions do not know which entries lack a value; those of "web" know no times at all.
TEST_F(MergedProfilesTest, AveragesAreThoseOfTheSubprofiles) {
  const std::string log = "#Fields: date time c-ip cs-uri-stem time-taken\n2024-02-06 10:00:00 10.0.0.1 /a ";
  WriteFile("new.log", log + "100\n2024-02-06 10:00:00 10.0.0.1 /a -\n");
  AddLogProfile("new", logAnalysisInfo + "new.log");
  WriteFile("old.log", log + "500\n");
  Output({"-a", "new_profile", "-name", "old", "-log", logAnalysisInfo + "old.log"});
  std::string profile = ReadFile("profiles/old.cfg");
  const std::string count = "time_taken_count";
  // Each search finds the first place that is left, so the order matters: the average is made to
  // divide by hits, then the field itself is erased up to its closing brace, and then the empty
  // references to it. All this has to come before the build.
  profile.replace(profile.find(count), count.size(), "hits");
  profile.erase(profile.find(count), profile.find('}', profile.find(count)) + 1 - profile.find(count));
  for (size_t at; (at = profile.find(count + " = \"\"")) != profile.npos;) profile.erase(at, count.size() + 5);
  WriteFile("profiles/old.cfg", profile);
  Output({"-p", "old", "-a", "build_database"});

  Output({"-a", "new_profile", "-name", "all", "-merge", "new old web"});
  Output({"-p", "all", "-a", "build_database"});
  // The times are 100, none and 500 milliseconds. Two entries have one, so the average is 600 / 2,
  // or 0.3 seconds; dividing by all three would give 0.2.
  EXPECT_THAT(Output({"-v", "0", "-p", "all", "-a", "export_csv_table", "-rn", "cs_uri_stem"}),
              HasSubstr("/a,3,3,1,0.3\n"));
}

TEST_F(MergedProfilesTest, OnlyServersThatKnowThePasswordGetEntries) {
  SetPreference("password", password);
  const auto countRows = [&] { return Output({"-p", "web", "-a", "esq", "-sq", "select count(*) from main_table"}); };
  const std::string rowsBefore = countRows();
  // Never built, as it only serves to show that a merged profile is refused as a source.
  Output({"-a", "new_profile", "-name", "all", "-merge", "web"});
  RunningServer server(logAnalysisInfo);
  const time_t now = time(nullptr);
  const std::string good = std::string("/ksqlquery?p=web&q=") + allRows;
  const struct {
    std::string target, proof;
    int status;
    const char* answer;
  } cases[] = {
      {good, MakeProof(password, good, now), 200, "HEADER:"},
      {good, "", 403, "password"},
      {good, MakeProof("another", good, now), 403, "password"},
      {good, MakeProof(password, good + "%20", now), 403, "password"},
      {good, MakeProof(password, good, now - 3600), 403, "clocks"},
      {"/ksqlquery?p=web&q=drop%20table%20main_table", "", 400, "Only 'select"},
      {"/ksqlquery?p=web&q=delete%20from%20main_table%20where%20hits>0", "", 400, "Only 'select"},
      {std::string("/ksqlquery?p=../web&q=") + allRows, "", 400, "no such profile"},
      {std::string("/ksqlquery?p=all&q=") + allRows, "", 400, "merged itself"},
      {std::string("/ksqlquery?p=&q=") + allRows, "", 400, "no such profile"},
  };
  for (const auto& [target, proof, status, answer] : cases) {
    HttpConnection connection(server.port);
    // An empty proof means none where 403 is expected. With 400 a correct one is made here, so
    // that the query or the profile is the reason for the refusal.
    const std::string sent = proof.empty() && status == 400 ? MakeProof(password, target, now) : proof;
    connection.Send("GET " + target + " HTTP/1.0\r\n" + (sent.empty() ? "" : "Korvane-Proof: " + sent + "\r\n") +
                    "\r\n");
    const HttpResponse response = connection.Receive();
    EXPECT_EQ(response.status, status) << target;
    EXPECT_THAT(response.body, HasSubstr(answer)) << target;
  }
  // The refused statements would have removed the table or its rows.
  EXPECT_EQ(countRows(), rowsBefore);
}

}  // namespace
