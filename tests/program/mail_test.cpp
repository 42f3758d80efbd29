// Mails of the program, as mail programs read them.

#include <signal.h>

#include <algorithm>
#include <filesystem>

#include "base/sstring.h"
#include "paths.h"
#include "program/program_test.h"
#include "program/running_server.h"
#include "support/mail_server.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Each test has a mail server of its own and a profile "web" whose database is built, so that it
// can count its mails from 1. Mails are sent from the command line, from a page, or by a job, and
// are then read back from the server.
class MailTest : public ProgramTest {
 protected:
  MailTest() {
    std::filesystem::copy(KORVANE_INSTALLATION "/LogAnalysisInfo/Fonts", logAnalysisInfo + "Fonts");
    std::string log;
    for (int i = 0; i < 6; i++) {
      log += "10.0.0." + std::to_string(i) + " - - [0" + std::to_string(i + 1) + "/Mar/2024:10:00:00 +0000] \"GET " +
             (i < 4 ? "/st\xC3\xBChle/a" : "/<b>{=1+1=}$x\x1b[2J") + " HTTP/1.1\" 200 99 \"-\" \"Mozilla/5.0\"\n";
    }
    WriteFile("web.log", log);
    Output({"-a", "new_profile", "-name", "web", "-log", logAnalysisInfo + "web.log"});
    Output({"-p", "web", "-a", "build_database", "-v", "0"});
  }

  // The server is given for this run only, so the preferences on disk stay as they are. The result
  // is returned unchecked, because some callers want the errors.
  RunResult Send(const std::string& report, const std::string& recipients, const std::string& place) {
    return Run({"-p", "web", "-a", "send_report_by_email", "-rn", report, "-to", recipients,
                "-preferences.email.smtp_server", place});
  }

  // Names who wants to hear of the profile, which is made from "web" when there is none.
  void TellOf(const std::string& name, const std::string& address) {
    const std::string option = "actions_email_address = \"";
    std::string profile = ReadFile("profiles/web.cfg");
    // The first word of the file is the name of its node and has to match the file name. The rest
    // is copied, and so mails about the copies still begin with "web:".
    profile.replace(0, profile.find(' '), name);
    const size_t begin = profile.find(option) + option.size();
    WriteFile("profiles/" + name + ".cfg", profile.replace(begin, profile.find('"', begin) - begin, address));
  }

  const TestMailServer server;
};

TEST_F(MailTest, AReportArrivesWithItsGraph) {
  const RunResult result = Send("page", "B\xC3\xBCro <b@example.com>", server.GetPlace());
  EXPECT_EQ(result.status, 0) << result.errors;
  ASSERT_EQ(server.CountMails(), 1);
  // The expression is Python, with "mail" as the message of the given number.
  auto read = [&](const std::string& expression) { return server.Read(1, expression); };
  EXPECT_EQ(read("mail['subject']"), "web: Pages, 01/Mar/2024 \xE2\x80\x93 06/Mar/2024");
  // The order matters below, where part 4 of the walk is taken as the image.
  EXPECT_EQ(read("[part.get_content_type() for part in mail.walk()]"),
            "['multipart/related', 'multipart/alternative', 'text/plain', 'text/html', 'image/png']");
  // The escape character must arrive as the four visible characters \x1b, or it could steer the
  // terminal of the reader.
  EXPECT_THAT(read("mail.get_body(('plain',)).get_content()"),
              AllOf(HasSubstr("  /st\xC3\xBChle/\n"), HasSubstr("  /<b>{=1+1=}$x\\x1b[2J\n")));
  const std::string html = read("mail.get_body(('html',)).get_content()");
  EXPECT_THAT(html, HasSubstr(">/&lt;b&gt;&#123;=1+1=}&#36;x"));
  // The address in the page has no angle brackets while the header has them, so they are stripped
  // before the two are compared.
  EXPECT_THAT(html, HasSubstr("src=\"cid:" + read("list(mail.walk())[4]['content-id'].strip('<>')")));
  // These are the 8 bytes of the PNG signature, the length 13 of the first chunk and its type
  // IHDR.
  EXPECT_EQ(read("list(mail.walk())[4].get_content()[:16]"), R"(b'\x89PNG\r\n\x1a\n\x00\x00\x00\rIHDR')");
  EXPECT_EQ(read("[list(mail.walk())[4].get_filename(), list(mail.walk())[4].get_param('name')]"),
            "['page_1.png', 'page_1.png']");
  // By the same name mail programs would show the graph of another day.
  Output({"-p", "web", "-a", "send_report_by_email", "-rn", "page", "-to", "b@example.com", "-volatile.dates",
          "2024-03-02~2024-03-05", "-preferences.email.smtp_server", server.GetPlace()});
  const std::string name = "list(mail.walk())[4]['content-id']";
  EXPECT_NE(server.Read(2, name), read(name));
  // The graph passes through a file on its way into the mail, which must not stay behind.
  for (const std::string& file : Files()) EXPECT_FALSE(file.starts_with("TemporaryFiles/")) << file;
}

