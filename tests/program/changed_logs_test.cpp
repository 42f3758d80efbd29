// Builds and updates from logs that are no longer what they were.

#include "program/program_test.h"

using testing::HasSubstr;

namespace {

using Form = std::string (*)(int second);

// Adding 100 and dropping the first digit pads the seconds: 65 gives "10:11:05". The minutes start
// at 10 and need no padding, as long as the argument stays below 3000.
std::string Clock(int second) {
  return "10:" + std::to_string(second / 60 + 10) + ":" + std::to_string(second % 60 + 100).substr(1);
}
std::string Apache(int second) {
  return "192.0.2.1 - - [01/Dec/2026:" + Clock(second) + " +0000] \"GET /a HTTP/1.1\" 200 12 \"-\" \"Firefox/140.0\"\n";
}
// The number is 10:00:00 UTC on 2026-12-01, so these entries fall on the same day as those of the
// other forms.
std::string Json(int second) {
  return R"({"ts":)" + std::to_string(1796119200 + second) +
         R"(.5,"request":{"remote_ip":"192.0.2.1","method":"GET","uri":"/a"},"status":200,"size":12})" + "\n";
}
std::string Syslog(int second) {
  return "Dec  1 " + Clock(second) + " host cron[7]: started\n";
}
std::string Dated(int second) {
  return "2026-12-01 " + Clock(second) + " started\n";
}
std::string Login(int second) {
  return "Dec  1 " + Clock(second) + " host sshd[7]: Accepted publickey for anna from 192.0.2.1 port 5012 ssh2\n";
}

class ChangedLogTest : public ProgramTest {
 protected:
  // The file is written anew from the whole text, so its beginning stays the same and an update
  // finds only the added lines new. The counter runs on when the log is cleared, which keeps lines
  // from repeating; the limit of 3000 keeps the minutes of Clock at 59 or less.
  void Append(int lines, Form form) {
    for (int i = 0; i < lines; i++) log += form(second++ % 3000);
    WriteFile("site.log", log);
  }
  void MakeProfile(const std::string& name, Form form, const std::string& format = "") {
    log.clear();
    Append(60, form);
    Output({"-a", "new_profile", "-name", name, "-log", logAnalysisInfo + "site.log", "-format", format});
    Output({"-p", name, "-a", "build_database", "-v", "0"});
  }
  int Update(const std::string& name) { return Run({"-p", name, "-a", "update_database"}).status; }
  std::string Outcome(const std::string& name) { return ReadFile("Databases/" + name + "/outcome.cfg"); }

  std::string log;
  int second = 0;
};

}  // namespace

TEST_F(ChangedLogTest, NoUpdateSucceedsWhenTheLogHasAnotherFormat) {
  const struct {
    const char* name;
    Form before, after;
  } cases[] = {{"apache", Apache, Json}, {"syslog", Syslog, Json}, {"dated", Dated, Json}, {"json", Json, Apache}};
  for (const auto& [name, before, after] : cases) {
    MakeProfile(name, before);
    Append(60, after);
    // A failed update must not count the lines as read, so the second night meets the same 60
    // lines and fails again.
    for (int night = 0; night < 2; night++) {
      EXPECT_EQ(Update(name), 255) << name;
      EXPECT_THAT(Outcome(name), HasSubstr("No line of the log gives an entry")) << name;
    }
    // One good line is enough for success: 60 lines left over and this one make the 61.
    Append(1, before);
    EXPECT_EQ(Update(name), 0) << name;
    EXPECT_THAT(Outcome(name), HasSubstr("Entries added: 1, from 61 lines")) << "all were still to be read";
  }
}

