// The pages with reports, read as a browser reads them.

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <regex>
#include <set>
#include <thread>

#include "program/program_test.h"
#include "program/running_server.h"

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

// One line in the combined log format, with its line break, so that lines can simply be joined.
// The size is fixed at 2048 bytes and the time is given without its zone.
std::string Line(const std::string& host, const std::string& time, const std::string& page, int status = 200) {
  return host + " - - [" + time + " +0000] \"GET " + page + " HTTP/1.1\" " + std::to_string(status) +
         " 2048 \"-\" \"Mozilla/5.0 (X11; Linux x86_64; rv:109.0) Gecko/20100101 Firefox/115.0\"\n";
}

// Starts each test with a profile "web", its finished database, a running server and a browser
// that is set up. The tests use the server through its pages and the same directory through the
// program and the file helpers.
class ReportPagesTest : public ProgramTest {
 protected:
  ReportPagesTest() {
    std::string log;
    for (int day = 1; day <= 9; day++) {
      // The "0" in front is right for days of one digit, so the loop must end at 9.
      const std::string date = "0" + std::to_string(day) + "/Mar/2024:";
      log += Line("10.0.0.1", date + "10:00:00", "/docs/") + Line("10.0.0.1", date + "10:01:00", "/docs/a.html") +
             Line("10.0.0.2", date + "11:00:00", "/shop/chairs/") + Line("10.0.0.3", date + "12:00:00", "/none", 404);
    }
    // Two names that mean something elsewhere: one holds a formula, the other markup, an
    // expression of a template and a variable of the language files. Pages have to show them as
    // plain text.
    log += Line("10.0.0.4", "09/Mar/2024:13:00:00", "/=1+1") +
           Line("10.0.0.4", "09/Mar/2024:13:00:01", "/<b>{=volatile.k=}$lang_stats");
    WriteFile("web.log", log);
    std::filesystem::copy(KORVANE_INSTALLATION "/LogAnalysisInfo/Fonts", logAnalysisInfo + "Fonts");  // of graphs
    // The order matters: the profile is made from the log, the database from the profile, and the
    // server starts when both are there. Output reports any step that fails or prints an error.
    Output({"-a", "new_profile", "-name", "web", "-log", logAnalysisInfo + "web.log"});
    Output({"-p", "web", "-a", "build_database", "-v", "0"});
    server.emplace(logAnalysisInfo);
    browser.emplace(server->port);
    browser->SetUp(ReadFile("SetupCode"));
  }

  std::string Page(const std::string& target) { return browser->Get(target).body; }

  // Optional, because both can start only after the files have been made. Members are destroyed in
  // reverse order and before the base class, so the server is gone when the directory is removed.
  std::optional<RunningServer> server;
  std::optional<Browser> browser;
};

// The addresses of a page, as a browser reads them.
std::vector<std::string> Links(const std::string& page) {
  // Collects the addresses that begin with "?", first those of links and then those of pictures,
  // so the order is not that of the page. Other addresses are passed over.
  std::vector<std::string> links;
  for (const std::string mark : {"href=\"?", "src=\"?"}) {
    for (size_t at = 0; (at = page.find(mark, at)) != page.npos; at += mark.size()) {
      // The mark ends with the "?", which belongs to the address, hence the 1. In href="?a=1" at
      // position 0 the mark has 7 characters and the closing quote is at 10, so 10 - 0 - 7 + 1 = 4
      // characters are taken from position 6: "?a=1".
      std::string link = page.substr(at + mark.size() - 1, page.find('"', at + mark.size()) - at - mark.size() + 1);
      // Keeps the "&" and erases the four characters "amp;" after it.
      for (size_t amp; (amp = link.find("&amp;")) != link.npos;) link.erase(amp + 1, 4);
      links.push_back("/" + link);
    }
  }
  return links;
}

// The part of an address that decides how the page is made: its names, the profile, the report, and the fields of
// filters.
std::string KindOf(const std::string& link) {
  // For example "/?dp=report&p=web&f=page~in~/a&rows=5" becomes "/?dp=report&p=web&f=page&rows".
  // Filters on two different pages are thus the same kind, while filters on two different fields
  // are not.
  std::string kind;
  // The first piece starts at 0 and holds "/?dp=...", the others start with their "&". In the last
  // piece the end is npos, and substr cuts the length to what is left.
  for (size_t at = 0; at != link.npos; at = link.find('&', at + 1)) {
    const std::string field = link.substr(at, link.find('&', at + 1) - at);
    const bool counts =
        field.starts_with("&p=") || field.starts_with("&r=") || field.starts_with("/?dp=") || field.starts_with("&s=");
    kind += counts ? field : field.substr(0, field.find(field.starts_with("&f=") ? '~' : '='));
  }
  return kind;
}

// Follows the links from the reports of two profiles for three rounds. Of the links of one kind
// just the first is opened, as otherwise every row of every table would be a page to fetch.
TEST_F(ReportPagesTest, EachLinkLeadsToAPage) {
  // Its fields have names of their own.
  Output({"-a", "new_profile", "-name", "iis", "-log", KORVANE_SOURCE "/samples/w3c_extended.log"});
  Output({"-p", "iis", "-a", "build_database", "-v", "0"});
  std::set<std::string> seen;
  std::vector<std::string> links = {"/?dp=report&p=web", "/?dp=report&p=iis"};
  for (int clicks = 0; clicks < 3; clicks++) {
    std::vector<std::string> following;
    for (const std::string& link : links) {
      const HttpResponse response = browser->Get(link);
      // Ends the test at once and prints the page, since the links of an error page would say
      // nothing about reports.
      ASSERT_EQ(response.status, 200) << link << "\n" << response.body;
      // Such a text is a name from the language files that was not replaced by its words.
      EXPECT_THAT(response.body, Not(ContainsRegex("[$]lang_[a-z]+[.]"))) << link;
      for (const std::string& next : Links(response.body)) {
        const bool isReport = next.starts_with("/?dp=report") || next.starts_with("/?dp=graph");
        // The kind is noted last, after the other conditions hold, so a link to a PDF does not use
        // up the kind of a page.
        if (isReport && next.find("as=pdf") == next.npos && seen.insert(KindOf(next)).second) following.push_back(next);
      }
    }
    links = following;
  }
  // Without this the test would also pass if the pages had no links at all.
  EXPECT_GT(seen.size(), 60u);
}