TEST_F(MailTest, SaysWhatIsMissing) {
  // Recipients, server and report are checked before anything is sent, so these runs need no mail
  // server.
  EXPECT_THAT(Send("page", "", "127.0.0.1").errors, HasSubstr("Name them with -to"));
  EXPECT_THAT(Send("page", "b@example.com", "").errors, HasSubstr("No mail server is known."));
  EXPECT_THAT(Send("nothing", "b@example.com", "127.0.0.1").errors, HasSubstr("There is no report 'nothing'"));
}

TEST_F(MailTest, APageMailsWhatItShows) {
  auto readPage = [&](Browser& browser) { return browser.Get("/?dp=report&p=web&r=page").body; };
  {
    // The block ends the first server before the preferences change. The account that is set up
    // here is the one that signs in to the second server.
    RunningServer webServer(logAnalysisInfo);
    Browser browser(webServer.port);
    browser.SetUp(ReadFile("SetupCode"));
    EXPECT_THAT(readPage(browser), Not(HasSubstr(">Mail</button>"))) << "nobody would take it";
  }
  WriteFile("preferences.cfga", "preferences = { email = { smtp_server = \"" + server.GetPlace() + "\" } }");

  RunningServer webServer(logAnalysisInfo);
  Browser browser(webServer.port);
  browser.SignIn("admin", "top-secret");
  EXPECT_THAT(readPage(browser), HasSubstr(">Mail</button>"));
  // The filter keeps the four hits on the folder with the umlaut, which is why the mail has to say
  // 4 and name the page inside the folder.
  const std::string view = "/?dp=report&p=web&r=page&f=page~in~/st%C3%BChle/";
  const HttpResponse sent = browser.Post(view, "to=b%40example.com");
  EXPECT_EQ(sent.status, 303) << sent.body;
  const std::string shown = browser.Get("/" + sent.Header("Location")).body;
  EXPECT_THAT(shown, HasSubstr("The report was mailed to b@example.com."));
  EXPECT_THAT(shown, Not(HasSubstr("saved=")));
  // The test server refuses this address, so the attempt adds no mail and the count stays at 1.
  EXPECT_THAT(browser.Post(view, "to=nobody%40example.com").body, HasSubstr("nobody has this name"));
  ASSERT_EQ(server.CountMails(), 1);
  EXPECT_THAT(server.Read(1, "mail.get_body(('plain',)).get_content()"),
              AllOf(HasSubstr("          4  Hits\n"), HasSubstr("  /st\xC3\xBChle/a\n")))
      << "nobody can open a folder in a mail";

  browser.Post("/?dp=users&user=",
               "username=office&password1=long+enough&password2=long+enough&role=role_2&profile=web");
  Browser viewer(webServer.port);
  viewer.SignIn("office", "long enough");
  readPage(viewer);
  // One address and 99 more make 100, which a viewer may still send to at once. A single further
  // address is then refused, while the administrator is not held back. The hundred addresses take
  // one mail, so the count goes from 1 to 3 with that of the administrator.
  std::string most = "to=x%40example.com";
  for (int i = 1; i < 100; i++) most += ",x%40example.com";
  EXPECT_EQ(viewer.Post(view, most).status, 303);
  EXPECT_THAT(viewer.Post(view, "to=b%40example.com").body, HasSubstr("within an hour"));
  EXPECT_EQ(browser.Post(view, "to=b%40example.com").status, 303) << "an administrator may";
  EXPECT_EQ(server.CountMails(), 3);
}