TEST_F(ChangedLogTest, AFewOddLinesAreNoFault) {
  MakeProfile("site", Apache);
  // The odd line is reported but stays unread, which is why the next update counts 2 lines for 1
  // entry.
  Append(1, Dated);
  EXPECT_EQ(Update("site"), 0);
  EXPECT_THAT(Outcome("site"), HasSubstr("1 line is not in the format of the log"));
  Append(1, Apache);
  EXPECT_EQ(Update("site"), 0);
  EXPECT_THAT(Outcome("site"), HasSubstr("Entries added: 1, from 2 lines"));
  // Unread lines add up over the updates: 3, 6 and 9 are let pass, 12 are a failure.
  for (int status : {0, 0, 0, 255}) {
    Append(3, Dated);
    EXPECT_EQ(Update("site"), status);
  }

  // Lines of other programs in a log that many share.
  MakeProfile("logins", Login, "openssh");
  // These lines have the shape of the log but come from cron, so even 60 of them are no fault.
  Append(60, Syslog);
  EXPECT_EQ(Update("logins"), 0);
  EXPECT_THAT(Outcome("logins"), HasSubstr("There was nothing new in the log.\""));
}

TEST_F(ChangedLogTest, BuildsSayWhatTheyLeaveOut) {
  MakeProfile("site", Apache);
  for (int odd : {10, 20}) {
    log.clear();
    Append(100, Apache);
    Append(odd, Dated);
    // A last line without its line end may still be being written. It counts neither as read nor
    // as odd, so the totals stay at 110 and 120.
    log += "192.0.2.1 - -";
    WriteFile("site.log", log);
    const RunResult run = Run({"-p", "site", "-a", "build_database", "-v", "0"});
    EXPECT_THAT(run.errors, testing::StartsWith("site: Lines read: " + std::to_string(100 + odd)));
    EXPECT_THAT(Outcome("site"), HasSubstr(std::to_string(odd) + " lines are not in the format of the log. The last"));
    // 10 odd lines among 110 are only mentioned; 20 among 120 also mark the database as lacking
    // lines.
    EXPECT_EQ(Outcome("site").find("lacks_lines") != std::string::npos, odd > 10);
  }
}

TEST_F(ChangedLogTest, UpdatesNameTheColumnThatANewTableCallsSomethingElse) {
  WriteFile("jan.csv", "when,bytes,site\n2026-01-05,70,a\n2026-01-06,30,b\n");
  Output({"-a", "new_profile", "-name", "site", "-log", logAnalysisInfo + "*.csv"});
  Output({"-p", "site", "-a", "build_database", "-v", "0"});
  // The second column has another name than in jan.csv, from which the profile was made.
  WriteFile("feb.csv", "when,traffic,site\n2026-02-05,50,a\n");
  const std::vector<std::string> update = {"-p", "site", "-a", "update_database", "-v", "0"};
  EXPECT_THAT(Run(update).errors, HasSubstr("feb.csv' has no column 'bytes'"));
  EXPECT_THAT(Outcome("site"), HasSubstr("feb.csv' has no column 'bytes'"));
  EXPECT_EQ(Run(update).errors, "") << "nothing is new";
}

TEST_F(ChangedLogTest, NoBuildLosesWhatCanNoLongerBeRead) {
  Append(60, Apache);
  WriteFile("site.log.1", log);
  log.clear();
  Append(60, Apache);
  Output({"-a", "new_profile", "-name", "site", "-log", logAnalysisInfo + "site.log*"});
  const std::vector<std::string> build = {"-p", "site", "-a", "build_database", "-v", "0"};
  Output(build);
  // The length is given because the last of the six bytes is zero, where a plain literal would
  // end. Only the 60 entries of site.log could be read now, fewer than the 120 in the database, so
  // the build must fail and keep the old one.
  WriteFile("site.log.1", std::string("\xFD\x37zXZ\0", 6));
  const RunResult run = Run(build);
  EXPECT_EQ(run.status, 255);
  EXPECT_THAT(run.errors, HasSubstr("stays as it is, with 120 entries: the new one would have 60"));
  EXPECT_THAT(run.errors, HasSubstr("site.log.1' was not read: it is packed in a form that cannot be read (xz)"));
  EXPECT_THAT(Output({"-p", "site", "-a", "esq", "-sq", "select count(*) from main_table"}), HasSubstr("120"));
}