TEST_F(ReportPagesTest, ShowWhatTheAddressSays) {
  // The address is added to that of the report of "web", and the text must occur somewhere in the
  // page.
  struct Case {
    const char* address;
    const char* text;
  };
  // The numbers follow from the log: two days have 2 * 4 = 8 hits, /docs/ with what is below it
  // has 9 + 9 = 18, and without it the answers with 200 are 9 + 2 = 11. The host with 9 of 38 hits
  // has 23.7%, and its bar is half as long as that of the host with 18. On 9 March the hours 0 to
  // 9 are empty, 10 has 2, 11 has 1, 12 has just a 404 and gives 0, and 13 has 2. The 31st of
  // February 2024 becomes the 29th.
  const Case cases[] = {
      {"", "Hits <b>38</b>"},
      {"&d=2024-03-02~2024-03-03", "Hits <b>8</b>"},
      {"&d=2024-03&f=page~in~/docs/", "Hits <b>18</b>"},
      {"&f=page~notin~/docs/&f=server_response~in~200", "Hits <b>11</b>"},
      {"&f=page~like~*chairs*", "Hits <b>9</b>"},
      {"&r=server_response&find=found", "f=server_response~in~404\">404 Not found</a>"},
      {"&r=page&in=/docs/", ">a.html</a>"},
      {"&r=page&in=/docs/", "r=hostname&amp;f=page~in~/docs/\""},
      {"&r=hostname&s=-size", "style=\"--share:0.500\">23.7%</td>"},
      {"&r=errors",
       "?dp=report&amp;p=web&amp;f=~of~errors.errors&amp;f=page~in~/none&amp;f=server_response~in~404\">/none</a>"},
      {"&f=page~in~chair", "f=page~like~%2Achair%2A\">Show names"},
      {"&f=~of~gone.errors", "No data with these filters"},
      {"&r=page&open=all", ">/shop/chairs/</a>"},
      {"&r=page&find=CHAIR", "All 6 pages</th><td>100%</td><td>38</td>"},
      {"&f=page~notlike~*chairs*", "Hits <b>29</b>"},
      {"&r=errors&find=not+found", "<td class=\"text\">404 Not found</td>"},
      {"&r=errors&f=server_response~in~200", "<b>No errors with these filters.</b>"},
      {"&r=session_paths&f=page~in~/none", "<b>No sessions with these filters.</b>"},
      {"&d=2024-03-09", "~0.0.0.0.0.0.0.0.0.0.2.1.0.2~"},  // up to the last entry
      {"&r=page&s=page&rows=1&at=2", "2 &ndash; 2 of "},
      {"&f=page~in~/none", "<figcaption>Hits a "},
      {"&d=2025", "No data for 01/Jan/2025 – 31/Dec/2025"},
      {"&f=page~re~(a&f=page~in~/docs/", "f=page~in~/docs/\">Show the report without this filter"},
      {"&d=2024-02-01~2024-02-31", "No data for 01/Feb/2024 – 29/Feb/2024"},
      {"&r=page&find=garden", "Nothing here has garden in its name"},
      {"&f=size~in~5&f=page~in~/docs/", "The field size holds numbers"},
      {"&d=1900-01-01~2024-03-03", "Hits <b>12</b>"},
      {"&m=0000-01", "Hits <b>38</b>"},
      {"&r=page", ">/&lt;b&gt;&#123;<wbr>=volatile<wbr>.k<wbr>=}&#36;lang<wbr>_stats</a>"},
  };
  for (const Case& c : cases)
    EXPECT_THAT(Page(std::string("/?dp=report&p=web") + c.address), HasSubstr(c.text)) << c.address;
  // There are four hosts, so with three rows to a page the last page starts at row 4. An address
  // behind the end is sent there.
  const HttpResponse behindTheEnd = browser->Get("/?dp=report&p=web&r=hostname&rows=3&at=1000");
  EXPECT_THAT(behindTheEnd.Header("Location"), HasSubstr("&at=4&"));
}

TEST_F(ReportPagesTest, SayWhatIsWrongWithAnAddress) {
  // A wrong address has to give both the right status and a page that explains it. Names of
  // reports, tasks and pages that do not exist give 404, while fields, periods and filters that
  // make no sense give 400. A date without data or a row number that is far too large is no error
  // and gives 200. With two filters, the first of them wrong, the link offered must keep the
  // second.
  const struct {
    const char* address;
    int status;
    const char* text;
  } cases[] = {
      {"/?dp=report&p=web&f=gone~in~a&f=page~in~/docs/", 400, "~in~/docs/\">Show the report without this filter"},
      {"/?dp=report&p=web&f=page~re~(a", 400, "(a&#39; is not a valid regular expression"},
      {"/?dp=report&p=web&f=date_time~in~05/Mar/1960", 200, "No data with these filters"},
      {"/?dp=report&p=web&f=size~isnot~5", 400, "The field size holds numbers"},
      {"/?dp=report&p=web&f=hostname~isnot~46.105.14.0/24", 400, "the beginning of a network"},
      {"/?dp=report&p=web&f=hostname~is~46.105.14.1,%2046.105.14.2", 400, "the beginning of a network"},
      {"/?dp=report&p=web&f=ssession_page~is~/", 400, "ssession_page is counted by reports"},
      {"/?dp=report&p=web&r=page&n=gone", 400, "This profile has no field gone"},
      {"/?dp=report&p=web&r=log_entries&c=page&c=label.x", 400, "This profile has no field label.x"},
      {"/?dp=report&p=web&r=log_entries&c=visitors", 400, "Log entries have no field visitors"},
      {"/?dp=report&p=web&n=ssession_events", 400, "No report counts the field ssession_events"},
      {"/?dp=graph&p=web&graph=pie~9x9~~~~5.5", 400, "did not work"},
      {"/?dp=report&p=web&r=log_entries&at=99999999999999999999", 200, "/docs/a.html"},
      {"/?dp=report&p=web&r=calendar&in=/docs/", 400, "no list that one could go into"},
      {"/?dp=report&p=web&r=gone", 404, "This profile has no report gone"},
      {"/?dp=report&p=web&r=page.label", 404, "This profile has no report page.label"},
      {"/?dp=report&p=web&d=last14", 400, "There is no period last14"},
      {"/?dp=report&p=web&r=page&as=csv&d=2024-02-01~", 400, "There is no period 2024-02-01~"},
      {"/?dp=report", 400, "names no profile"},
      {"/?dp=graph&p=web", 400, "not that of a picture"},
      {"/?dp=progress&task=one", 404, "There is no task one"},
      {"/?dp=alert", 404, "went wrong"},
  };
  for (const auto& c : cases) {
    // Expectations that do not end the test let the remaining cases run, and the address tells
    // which one failed.
    const HttpResponse response = browser->Get(c.address);
    EXPECT_EQ(response.status, c.status) << c.address;
    EXPECT_THAT(response.body, HasSubstr(c.text)) << c.address;
  }
}

// It needs no more than one file, and that one may be half translated. Browsers keep pictures: another writing of
// numbers needs another address.
TEST_F(ReportPagesTest, SpeakTheLanguageOfTheProfile) {
  // Cuts out the first picture of the report on sizes and lets Links take its address apart. If
  // the page has no picture this throws, so the test cannot go on with an empty address.
  const auto picture = [&] {
    const std::string page = Page("/?dp=report&p=web&n=size");
    const size_t start = page.find("<img src=");
    return Links(page.substr(start, page.find('>', start) - start)).at(0);
  };
  const std::string english = picture();
  // Fetched before the language changes, to be compared with the picture that is drawn afterwards.
  const std::string drawn = Page(english);
  // Translates one month and one weekday and gives the signs for numbers. What is left out, such
  // as Monday or the heading Pages, has to appear in English.
  WriteFile("language/german/lang_stats.cfg",
            "lang_stats = { language_code = de  months_short = { Mar = Mrz }  weekdays_short = { 1 = So }"
            " numbers = { thousands_divider = \".\" decimal_divider = \",\" } }");
  SetPreference("language", "german");
  // These numbers leave out the lines with 404: 62,1% is 18 of 29. On 9 March there are 3 + 2 = 5,
  // on the other days 3.
  EXPECT_THAT(Page("/?dp=report&p=web"),
              AllOf(HasSubstr("<html lang=\"de\">"), HasSubstr("09/Mrz/2024"), HasSubstr("<th>So</th><th>Mon</th>"),
                    HasSubstr("highest 5 on 09/Mrz, lowest 3 on 01/Mrz"), HasSubstr("62,1%"), HasSubstr(">Pages</a>")));
  EXPECT_NE(picture(), english);
  EXPECT_NE(Page(picture()), drawn);
  // The command line has to work with the incomplete language file as well.
  EXPECT_THAT(Output({"--help"}), HasSubstr("Korvane"));
}