TEST_F(MailTest, AQuestionHasOneAnswerOnAllRoads) {
  std::string profile = ReadFile("profiles/web.cfg");
  const std::string reports = "    reports = {\n";
  const std::string table =
      " = { report_element_type = table ending_row = 0 header = { hostname = \"\" hits = \"\" } }\n";
  // Two equal tables in one report show whether a road leaves out or mixes up the second one.
  profile.insert(profile.find(reports) + reports.size(),
                 "visits = { report_elements = { visits" + table + "again" + table + "} }\n");
  WriteFile("profiles/web.cfg", profile);

  // The dates from 02 to 05/Mar leave the hosts 1 to 4, and the folder leaves out 4, so each table
  // must name the hosts 1, 2 and 3. The address of the page further down asks for the same thing
  // in its own spelling.
  const auto run = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.end(), {"-v", "0", "-p", "web", "-rn", "visits", "-volatile.dates",
                                       "2024-03-02~2024-03-05", "-f", "page within 'st\xC3\xBChle'"});
    return Output(arguments);
  };
  const std::string printed = run({"-a", "export_csv_table"});
  run({"-a", "generate_report_files", "-od", logAnalysisInfo + "pages"});
  run({"-a", "send_report_by_email", "-to", "b@example.com", "-preferences.email.smtp_server", server.GetPlace()});
  RunningServer webServer(logAnalysisInfo);
  Browser browser(webServer.port);
  browser.SetUp(ReadFile("SetupCode"));
  const std::string view = "/?dp=report&p=web&r=visits&d=2024-03-02~2024-03-05&f=page~in~/st%C3%BChle/";
  const std::pair<const char*, std::string> roads[] = {
      {"table", printed},
      {"file", ReadFile("pages/visits.html")},
      {"mail", server.Read(1, "mail.get_body(('plain',)).get_content()")},
      {"CSV of the page", browser.Get(view + "&as=csv").body}};
  for (const auto& [road, text] : roads) {
    std::string visitors;
    // The text "10.0.0." has 7 characters, so the digit behind it is the last part of the address.
    // Collecting these digits makes the roads comparable although their layouts differ: two tables
    // give "123123".
    for (size_t at = 0; (at = text.find("10.0.0.", at)) != text.npos; at += 7) visitors += text[at + 7];
    EXPECT_EQ(visitors, "123123") << road << text;
  }
}

TEST_F(MailTest, ATaskTriesAgainWhenAPageCannotMailAtOnce) {
  WriteFile("preferences.cfga", "preferences = { email = { smtp_server = \"" + server.GetPlace() + "\" } }");
  RunningServer webServer(logAnalysisInfo);
  Browser browser(webServer.port);
  browser.SetUp(ReadFile("SetupCode"));
  const std::string view = "/?dp=report&p=web&r=page";
  browser.Get(view);
  // One recipient is served and the other put off, so the page has to tell both and leave the
  // second to a task.
  EXPECT_THAT(browser.Post(view, "to=b%40example.com,later1%40example.com").body,
              AllOf(HasSubstr("The mail has to wait."), HasSubstr("The mail went to b@example.com.")));
  const std::string outcome = "Databases/web/mail.outcome.cfg";
  ASSERT_TRUE(WaitFor([&] { return Exists(outcome); }));
  const std::string tasks = browser.Get("/?dp=tasks").body;
  EXPECT_THAT(tasks, HasSubstr("Mailing the report"));
  const std::string button = "name=\"cancel\" value=\"";
  // The number of the task is read from its button, where atoi stops at the closing quote.
  // Cancelling ends the task, which would otherwise go on trying after the test.
  browser.Post("/?dp=tasks", "cancel=" + std::to_string(atoi(tasks.c_str() + tasks.find(button) + button.size())));
  EXPECT_TRUE(WaitFor([&] { return Contains(ReadFile(outcome), "state = \"cancelled\""); }));
}