TEST_F(ReportPagesTest, ReportsOfOnesOwnMayHaveSeveralTables) {
  std::string profile = ReadFile("profiles/web.cfg");
  // These texts must match the profile as the program writes it, down to the spaces at the start,
  // because they are looked up to find the places to insert at.
  const std::string reports = "    reports = {\n", lists = "        report_elements = {\n";
  const std::string table = "{ report_element_type = \"table\" header = ";
  // The first list of elements after the start of the reports is that of the overview, where the
  // table must then appear beside those that ship.
  profile.insert(profile.find(lists, profile.find(reports)) + lists.size(),
                 "answers = " + table + "{ server_response = { label = \"What we said\" } } }\n");
  // Placed before the other reports, with two tables, a calendar and two reports on sessions in
  // one. Elements differ in their columns, so none may rely on the columns of its neighbour.
  profile.insert(
      profile.find(reports) + reports.size(),
      "mine = { label = \"Mine\" report_elements = { a = " + table +
          "{ page = \"\" hits = \"\" } label = \"What they saw\" } b = " + table +
          "{ hostname = \"\" hits = \"\" } label = \"Who came\" } c = { report_element_type = calendar } "
          "d = { report_element_type = individual_sessions } e = { report_element_type = session_paths } } }\n");
  WriteFile("profiles/web.cfg", profile);
  // Replaces the three letters "web" by the new name. For this copy no database is built, so its
  // page has to say so instead of failing.
  profile.replace(profile.find("web = {"), 3, "Site-2");
  WriteFile("profiles/Site-2.cfg", profile);
  EXPECT_THAT(Page("/?dp=report&p=Site-2&r=mine"), HasSubstr("This profile has no data yet."));
  // The address names the column page, which the first table has and the second has not. Both
  // tables have to be shown nevertheless.
  EXPECT_THAT(
      Page("/?dp=report&p=web&r=mine&s=page"),
      AllOf(HasSubstr("What they saw</h2>"), HasSubstr(">/docs/</a>"), HasSubstr("Who came</h2>"),
            HasSubstr(">10.0.0.1</a>"), HasSubstr("<div class=\"months\">"), HasSubstr("Session, and its pages")));
  // The address holds /docs/{default}, the entry for the folder itself, which is a row below
  // /docs/. The folder has to be open.
  EXPECT_THAT(Page("/?dp=report&p=web&r=mine&open=/docs/%7Bdefault%7D"),
              AllOf(HasSubstr("aria-expanded=\"true\""), HasSubstr(">/docs/</a>")));
  EXPECT_THAT(Page("/?dp=report&p=web"), AllOf(HasSubstr(">What we said</h2>"), HasSubstr(">200 OK</a>")));
  const std::string tables = logAnalysisInfo + "mine.csv";
  // Nothing is printed, as the tables go to the file, and both of them have to be in it.
  EXPECT_EQ(Output({"-p", "web", "-a", "export_csv_table", "-rn", "mine", "-of", tables}), "");
  EXPECT_THAT(ReadFile("mine.csv"), AllOf(HasSubstr("/docs/"), HasSubstr("10.0.0.1")));
}