TEST_F(MailTest, APageTellsWhichMailsOfAJobWereLostWithTheMachine) {
  WriteFile("preferences.cfga", "preferences = { email = { smtp_server = \"127.0.0.1:1\" } }");
  // The job is due in each minute, so the scheduler starts it at once. No mail server answers at
  // port 1, so the mail stays undelivered.
  WriteFile("schedule.cfg", R"(schedule = { job = { month = * day = * hour = * minute = * actions = {
    0 = { type = send_report_by_email profile = web options = { rn = page to = "b@example.com, c@example.com" } } } } })");
  Run({"-scheduler"});
  const auto isTaken = [&] {
    return std::ranges::any_of(Files(), [](auto& file) { return file.ends_with(".taken"); });
  };
  // Only when this file exists has the task taken over the mail. Killing it earlier would test a
  // job that had not come to its mail.
  ASSERT_TRUE(WaitFor(isTaken));
  const std::string outcome = ReadFile("JobOutcomes/job.outcome.cfg"), id = "task_id = \"";
  // The id of the task is that of its process. SIGKILL leaves it no time to write an outcome, as
  // when the machine goes down, so the state "interrupted" has to be worked out by whoever asks
  // later.
  kill(atoi(outcome.c_str() + outcome.find(id) + id.size()), SIGKILL);
  std::string shown;
  EXPECT_TRUE(WaitFor([&] {
    shown = Evaluate("get_job_outcome('job', 'volatile.outcome'); volatile.outcome.state . volatile.outcome.text");
    return Contains(shown, "interrupted");
  }));
  EXPECT_THAT(shown, HasSubstr("b@example.com, c@example.com"));
}

TEST_F(MailTest, AJobMailsAReportAndSaysThatItsUpdateFailed) {
  WriteFile("preferences.cfga", "preferences = { email = { smtp_server = \"" + server.GetPlace() + "\" } }");
  {
    RunningServer webServer(logAnalysisInfo);
    Browser browser(webServer.port);
    browser.SetUp(ReadFile("SetupCode"));
    browser.Get("/?dp=job&job=");
    const std::string job = "label=Monday&month=*&day=monday&hour=7&minute=30&type_0=update_database&profile_0=*";
    const std::string mail = "&type_1=send_report_by_email&profile_1=web&report_1=page&dates_1=";
    // Adding a step shows the form again: the first step keeps its profile "*", and the new one
    // comes with empty fields.
    EXPECT_THAT(browser.Post("/?dp=job&job=", job + "&add=true&type=send_report_by_email").body,
                AllOf(HasSubstr("name=\"profile_0\" value=\"*\""), HasSubstr("name=\"profile_1\" value=\"\""),
                      HasSubstr("name=\"to_1\"")));
    // Here a step was chosen but the button to add it was not pressed. The job must not be saved
    // without it, so the form comes back with the new step and asks for its profile.
    EXPECT_THAT(browser.Post("/?dp=job&job=", job + "&type=send_report_by_email").body,
                AllOf(HasSubstr("Enter the name of a profile"), HasSubstr("name=\"to_1\"")))
        << "chosen, not added";
    EXPECT_THAT(browser.Post("/?dp=job&job=", job + mail).body, HasSubstr("Enter who is to get the mail."));
    EXPECT_EQ(browser.Post("/?dp=job&job=", job + mail + "&to_1=b%40example.com").status, 303);
  }
  // Without its log the update of the first step fails. The mail of the second step must go out
  // all the same and say that its numbers may be old.
  std::filesystem::remove(logAnalysisInfo + "web.log");
  Run({"-a", "run_scheduler_task", "-tnn", "job_1"});
  ASSERT_EQ(server.CountMails(), 1);
  for (const char* part : {"plain", "html"}) {
    // The path of the log would tell recipients about the machine, so neither form of the mail may
    // hold it. The same goes for the report files below.
    EXPECT_THAT(server.Read(1, "mail.get_body(('" + std::string(part) + "',)).get_content()"),
                AllOf(HasSubstr("The last update did not succeed"), HasSubstr("Sent by the job Monday."),
                      Not(HasSubstr(logAnalysisInfo))));
  }
  Output({"-p", "web", "-a", "generate_report_files", "-rn", "page", "-od", logAnalysisInfo + "pages"});
  EXPECT_THAT(ReadFile("pages/page.html"),
              AllOf(HasSubstr("The last update did not succeed"), Not(HasSubstr(logAnalysisInfo))));
}

// A form that showed them wrongly would save them wrongly.
TEST_F(MailTest, PagesUnderstandJobsThatWereWrittenByHand) {
  // The two steps spell their options differently: by long names, and as one line of command-line
  // options with quotes. Day and hour are written as "Monday" and "07", where the form has the
  // values "monday" and "7".
  WriteFile("schedule.cfg", R"(schedule = { hand = { month = * day = Monday hour = 07 minute = 7 actions = {
    0 = { type = send_report_by_email profile = web options = { report_name = page recipients = "b@example.com" } }
    1 = { type = send_report_by_email profile = web extra_options = "-rn page -to 'c@example.com, d@example.com'" }
  } } a_b = { label = Line } "a.b" = { label = Dot } })");
  RunningServer webServer(logAnalysisInfo);
  Browser browser(webServer.port);
  browser.SetUp(ReadFile("SetupCode"));
  EXPECT_THAT(browser.Get("/?dp=tasks").body,
              AllOf(HasSubstr("Mondays at 07:07"), HasSubstr("Mail the report Pages of web to b@example.com, then"),
                    HasSubstr("then mail the report Pages of web to c@example.com, d@example.com")));
  EXPECT_THAT(browser.Get("/?dp=job&job=hand").body,
              AllOf(HasSubstr("\"monday\" selected"), HasSubstr("\"7\" selected>07<"),
                    HasSubstr("\"minute\" aria-label=\"Minute\"><option value=\"7\" selected>07<"),
                    HasSubstr("value=\"b@example.com\""), HasSubstr("value=\"c@example.com, d@example.com\"")));
  // The names a_b and a.b differ in one character and must not be taken for each other.
  EXPECT_THAT(browser.Get("/?dp=job&job=a.b").body, HasSubstr("<h1>Dot</h1>"));
}

TEST_F(MailTest, TellsWhatHasFailedInAJob) {
  WriteFile("preferences.cfga", "preferences = { email = { smtp_server = \"" + server.GetPlace() + "\" } }");
  TellOf("web", "b@example.com");
  std::filesystem::remove(logAnalysisInfo + "web.log");
  // Each case is a job with a single step and the beginning of the reason expected for it. The
  // command prints two lines of errors, of which the reason gives the last. A pattern that fits no
  // profile is a failure too, not a step with nothing to do.
  const struct {
    const char *action, *reason;
  } cases[] = {
      {"type = update_database profile = *", "web: Updating the database has failed. There is no log file"},
      {"type = send_report_by_email profile = web options = { rn = nosuch to = \"c@example.com\" }",
       "web: Mailing the report has failed. There is no report 'nosuch'"},
      {"type = run_command command = \"echo no reply >/dev/stderr; echo gone >&2; exit 3\"",
       "The command of the job has failed (exit status 3). gone"},
      {"type = update_database profile = gone", "No profile is named 'gone'."},
      {"type = update_database profile = \"pattern:x*\"", "No profile is named 'x*'."},
  };
  int mails = 0;
  for (const auto& [action, reason] : cases) {
    WriteFile("schedule.cfg",
              "schedule = { job = { label = Nightly actions = { 0 = { " + std::string(action) + " } } } }");
    EXPECT_EQ(Run({"-a", "run_scheduler_task", "-tnn", "job"}).status, 255);
    EXPECT_THAT(ReadFile("JobOutcomes/job.outcome.cfg"), AllOf(HasSubstr("state = \"failed\""), HasSubstr(reason)));
    // Each failed job adds one mail, and no more, even when the step itself could have sent one
    // about its profile.
    ASSERT_EQ(server.CountMails(), ++mails) << reason;
    EXPECT_THAT(server.Read(mails, "mail['subject'] + '\\n' + mail.get_content()"),
                StartsWith("The job Nightly has failed\n" + std::string(reason)));
  }
}