// Puts fields into the profile that its database does not have yet, and reports that cannot work.
// The other reports must go on as before, and each fault must be named where it belongs.
TEST_F(ReportPagesTest, AFaultInOneReportStaysThere) {
  const std::string table = "report_element_type = \"table\" header = ";
  std::string profile = ReadFile("profiles/web.cfg");
  const std::string header = "            header = {\n              hostname = \"\"\n";
  // A column that the finished database does not hold, in a table that is otherwise in order. The
  // table must still show its hosts.
  profile.insert(profile.find(header) + header.size(), "downloads = \"\"\n");
  const std::string lists = "        report_elements = {\n";  // of the overview
  profile.insert(profile.find(lists) + lists.size(), "section = { " + table + "{ section = \"\" } }\n");
  // The last brace closes the node of the profile, so this text still belongs to it. Of the new
  // reports, "section" counts a field added after the build, "wrong" names the field pagee, which
  // does not exist, and "empty" has no elements. The "$" in a label must reach the page as text.
  profile.insert(profile.rfind('}'), R"(
    log = { fields = { section = "" } }
    database = { fields = {
      section = { label = "Section" log_field = "section" }
      downloads = { type = "int" log_field = "hits" }
    } }
    statistics = { reports = {
      section = { label = "Newer than the data" group = "content" report_elements = { section = { )" +
                                         table + R"({ section = "" } } } }
      wrong = { label = "Over $100" group = "content" report_elements = { wrong = { )" +
                                         table + R"({ pagee = "" } } } }
      empty = { group = "content" report_elements = { } }
    } }
  )");
  WriteFile("profiles/web.cfg", profile);
  EXPECT_THAT(Page("/?dp=report&p=web"), AllOf(HasSubstr("Hits <b>38</b>"), HasSubstr(">Newer than the data</a>"),
                                               HasSubstr(">Over &#36;100</a>")));
  EXPECT_THAT(Page("/?dp=report&p=web&r=hostname"), HasSubstr(">10.0.0.1</a>"));
  EXPECT_THAT(Page("/?dp=report&p=web&r=section"), HasSubstr("It comes with the next build"));
  // One run writes the files of all reports. It reports the three that failed and ends with an
  // error status, yet the good ones are written.
  const RunResult run = Run({"-p", "web", "-a", "generate_all_report_files", "-od", logAnalysisInfo + "out"});
  EXPECT_EQ(run.status, 255);
  EXPECT_THAT(run.errors,
              AllOf(HasSubstr("Report wrong: "), HasSubstr("Report section: "), HasSubstr("Report empty: ")));
  // A page links to reports whose file was made, and not to the one that failed.
  EXPECT_THAT(ReadFile("out/log_entries.html"), AllOf(HasSubstr("\"hostname.html\""), Not(HasSubstr("wrong.html"))));
}

// Plays the settings form, which changes the profile while recreate_profile waits for it. If the
// program read the profile before it had the lock, it would write back the old label.
TEST_F(ReportPagesTest, SettingsSavedWhileTheProfileIsMadeAnewStay) {
  std::filesystem::create_directory(logAnalysisInfo + "Locks");
  // The lock file is that of the form. While this process holds it, the program has to wait.
  const int form = open((logAnalysisInfo + "Locks/settings_web.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  ASSERT_EQ(flock(form, LOCK_EX), 0);
  struct stat file = {};
  fstat(form, &file);
  // In /proc/locks the inode stands between a ":" and a space. With both of them a longer number
  // that contains this one does not match.
  const std::string inode = ":" + std::to_string(file.st_ino) + " ";
  std::thread run([this] { Output({"-p", "web", "-a", "recreate_profile"}); });
  EXPECT_TRUE(WaitFor([&] {
    std::ifstream locks("/proc/locks");
    for (std::string line; std::getline(locks, line);) {
      // The sign "->" marks a process that waits for a lock. Once it is there the run has really
      // begun and stands still, so the change below falls into the middle of it.
      if (line.find("->") != line.npos && line.find(inode) != line.npos) return true;
    }
    return false;
  }));
  std::string profile = ReadFile("profiles/web.cfg");
  // The text label = "web" has 13 characters, which are replaced whole.
  WriteFile("profiles/web.cfg", profile.replace(profile.find("label = \"web\""), 13, "label = \"Our site\""));
  // Closing the descriptor releases the lock. Before that, join would wait until the run is killed
  // after its five minutes.
  close(form);
  run.join();
  EXPECT_THAT(ReadFile("profiles/web.cfg"), HasSubstr("label = \"Our site\""));
}

TEST_F(ReportPagesTest, AProfileIsDeletedWholeOrNotAtAll) {
  Page("/?dp=settings&p=web");
  // Two braces are opened and none is closed, so the schedule cannot be read. Then the program
  // cannot take the profile out of it, and it must leave the profile and its database alone and
  // name the file.
  WriteFile("schedule.cfg", "schedule = { job = {\n");
  EXPECT_THAT(browser->Post("/?dp=settings&p=web", "delete=true").body, HasSubstr("schedule.cfg"));
  EXPECT_TRUE(Exists("profiles/web.cfg") && Exists("Databases/web/main/info.cfg"));
  std::filesystem::remove(logAnalysisInfo + "schedule.cfg");

  // An update has begun, and waits until the profile is gone.
  const int writer = open((logAnalysisInfo + "Locks/web/db_write_lock").c_str(), O_RDWR | O_CLOEXEC);
  ASSERT_EQ(flock(writer, LOCK_EX), 0);
  RunResult update;
  // The thread writes into update, which may be read only after join.
  std::thread run([&] { update = Run({"-p", "web", "-a", "update_database"}); });
  // The entry in the task log shows that the update has started with the profile still there. The
  // profile goes before the lock is released, so the update must look for it again when its turn
  // comes.
  EXPECT_TRUE(WaitFor([&] { return ReadFile("TaskLog").find("BEGIN_TASK\tupdate_database") != std::string::npos; }));
  std::filesystem::remove(logAnalysisInfo + "profiles/web.cfg");
  close(writer);
  run.join();
  EXPECT_THAT(update.errors, HasSubstr("No profile is named 'web'"));
}

TEST_F(ReportPagesTest, LogsWithoutDatesHaveReports) {
  // The first line names the columns and two entries follow, none of them with a date. Reports,
  // filters and files must do without a period.
  WriteFile("stock.csv", "item;place;amount\nrake;A;3\nspade;B;4\n");
  Output({"-a", "new_profile", "-name", "stock", "-log", logAnalysisInfo + "stock.csv", "-format", "csv"});
  Output({"-p", "stock", "-a", "build_database", "-v", "0"});
  EXPECT_THAT(Page("/?dp=report&p=stock"), AllOf(HasSubstr("Events <b>2</b>"), HasSubstr(">rake</a>")));
  // No entry has this item. The page says how many entries there are, so that the filter is seen
  // to be the cause.
  EXPECT_THAT(Page("/?dp=report&p=stock&f=item~in~hoe"), HasSubstr("The database holds 2 entries."));
  Output({"-p", "stock", "-a", "generate_report_files", "-rn", "overview", "-od", logAnalysisInfo + "pages"});
  EXPECT_TRUE(Exists("pages/overview.html"));
}

TEST_F(ReportPagesTest, GraphsKeepTheDecimalsOfSmallNumbers) {
  // What the two lines share, from the minutes on. The hour is put before it, which gives two
  // entries an hour apart with the same small delay.
  const std::string sent =
      ":00:00 mx postfix/smtp[1]: A1B2C3D4E5: to=<a@example.com>, relay=mx.example.com[192.0.2.1]:25, "
      "delay=0.00198, delays=0.1/0/0.2/1.68, dsn=2.0.0, status=sent (250 2.0.0 Ok)\n";
  WriteFile("mail.log", "Mar  1 10" + sent + "Mar  1 11" + sent);
  Output({"-a", "new_profile", "-name", "mail", "-log", logAnalysisInfo + "mail.log"});
  Output({"-p", "mail", "-a", "build_database"});
  // In the address of a picture a "." parts the numbers and a "-" stands for the decimal point, so
  // 1-98 is 1.98, a thousand times 0.00198. The table for spreadsheets keeps the value of the log.
  EXPECT_THAT(Page("/?dp=report&p=mail&n=delay"), HasSubstr(".1-98.")) << "in the address of the picture";
  EXPECT_THAT(Page("/?dp=report&p=mail&r=log_entries&c=delay&as=csv"), HasSubstr("\n0.00198\n")) << "seconds";
}

TEST_F(ReportPagesTest, LossesStandBelowZeroAndWhatIsUnknownLeavesAGap) {
  // Of each point the rows of the picture that have its colour
  WriteFile("templates/rows.cfv", R"({=
include 'lib.page';
include 'lib.graphs';
read_graph(asked('graph'));
draw_points();
int number; int y; int first; int end; int color;
for (number = 0; number < num_subnodes('volatile.points'); number++) (
  first = -1;
  for (y = 0; y < 400; y++) (
    color = get_image_pixel(volatile.graph.image, 96 + (number + 0.5) * 620 / num_subnodes('volatile.points'), y);
    if (color == volatile.graph.bar or color == volatile.graph.line) then ( if (first < 0) then first = y; end = y; );
  );
  (if (first < 0) then 'none' else first . '-' . end) . ' ';
);
=})");
  // The plot has the 314 rows 40 to 353. A value of 100 fills them, and 50 fills the lower 157,
  // from 197 on. With 100 and -100 the zero lies in the middle, so one bar ends at 196 and the
  // other begins at 197. If both values are below zero, here -1.10 and -0.55, the bars hang from
  // the top, the second half as long. A value of 0 has no bar.
  const struct {
    const char* graph;
    const char* rows;
  } cases[] = {
      {"bar~360x200~hour_of_day~integer~~100.50.0", "40-353 197-353 none "},
      {"bar~360x200~hour_of_day~integer~~100.-100.0", "40-196 197-353 none "},
      {"bar~360x200~hour_of_day~two_digit_fixed~~-1-10.-0-55", "40-324 40-181 "},
      {"bar~360x200~hour_of_day~two_digit_fixed~~0-01.0-005", "40-353 197-353 "},
  };
  for (const auto& c : cases) EXPECT_EQ(Page(std::string("/?dp=rows&graph=") + c.graph), c.rows) << c.graph;
  // Between 8 and 9.9 stands an empty value, which is unknown and not 0. Its column must hold no
  // line at all.
  EXPECT_THAT(Page("/?dp=rows&graph=line~360x200~day~integer~01/Mar/2024~8..9.9"),
              ContainsRegex("^[0-9-]+ none [0-9]"));
}

TEST_F(ReportPagesTest, AmountsBelowZeroHaveSharesOfTheirSum) {
  // By account the sums are -40 for cash, 0.50 for bank, 0.25 for shop and 0 for box. So there is
  // one account with losses alone, one with both signs, one with a small gain and one that cancels
  // out.
  WriteFile("money.csv",
            "date,account,purpose,amount\n2024-03-01,cash,Bread,-10\n2024-03-02,cash,Rent,-30\n"
            "2024-03-01,bank,Salary,1000.25\n2024-03-02,bank,Rent,-999.75\n2024-03-01,shop,Tea,0.25\n"
            "2024-03-01,box,Loan,5\n2024-03-02,box,Back,-5\n");
  const std::string form = "/?dp=new_profile&path=" + logAnalysisInfo + "money.csv";
  EXPECT_THAT(Page(form), HasSubstr("choose amounts and quantities"));
  browser->Post(form, "profile_name=money&count_events=true&count_amount=true&build=true");
  // The build goes on in the background, and the list of profiles shows when it is over.
  EXPECT_TRUE(WaitFor([&] { return Page("/").find(">Building</a>") == std::string::npos; }));
  const auto page = [&](const std::string& address) { return Page("/?dp=report&p=money&n=amount" + address); };
  // Where all amounts have the same sign, shares make sense: -30 is 75% of -40 and -10 is 25%. The
  // length of the bars is measured by the largest, so the second has 10 / 30 = 0.333.
  EXPECT_THAT(page("&f=account~in~cash"),
              AllOf(HasSubstr("~-10.0."), ContainsRegex("1.000\">75.0%</td><td>-30.00</td></tr>\n"
                                                        ".*0.333\">25.0%</td><td>-10.00</td></tr>")));
  EXPECT_THAT(page("&f=account~in~cash&r=calendar"), HasSubstr("--shade:1.000\">2 <small>-30.00"));
  // 1,000.25 and -999.75 add up to 0.50. Shares of that would be far beyond 100%, so their cells
  // stay empty.
  EXPECT_THAT(page("&f=account~in~bank"), AllOf(HasSubstr("<td></td><td>1,000.25"), HasSubstr("<td></td><td>-999.75")));
  // With both signs the shade runs from the lowest amount, 0.000, to the highest, 1.000.
  EXPECT_THAT(page("&f=account~in~bank&r=calendar"),
              AllOf(HasSubstr("--shade:1.000\">1 <small>1,000<"), HasSubstr("--shade:0.000\">2 <small>-999.75")));
  // By name the first purpose is Back, with -5, while the whole sum is -39.25. The one row on view
  // has the same sign as the total, so the rows that are not shown must be taken into account too.
  EXPECT_THAT(page("&r=purpose&s=purpose&rows=1"), AllOf(HasSubstr("<td>-5.00</td>"), Not(HasSubstr("%</td>"))))
      << "which is less than the total, as other rows are not";
  // Losses are sorted upwards, so the largest of them, Rent with -30, stands first.
  EXPECT_THAT(page("&f=account~in~cash&r=purpose"), ContainsRegex("\"ascending\"(.|\n)*>Rent<(.|\n)*>Bread<"));
  EXPECT_THAT(page("&f=account~in~shop"), ContainsRegex(">Tea</a></th><td [^>]*>100.0%</td><td>0.25"));

  EXPECT_THAT(browser->Post(form, "profile_name=none&count_events=false&count_amount=false&build=true").body,
              HasSubstr("Choose at least one number to count."));
  // Without the count of events there is one number left, which adds up to 0 for the box. The days
  // with 5 and -5 must still not pass for empty ones.
  browser->Post(form, "profile_name=amounts&count_events=false&count_amount=true&build=true");
  EXPECT_TRUE(WaitFor([&] { return Page("/").find(">Building</a>") == std::string::npos; }));
  EXPECT_THAT(Page("/?dp=report&p=amounts&r=calendar&f=account~in~box"), HasSubstr("2 <small>-5.00<"))
      << "where all is added up to 0";
}

TEST_F(ReportPagesTest, PagesShowAndFindTheLettersOfAddresses) {
  // The log writes the letter é as the two escaped bytes %C3%A9. Pages show the letter, but
  // filters work with the writing of the log.
  WriteFile("cafe.log",
            "10.0.0.1 - - [01/Mar/2024:10:00:00 +0000] \"GET /caf%C3%A9.html HTTP/1.1\" 200 1\n"
            "10.0.0.1 - - [01/Mar/2024:10:00:00 +0000] \"GET /tea.html HTTP/1.1\" 200 1\n");
  Output({"-a", "new_profile", "-name", "cafe", "-log", logAnalysisInfo + "cafe.log"});
  Output({"-p", "cafe", "-a", "build_database"});
  const std::string report = "/?dp=report&p=cafe";
  // In a link the "%" of the log is itself escaped as %25, so that decoding the address once gives
  // back the name in the log.
  const std::string link = "f=page~in~/caf%25C3%25A9.html";
  EXPECT_THAT(Page(report), AllOf(HasSubstr(link + "\">/caf\u00e9.html</a>"), Not(HasSubstr("<picture>"))));
  // After decoding, the first text is CAFé with the letter itself and the second is caf%c3%a9.
  // Capitals must make no difference in either writing.
  for (const char* typed : {"CAF%C3%A9", "caf%25c3%25a9"}) {
    EXPECT_THAT(Page(report + "&r=page&find=" + typed), HasSubstr("All 2 pages")) << typed;
  }
  // A filter typed with the letter is sent on to the address with the name as it is in the log,
  // slash included.
  EXPECT_THAT(browser->Get(report + "&f=page~is~caf%C3%A9.html").Header("Location"), HasSubstr(link));
  EXPECT_THAT(Page(report + "&r=page&as=csv"), HasSubstr("/caf%C3%A9.html"));
}

TEST_F(ReportPagesTest, TypedFiltersBecomeWhatIsMeant) {
  // What the filter form sends: v holds the address of the page on view, escaped as a whole, and
  // the rest is the new filter. The first answer leads to an address with the filter, the second
  // to one with the page that the data knows, /docs/ instead of /docs.
  const HttpResponse typed = browser->Get("/?v=?dp%3Dreport%26p%3Dweb&field=page&how=is&value=/docs");
  EXPECT_EQ(typed.status, 303);
  const HttpResponse found = browser->Get("/" + typed.Header("Location"));
  EXPECT_EQ(found.status, 303) << "to the stored page";
  EXPECT_THAT(found.Header("Location"), HasSubstr("f=page~in~/docs/"));
  // A page that the log does not have stays in the filter, but is marked.
  EXPECT_THAT(Page("/?dp=report&p=web&f=page~in~/nowhere"), HasSubstr("chip bad"));
  // Both ends belong to the range: the hits at 10:01:00 and 11:00:00 count, those at 10:00:00 and
  // 12:00:00 do not.
  EXPECT_THAT(Page("/?dp=report&p=web&f=date_time~in~02/Mar/2024+10:01+-+02/Mar/2024+11:00:00"),
              AllOf(HasSubstr("Hits <b>2</b>"), Not(HasSubstr("chip bad"))));
}

// Pages show letters that the log has escaped.
TEST_F(ReportPagesTest, TypedFiltersFindPartsOfNamesAndLetters) {
  // Two pages, /tür with its letter escaped, and the default page of the root.
  WriteFile("doors.log",
            Line("10.0.0.1", "01/Mar/2024:10:00:00", "/t%C3%BCr") + Line("10.0.0.1", "01/Mar/2024:10:00:00", "/"));
  Output({"-a", "new_profile", "-name", "doors", "-log", logAnalysisInfo + "doors.log"});
  Output({"-p", "doors", "-a", "build_database", "-v", "0"});
  // On the left is what is typed, on the right the filter it becomes. A whole name, even without
  // its slash, becomes "in"; a part of a name becomes "like" with a "*" (%2A) on both sides; the
  // beginning of an address gets one at its end. What the page shows as "/ (default page)" goes
  // back to /{default}. A date that cannot be is kept as it was typed.
  for (auto [typed, settled] : {
           std::pair{"page~is~t%C3%BCr", "page~in~/t%25C3%25BCr"},
           std::pair{"page~is~%C3%BC", "page~like~%2A%25C3%25BC%2A"},
           std::pair{"page~islike~*%C3%BCr", "page~like~%2A%25C3%25BCr"},
           std::pair{"page~isnot~r", "page~notlike~%2Ar%2A"},
           std::pair{"hostname~isnot~10.0.", "hostname~notlike~10.0.%2A"},
           std::pair{"page~is~/+(default+page)", "page~in~/%7Bdefault%7D"},
           std::pair{"date_time~is~99/Mar/2024", "date_time~in~99/Mar/2024"},
           std::pair{"hour_of_day~is~10:00", "hour_of_day~in~10"},
       }) {
    const std::string address = "/?dp=report&p=doors&f=";
    EXPECT_THAT(browser->Get(address + typed).Header("Location"), testing::EndsWith(std::string("&f=") + settled));
  }
}

TEST_F(ReportPagesTest, LinksOfRowsLeadToWhatTheRowCounts) {
  // The page /a has three hits, two of them errors, and /b has one. A link from a table of errors
  // that filtered by the page alone would lead to 3 hits instead of 2.
  WriteFile("part.log", Line("10.0.0.1", "01/Mar/2024:10:00:00", "/a") +
                            Line("10.0.0.1", "01/Mar/2024:10:00:01", "/b") +
                            Line("10.0.0.1", "01/Mar/2024:10:00:02", "/a", 500) +
                            Line("10.0.0.1", "01/Mar/2024:10:00:03", "/a", 404));
  Output({"-a", "new_profile", "-name", "part", "-log", logAnalysisInfo + "part.log"});
  Output({"-p", "part", "-a", "build_database", "-v", "0"});
  for (auto [report, kept, hits] : {
           std::array{"errors", "f=~of~errors.errors&f=page~in~/a&f=server_response~in~500", "Hits <b>1</b>"},
           std::array{"overview", "f=~of~overview.errors&f=page~in~/a", "Hits <b>2</b>"},
       }) {
    const std::vector<std::string> links = Links(Page("/?dp=report&p=part&r=" + std::string(report)));
    // Found by its end, which holds the filters, as the beginning depends on the report.
    const auto link = std::ranges::find_if(links, [&](const std::string& link) { return link.ends_with(kept); });
    // Without this, the next line would use an iterator that points to nothing.
    ASSERT_NE(link, links.end()) << report;
    EXPECT_THAT(Page(*link), HasSubstr(hits));
  }
  const std::string line = Line("10.0.0.1", "01/Mar/2024:10:00:00", "/a");
  const std::string lineBelow = Line("10.0.0.1", "01/Mar/2024:10:00:00", "/a/b");
  // Here /a is a page with one hit and also a folder with three hits below it. The two rows look
  // alike, and each link must lead to its own number.
  WriteFile("twins.log", line + lineBelow + lineBelow + lineBelow);
  Output({"-a", "new_profile", "-name", "twins", "-log", logAnalysisInfo + "twins.log"});
  Output({"-p", "twins", "-a", "build_database", "-v", "0"});
  std::vector<std::string> numbers;
  for (const std::string& link : Links(Page("/?dp=report&p=twins&r=page"))) {
    if (link.find("f=page~in~") == link.npos) continue;
    const std::string page = Page(link);
    // Eight characters of text and one digit, which is enough for numbers below 10.
    numbers.push_back(page.substr(page.find("Hits <b>"), 9));
  }
  EXPECT_THAT(numbers, testing::ElementsAre("Hits <b>3", "Hits <b>1"));
}

TEST_F(ReportPagesTest, TablesForSpreadsheetsHoldNoFormulas) {
  const HttpResponse table = browser->Get("/?dp=report&p=web&r=page&as=csv");
  // The name of the file is escaped in the header: it says web, Pages and the first and last day.
  // With a filter, the filter is part of the name too.
  EXPECT_THAT(table.head, HasSubstr("web%2C%20Pages%202024-03-01%20-%202024-03-09.csv"));
  EXPECT_THAT(table.body, HasSubstr("/docs/,18,"));
  EXPECT_THAT(browser->Get("/?dp=report&p=web&r=page&as=csv&f=page~in~/docs/").head,
              HasSubstr("2024-03-09%2C%20Page%20docs.csv"));
  EXPECT_THAT(Page("/?dp=report&p=web&r=hostname&as=csv"), Not(HasSubstr("<html")));
  EXPECT_THAT(Page("/?dp=report&p=web&r=sessions_overview&as=csv"),
              AllOf(testing::StartsWith("\xEF\xBB\xBF"), HasSubstr("\n2024-03-09,3,3,1.67,20\n")));
}

// The names of the fields in links and forms of a page.
std::set<std::string> FieldNames(const std::string& page) {
  // A name follows name=" in a form, or "?" or ";" in a link, where the ";" is the end of "&amp;".
  // So ?dp=report&amp;p=web gives dp and p. The expression is static because compiling it is slow.
  static const std::regex field("(?:name=\"|[?;])([a-zA-Z0-9_]+)[=\"]");
  std::set<std::string> names;
  for (std::sregex_iterator at(page.begin(), page.end(), field), end; at != end; ++at) names.insert((*at)[1]);
  return names;
}

// What a scanner tries: a text that means something to browsers, scripts and the system, in every field of every page.
TEST_F(ReportPagesTest, TextsFromOutsideBecomeNoPartOfAPage) {
  // Decoded, it closes an attribute and a tag, opens an element x-mark, holds an expression of a
  // template and ends in a path that climbs out of any folder.
  const std::string attack = "x'%22%3E%3Cx-mark%3E%7B=1111111*7=%7D../../../../../../../../etc/passwd";
  const auto check = [](const HttpResponse& response, const std::string& request) {
    EXPECT_NE(response.status, 0) << request;
    // Each sign shows one way to fail: the element arrives as markup, the expression was worked
    // out (1111111 * 7), or the file of the system was read.
    for (const char* sign : {"<x-mark", "7777777", "root:x:"}) {
      EXPECT_THAT(response.head + response.body, Not(HasSubstr(sign))) << request;
    }
  };
  std::vector<std::string> pages;
  // The list comes from the directory, so a new template is tested without a change here.
  for (const auto& file : std::filesystem::directory_iterator(logAnalysisInfo + "templates")) {
    const std::string name = file.path().stem().string();
    if (name != "sign_out") pages.push_back("/?p=web&dp=" + name);
  }
  for (const std::string& page : pages) {
    std::string form;
    // Each field is tried by itself in a link, and then the fields go together into one form.
    for (const std::string& field : FieldNames(Page(page))) {
      check(browser->Get(page + "&" + field + "=" + attack), page + " " + field);
      // A form that holds "delete" could remove the profile, which the pages after it still need.
      if (field != "k" && field != "delete") form += field + "=" + attack + "&";
    }
    check(browser->Post(page, form), page);
  }
  // The forms may have stored the text, so each page is opened once more without it.
  for (const std::string& page : pages) check(browser->Get(page), page + " afterwards");
}

TEST_F(ReportPagesTest, AProfileIsMadeChangedAndDeletedInTheBrowser) {
  const std::string page = "/?dp=new_profile&path=" + logAnalysisInfo + "web.log";
  // The path leads to the log of the fixture, and the page shows entries from it before a profile
  // is made.
  EXPECT_THAT(Page(page), HasSubstr(">/docs/a.html</td>"));
  // A file that exists but is no log gets a different answer from one that cannot be read as a
  // file.
  EXPECT_THAT(Page("/?dp=new_profile&path=" + logAnalysisInfo + "pages.cfg"), HasSubstr("No log format recognises"));
  EXPECT_THAT(Page("/?dp=new_profile&path=/dev/zero"), HasSubstr("There is no log file"));  // its end never comes
  // A format that cannot read the log leaves the form as it was.
  const HttpResponse wrong = browser->Post(page, "log_format=squid&profile_name=Shop&count_hits=true&build=true");
  EXPECT_EQ(wrong.status, 200);
  EXPECT_THAT(wrong.body, AllOf(HasSubstr("fits the log format squid"), HasSubstr("value=\"squid\" selected"),
                                HasSubstr("name=\"profile_name\" value=\"Shop\"")));
  const HttpResponse made = browser->Post(page,
                                          "log_format=&profile_name=Shop+%C3%84&count_hits=true&count_page_views=true&"
                                          "count_visitors=true&count_size=false&build=true");
  // What follows needs this profile, so there is no point in going on without it. The name typed
  // was "Shop Ä", while the profile is addressed as "shop".
  ASSERT_EQ(made.status, 303) << made.body;
  EXPECT_THAT(made.Header("Location"), HasSubstr("?dp=progress&p=shop&task="));
  // The task goes on by itself.
  EXPECT_TRUE(WaitFor([&] { return Page("/").find(">Building</a>") == std::string::npos; }));
  EXPECT_THAT(Page("/?dp=report&p=shop"), HasSubstr("Hits <b>38</b>"));
  EXPECT_THAT(ReadFile("TaskLog"), HasSubstr("BEGIN_TASK\tbuild_database\tshop\t127.0.0.1\tadmin"));

  const std::string settings = Page("/?dp=settings&p=shop");
  EXPECT_THAT(settings, HasSubstr("page_views = 0"));
  // This and the next two forms each carry a good label beside one bad field: an unfinished
  // expression, an expression without effect, and the database directory of another profile. A
  // form is saved whole or not at all, so the label must not get into the profile.
  EXPECT_THAT(browser->Post("/?dp=settings&p=shop", "label=Wrong&new_filter=hits+%3D").body,
              HasSubstr("&quot;Another filter&quot; cannot be used. Syntax error"));
  EXPECT_THAT(browser->Post("/?dp=settings&p=shop", "label=Wrong&new_filter=hostname").body,
              AllOf(HasSubstr("&quot;Another filter&quot; would do nothing"),
                    HasSubstr("aria-describedby=\"wrong_new_filter\"")));
  EXPECT_THAT(browser
                  ->Post("/?dp=settings&p=shop", "label=Wrong&database_DOT_options_DOT_server_DOT_database_directory=" +
                                                     logAnalysisInfo + "Databases/web")
                  .body,
              HasSubstr("is that of the profile web"));
  EXPECT_THAT(ReadFile("profiles/shop.cfg"), Not(HasSubstr("Wrong")));
  // The same form with a filter that works. It is written to the profile, and the page that
  // follows says how to apply it to the entries already in the database.
  const HttpResponse saved = browser->Post("/?dp=settings&p=shop", "label=Garden&new_filter=hits+%3D+2%3B");
  ASSERT_EQ(saved.status, 303) << saved.body;
  EXPECT_THAT(Page("/" + saved.Header("Location")), HasSubstr("To bring it to all entries"));
  EXPECT_THAT(Page("/"), HasSubstr("<b>Garden</b>"));
  EXPECT_THAT(ReadFile("profiles/shop.cfg"), HasSubstr("hits = 2;"));

  const std::string folder = "database_DOT_options_DOT_server_DOT_database_directory=";
  // With this folder there can be no database, yet the settings must still open so that it can be
  // corrected. The empty value below puts back the usual place before the profile is deleted.
  browser->Post("/?dp=settings&p=shop",
                folder + logAnalysisInfo + "web.log/data");  // a file, which has nothing below it
  EXPECT_THAT(Page("/?dp=settings&p=shop"), HasSubstr("web.log/data\""));
  browser->Post("/?dp=settings&p=shop", folder);

  EXPECT_EQ(browser->Post("/?dp=settings&p=shop", "delete=true").status, 303);
  EXPECT_FALSE(Exists("profiles/shop.cfg"));
  EXPECT_FALSE(Exists("Databases/shop"));
}

TEST_F(ReportPagesTest, ADamagedDatabaseCanBeBuiltAnewInTheBrowser) {
  // A hundred zero bytes are no readable node. The list of profiles, the report and the settings
  // must each say so and not fail themselves.
  WriteFile("Databases/web/main/info.cfg", std::string(100, '\0'));
  EXPECT_THAT(Page("/"), AllOf(HasSubstr("Its data cannot be read"), HasSubstr("?dp=settings&amp;p=web")));
  EXPECT_THAT(Page("/?dp=report&p=web"), HasSubstr("info.cfg&#39; is damaged"));
  EXPECT_THAT(Page("/?dp=settings&p=web"), AllOf(HasSubstr("info.cfg&#39; is damaged"), HasSubstr("Build anew")));
  // The build must not need anything from the damaged file. At the end the 38 hits are back, read
  // from the log.
  EXPECT_EQ(browser->Post("/?dp=progress", "build=web").status, 303);
  EXPECT_TRUE(WaitFor([&] { return Page("/").find("<td>Ready</td>") != std::string::npos; }));
  EXPECT_THAT(Page("/?dp=report&p=web"), HasSubstr("Hits <b>38</b>"));
}

TEST_F(ReportPagesTest, ARunningUpdateDoesWhatAnotherOneWouldDoAndNothingElse) {
  // The log becomes a command that runs until the file "end" exists, so the test decides how long
  // the update lasts.
  WriteFile("profiles/web.cfga", "web = { log.source.0 = { type = command command = \"while [ ! -e " + logAnalysisInfo +
                                     "end ]; do sleep 0.1; done\" } }");
  const auto update = [&] { return browser->Post("/?dp=progress", "update=web").Header("Location"); };
  Page("/");
  const std::string task = update();
  EXPECT_THAT(task, HasSubstr("&task="));
  // A second request to update gets the address of the task that runs, and starts none of its own.
  EXPECT_EQ(update(), task);
  // Building anew and removing old entries would do something else than the running update, so
  // they are refused and not mistaken for it.
  for (const auto& [page, fields] :
       {std::pair("/?dp=progress", "build=web"), {"/?dp=settings&p=web", "remove=true&before=2024-03-05"}}) {
    EXPECT_THAT(browser->Post(page, fields).body, HasSubstr("is already being written")) << fields;
  }
  // Lets the command end, and with it the update.
  WriteFile("end", "");
  EXPECT_TRUE(WaitFor([&] { return Page("/").find("<td>Ready</td>") != std::string::npos; }));
}

TEST_F(ReportPagesTest, NothingTypedForANewProfileIsLost) {
  EXPECT_THAT(Page("/?dp=new_profile"), HasSubstr("<summary>Merge profiles instead</summary>"));
  // The form asks for a merge but names no profile to merge. It has to come back opened at that
  // part, with the path and the name still in it.
  const HttpResponse merged = browser->Post("/?dp=new_profile", "path=/typed.log&profile_name=Both&merge=build");
  EXPECT_THAT(merged.body, AllOf(HasSubstr("name at least one"), HasSubstr("<details open>"),
                                 HasSubstr("value=\"/typed.log\""), HasSubstr("value=\"Both\"")));
  // Another log is looked at before it becomes a profile.
  const HttpResponse other = browser->Post(
      "/?dp=new_profile", "seen_path=/var/log/&path=" + logAnalysisInfo + "web.log&profile_name=Mine&build=true");
  EXPECT_THAT(other.body, AllOf(HasSubstr(">/docs/a.html</td>"), HasSubstr("value=\"Mine\"")));
}

TEST_F(ReportPagesTest, LogsAreAddedChangedAndLeftOut) {
  const std::string settings = "/?dp=settings&p=web";
  EXPECT_THAT(Page(settings), HasSubstr(logAnalysisInfo + "web.log"));
  // One entry in a file and one from a command. The update below must count these 2 and not the 38
  // that are already in the database.
  WriteFile("more.log", Line("10.0.0.9", "09/Mar/2024:14:00:00", "/more"));
  WriteFile("command.log", Line("10.0.0.9", "09/Mar/2024:15:00:00", "/command"));
  EXPECT_EQ(
      browser
          ->Post(settings, "new_log=" + logAnalysisInfo + "more.log&new_command=cat+" + logAnalysisInfo + "command.log")
          .status,
      303);
  EXPECT_THAT(Output({"-p", "web", "-a", "update_database"}), HasSubstr("entries: 2."));

  // An address is taken apart, wherever it was typed, and its password is encrypted.
  const auto profile = [&] { return ReadFile("profiles/web.cfg"); };
  EXPECT_THAT(browser->Post(settings, "new_log=ftp%3A%2F%2F").body, HasSubstr("is not a valid server"));
  EXPECT_EQ(browser->Post(settings, "new_log=sftp%3A%2F%2Fanna%3Agreensleeves%40a.example.com%2Flogs%2Fx.log").status,
            303);
  EXPECT_THAT(profile(), AllOf(HasSubstr("hostname = \"sftp://a.example.com\""), HasSubstr("password = \"KEA")));
  // The sources count from 0: the log of the fixture, the file, the command and then the server,
  // which is 3.
  const std::string source = "log_DOT_source_DOT_3_DOT_";
  // The new address brings a user, a password and a server but no path, so the path that was there
  // has to stay.
  EXPECT_EQ(browser->Post(settings, source + "hostname=sftp%3A%2F%2Fben%3Agreensleeves%40b.example.com").status, 303);
  EXPECT_THAT(profile(), AllOf(HasSubstr("username = \"ben\""), HasSubstr("hostname = \"sftp://b.example.com\""),
                               HasSubstr("pathname = \"logs/x.log\""), Not(HasSubstr("greensleeves"))));
  EXPECT_THAT(Page("/"), HasSubstr(", sftp://b.example.com/logs/x.log</small>"));
  // An empty server name removes the source.
  EXPECT_EQ(browser->Post(settings, source + "hostname=").status, 303);
  EXPECT_THAT(profile(), Not(HasSubstr("type = \"sftp\"")));
}

TEST_F(ReportPagesTest, ANewProfileMayReadTheOutputOfACommand) {
  const std::string command = "command=cat+" + logAnalysisInfo + "web.log";
  EXPECT_THAT(Page("/?dp=new_profile&" + command), Not(HasSubstr("/docs/a.html"))) << "a link runs nothing";
  // Commands run when a form is sent, here just to look at the log.
  EXPECT_THAT(browser->Post("/?dp=new_profile", "look=log&" + command).body, HasSubstr(">/docs/a.html</td>"));
  // With build=false the command is stored in the profile without a build.
  EXPECT_EQ(browser->Post("/?dp=new_profile", "build=false&profile_name=live&" + command).status, 303);
  EXPECT_THAT(ReadFile("profiles/live.cfg"), HasSubstr("command = \"cat " + logAnalysisInfo + "web.log\""));
}

TEST_F(ReportPagesTest, NoPageShowsThePasswordOfALog) {
  // The server of the test also hands out this file, so it can play the remote server that the log
  // is fetched from.
  WriteFile("WebServerRoot/log.txt", ReadFile("web.log"));
  EXPECT_THAT(Page("/?dp=new_profile"), HasSubstr("File, folder or address"));
  // The "%3A" is the ":" before the port, as the text goes into addresses and forms.
  const std::string place = "127.0.0.1%3A" + std::to_string(server->port);
  // A link, which anybody can send, brings the program to no server.
  EXPECT_THAT(Page("/?dp=new_profile&path=http%3A%2F%2Freader%40" + place + "%2Flog.txt"),
              AllOf(HasSubstr("value=\"reader\""), Not(HasSubstr("/docs/a.html"))));
  const std::string page =
      browser->Post("/?dp=new_profile", "look=log&path=http%3A%2F%2Freader%3Agreensleeves%40" + place + "%2Flog.txt")
          .body;
  EXPECT_THAT(page,
              AllOf(HasSubstr(">/docs/a.html</td>"), HasSubstr("value=\"reader\""), Not(HasSubstr("greensleeves"))));
  std::smatch kept;
  // The form gets the password back in its encrypted form, so that the next request can do without
  // the user typing it again. The first group is its value.
  ASSERT_TRUE(std::regex_search(page, kept, std::regex("name=\"kept_password\" value=\"(KEA[^\"]+)\"")));

  // It is for this server alone.
  const std::string form = "build=false&username=reader&path=http%3A%2F%2F" + place +
                           "%2Flog.txt&kept_password=" + kept[1].str() + "&server=http%3A%2F%2F";
  EXPECT_EQ(browser->Post("/?dp=new_profile", form + place + "&profile_name=remote").status, 303);
  // Here that server is not the one in the path. The profile is made, but with an empty password.
  EXPECT_EQ(browser->Post("/?dp=new_profile", form + "elsewhere&profile_name=other").status, 303);
  EXPECT_THAT(ReadFile("profiles/remote.cfg"), AllOf(HasSubstr("password = \"KEA"), Not(HasSubstr("greensleeves"))));
  EXPECT_THAT(ReadFile("profiles/other.cfg"), HasSubstr("password = \"\""));
}

}  // namespace