// Who is named beside different others gets one mail, too. Customers read of their own profiles alone.
TEST_F(MailTest, AStepForSeveralProfilesSendsOneMailToEachAddress) {
  WriteFile("preferences.cfga", "preferences = { email = { smtp_server = \"" + server.GetPlace() + "\" } }");
  // The first four letters make the address, so anna1 and anna2 share one, while the boss is named
  // in all five profiles.
  for (const std::string name : {"anna1", "anna2", "bert", "carl", "web"})
    TellOf(name, "The Boss <boss@x.example>, " + name.substr(0, 4) + "@x.example");
  std::string profile = ReadFile("profiles/carl.cfg");
  // Only carl gets a log that does not exist, so the update succeeds for the four other profiles.
  WriteFile("profiles/carl.cfg", profile.replace(profile.find("web.log"), 7, "gone.log"));
  // The steps fail in different ways: one profile of several, a profile that does not exist, and a
  // command whose error text names another customer.
  WriteFile("schedule.cfg", R"(schedule = { job = { actions = { 0 = { type = update_database profile = "*" }
    1 = { type = update_database profile = "dora" }
    2 = { type = run_command command = "echo anna1 >&2; exit 3" } } } })");
  // The static counter keeps its place between calls, so each call returns only the mails that are
  // new. They are grouped by the first four characters of the address, and several mails to one
  // address are joined in the order of their arrival.
  const auto readMails = [&] {
    static int last = 0;
    std::map<std::string, std::string> mails;
    while (last < server.CountMails()) {
      last++;
      mails[server.Read(last, "mail['x-to'][:4]")] += server.Read(last, "mail['subject'] + '|' + mail.get_content()");
    }
    return mails;
  };
  EXPECT_EQ(Run({"-a", "run_scheduler_task", "-tnn", "job"}).status, 255);
  EXPECT_THAT(ReadFile("JobOutcomes/job.outcome.cfg"), HasSubstr("(exit status 3). anna1"));
  auto mails = readMails();
  // The finished updates go to boss, anna, bert and web, which makes 4. The failed job is told to
  // these and to carl, which makes 5.
  EXPECT_EQ(server.CountMails(), 4 + 5) << "of what is done, and of the job";
  EXPECT_THAT(mails["boss"], StartsWith("4 profiles: Updating the database is done|web: "));
  EXPECT_THAT(mails["anna"],
              AllOf(StartsWith("2 profiles: Updating the database is done|web: "), Not(HasSubstr("gone"))));
  // The owner of bert learns that the job has failed but reads neither the output of the command
  // nor the log path of carl.
  EXPECT_THAT(mails["bert"],
              AllOf(StartsWith("web: Updating the database is done|"), HasSubstr("An administrator finds the reason"),
                    Not(HasSubstr("anna")), Not(HasSubstr("gone"))));
  EXPECT_THAT(mails["carl"], AllOf(StartsWith("The job job has failed|carl: "), HasSubstr("gone.log")));

  EXPECT_EQ(Run({"-p", "*", "-a", "update_database"}).status, 255);
  mails = readMails();
  EXPECT_THAT(mails["anna"], StartsWith("2 profiles: Updating the database is done|web: "));
  EXPECT_THAT(mails["carl"], AllOf(StartsWith("web: Updating the database has failed|"), HasSubstr("gone.log")));
  // The update without a job sends 4 mails about success, as before, and 2 about the failure of
  // carl, to carl and the boss.
  EXPECT_EQ(server.CountMails(), 9 + 6);
}

// A second time it may be the fault of the update, which would end each start of the server.
TEST_F(MailTest, AnInterruptedJobUpdatesOnceMoreAndTellsWhatItLeavesOut) {
  WriteFile("preferences.cfga", "preferences = { email = { smtp_server = \"" + server.GetPlace() + "\" } }");
  TellOf("web", "b@example.com");
  // There is no 31 February, so the schedule never starts this job, and what runs is only the
  // interrupted one.
  WriteFile("schedule.cfg", R"(schedule = { job = { month = 2 day = 31 hour = 0 minute = 0 actions = {
    0 = { type = run_command command = "exit 1" } 1 = { type = update_database profile = web }
    2 = { type = send_report_by_email profile = web options = { rn = page to = "c@example.com" } } } } })");
  const std::string notMailed = "web: Mailing the report has failed. The job was";
  int mails = 0;
  for (const bool isFirstTime : {true, false}) {
    const std::string originator = isFirstTime ? "run_scheduler_task" : "resumed_job";
    // The files describe a job that stopped in step 1, the update, after step 0 had failed. The
    // originator tells whether it was resumed before.
    WriteFile("JobOutcomes/job.outcome.cfg",
              "outcome = { state = running task_id = 7 begun = 4000000000 originator = " + originator + " }");
    WriteFile("JobOutcomes/job.step", R"(progress = { step = 1 failed = { 0 = { reason = "The command failed." } } })");
    Run({"-scheduler"});
    EXPECT_TRUE(WaitFor([&] { return Contains(ReadFile("JobOutcomes/job.outcome.cfg"), "state = \"failed\""); }));
    // The first time the update runs again and mails its success, and then the job mails its
    // failure because the report was left out: 2 mails. The second time the update is left out as
    // well, so only the mail of the job comes, and the total is 3.
    mails += isFirstTime ? 2 : 1;
    ASSERT_TRUE(WaitFor([&] { return server.CountMails() == mails; }));
    // The reason stored for step 0 comes first, so a failure from before the interruption is not
    // lost.
    EXPECT_THAT(server.Read(mails, "mail.get_content()"),
                StartsWith("The command failed.\n" +
                           (isFirstTime ? notMailed : "web: Updating the database has failed. The job was")));
  }
  EXPECT_THAT(server.Read(1, "mail['subject']"), HasSubstr("Updating the database is done"));
}

TEST_F(MailTest, AnActionFailsWithItsMailUnlessItSeesToThat) {
  const std::string send =
      "send_email(\"a@example.com\", \"nobody@example.com\", \"Text\", \"" + server.GetPlace() + "\"); ";
  // The script goes on to its end in spite of the refused mail, and still the run has to fail,
  // since nothing in it looks at the error.
  AddAction("careless", send + "\"done\"");
  // Emptying the variable tells the program that the script has dealt with the error.
  AddAction(
      "careful",
      send + "if (volatile.send_email_error_message ne \"\") then volatile.send_email_error_message = \"\"; \"done\"");
  const RunResult careless = Run({"-a", "careless"});
  EXPECT_EQ(careless.status, 255);
  EXPECT_THAT(careless.output, HasSubstr("done"));
  EXPECT_THAT(careless.errors, HasSubstr("nobody has this name"));
  EXPECT_EQ(Run({"-a", "careful"}).status, 0);
  std::string action = ReadFile("actions/careful.cfg");
  // With an address that the server accepts, the same script must also cope with finding no error.
  WriteFile("actions/careful.cfg", action.replace(action.find("nobody@"), 6, "anna"));
  EXPECT_EQ(Run({"-a", "careful"}).status, 0) << "there is nothing to see to";
}

TEST_F(MailTest, TellsHowUpdatesHaveEnded) {
  // The address comes with the options of the run, so the profile itself names nobody.
  auto update = [&](const std::string& place) {
    return Run({"-p", "web", "-a", "update_database", "-network.actions_email_address", "b@example.com",
                "-preferences.email.smtp_server", place});
  };
  // The database was built from this log before, so the update succeeds without adding an entry,
  // and the mail says so.
  EXPECT_EQ(update(server.GetPlace()).status, 0);
  std::filesystem::remove(logAnalysisInfo + "web.log");
  EXPECT_EQ(update(server.GetPlace()).status, 255);
  ASSERT_EQ(server.CountMails(), 2);
  auto read = [&](int number) { return server.Read(number, "mail['subject'] + '\\n' + mail.get_content()"); };
  EXPECT_THAT(read(1), StartsWith("web: Updating the database is done\nThere was nothing new in the log."));
  EXPECT_THAT(read(2), AllOf(StartsWith("web: Updating the database has failed\n"), HasSubstr("There is no log file")));

  const std::string errors = update("no server").errors;
  // The failure of the update is what the user has to know first, so it must be printed before the
  // one of the mail.
  EXPECT_LT(errors.find("There is no log file"), errors.find("'no server' is no mail server")) << errors;
}
