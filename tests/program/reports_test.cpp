/*
 * Writes small logs, builds databases from them and compares what reports, exports, scripts and
 * actions give with text worked out by hand or counted anew. A test calls Build, which creates the
 * profile "web", edits its text and fills the database; afterwards it asks through Ask for the
 * rows of a page, through ExportTable for CSV, or through Run, Output and Evaluate directly.
 * Whatever Build reads, the members server and moreNumbers, has to be set before it. Tests written
 * with TEST_P run once for each database type, the others with the fixture's own default server.
 */
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <regex>
#include <set>
#include <sstream>

#include "paths.h"
#include "program/program_test.h"
#include "support/database_types.h"

using testing::HasSubstr;

namespace {

// A line of comma-separated text without quotes, by the names in the heading.
using Record = std::map<std::string, std::string>;

// An empty part in the middle is kept and one at the end is not, as getline finds nothing after
// the last divider: "a,,b" gives three parts, "a,b," gives two, and an empty text gives none. So a
// CSV text that ends with a line break has no empty last line here.
std::vector<std::string> Split(const std::string& line, char divider) {
  std::vector<std::string> parts;
  std::istringstream stream(line);
  for (std::string part; std::getline(stream, part, divider);) parts.push_back(part);
  return parts;
}

// The text must have at least its heading line, since lines[0] is read without a check. A cell
// that contains a comma would shift those after it.
std::vector<Record> ReadRecords(const std::string& csv) {
  std::vector<std::string> lines = Split(csv, '\n');
  std::vector<std::string> names = Split(lines[0], ',');
  std::vector<Record> records;
  for (size_t i = 1; i < lines.size(); i++) {
    std::vector<std::string> values = Split(lines[i], ',');
    // Split drops an empty last cell, so the row is filled up to the length of the heading.
    // Without this, values[j] would read past the end for entries whose last field is empty.
    values.resize(names.size());
    records.emplace_back();
    for (size_t j = 0; j < names.size(); j++) records.back()[names[j]] = values[j];
  }
  return records;
}

// Requests of two months, in which everything occurs with everything else.
std::string MakeLog(int lines) {
  // One entry has a place for a number. For the others snprintf ignores the surplus argument, so
  // each call can pass one.
  const char* pages[] = {"/",           "/docs/",      "/docs/a.html", "/docs/old/b.html", "/docs/old/c.gif",
                         "/shop/x.css", "/shop?id=%d", "/about",       "/docs/old/"};
  // The fixed seed makes every call give the same sequence, so a longer log begins with the
  // shorter one: MakeLog(51) is MakeLog(50) and one line more. The test of damaged files relies on
  // it.
  uint32_t random = 1;
  // The product wraps around at 32 bits, which unsigned arithmetic permits, and the division keeps
  // the upper 16 bits, as the low ones of such a generator repeat after a short while. The first
  // call has 1103527590 / 65536 = 16838, so next(9) would give 16838 % 9 = 8.
  auto next = [&](uint32_t n) { return (random = random * 1103515245 + 12345) / 65536 % n; };
  std::string log;
  for (int i = 0; i < lines; i++) {
    char page[40], line[300];
    snprintf(page, sizeof page, pages[next(std::size(pages))], next(30));
    // Days go from 1 to 28, so that each is valid in February too. One line in four, on average,
    // has the status 404, and sizes stay below 9000.
    snprintf(line, sizeof line,
             "10.0.0.%u - - [%02u/%s/2024:%02u:%02u:00 +0000] \"GET %s HTTP/1.1\" %u %u \"-\" \"Mozilla/5.0\"\n",
             next(40), next(28) + 1, next(2) ? "Jan" : "Feb", next(24), next(60), page, next(4) ? 200 : 404,
             next(9000));
    log += line;
  }
  return log;
}

}  // namespace

// Base of all tests here. The profile is changed as text in its file, between its creation and the
// first build, because the database is made from what the profile says at that time.
class ReportsTest : public ProgramTest {
 protected:
  // The order matters: new_profile writes the file that the next two calls edit, and
  // build_database must see the edited one. A second call in one test needs the old profile
  // deleted first, as the test with the absent server does.
  void Build(const std::string& log) {
    WriteFile("access.log", log);
    Output({"-a", "new_profile", "-name", "web", "-log", logAnalysisInfo + "access.log"});
    SetServerOptions();
    AddNumbers();
    Output({"-p", "web", "-a", "build_database"});
  }
  // Puts these options in the place of those that new profiles have.
  void SetServerOptions() {
    std::string profile = ReadFile("profiles/web.cfg");
    const std::string begin = "\n      server = {", end = "\n      }";
    // The search for the server group starts at the options group, so that a group of the same
    // name earlier in the file is not taken. If either is absent the result is npos, which the
    // next line reports.
    const size_t group = profile.find(begin, profile.find("\n    options = {"));
    ASSERT_NE(group, profile.npos);
    // The end is a closing brace at exactly this indentation, so braces of groups nested deeper do
    // not match. All from the line break before "server" through that brace is replaced, and the
    // member server has to be a whole group with its own braces.
    profile.replace(group, profile.find(end, group) + end.size() - group, "\n      server = " + server);
    WriteFile("profiles/web.cfg", profile);
  }
  void AddNumbers() {
    if (moreNumbers.empty()) return;
    std::string profile = ReadFile("profiles/web.cfg");
    const std::string fields = "\n    fields = {";
    // The text goes directly behind the opening brace of the fields in the database group. Looking
    // for that group first keeps the new fields out of other groups called "fields" that stand
    // before it.
    profile.insert(profile.find(fields, profile.find("\n  database = {")) + fields.size(), "\n" + moreNumbers);
    WriteFile("profiles/web.cfg", profile);
  }
  // Both tests that write report files call this before Build. Without the recursive option, copy
  // takes the files of the folder but not what lies in folders within it.
  void AddFonts() { std::filesystem::copy(KORVANE_INSTALLATION "/LogAnalysisInfo/Fonts", logAnalysisInfo + "Fonts"); }
  // Gives what the program printed and drops its status and its errors, so tests of failures call
  // Run themselves. An empty filter is passed on as an empty option.
  std::string ExportTable(const std::string& report, const std::string& filter = "") {
    return Run({"-p", "web", "-a", "export_csv_table", "-rn", report, "-f", filter}).output;
  }
  // What a page gets for an element of a report, after these statements: a line with the cells of each row.
  std::string Ask(const std::string& report, const std::string& settings) {
    return Evaluate(R"(
      clone_node("profiles.web.statistics.reports.)" +
                        report + R"(", "volatile.report");
      node element = "volatile.report.report_elements.)" +
                        report + R"(";
      )" + settings + R"(
      query_db_for_report("volatile.report", "volatile.result", "");
      node result = "volatile.result.elements.)" +
                        report + R"(";
      string text;
      node row;
      node cell;
      foreach row subnode_by_name(result, "rows") (
        foreach cell subnode_by_name(row, "cells") (
          if (subnode_exists(cell, "label")) then text .= @cell{"label"} . " " else text .= @cell . " ";
        );
        text .= "\n";
      );
      text . "of " . @result{"number_of_rows"};
    )",
                    {"-p", "web"});
  }
  // Holds bare pointers and owns nothing, so the texts must live until ExpectRows returns.
  struct Answer {
    const char* report;
    const char* settings;
    const char* rows;  // as Ask has them
  };
  // Compares just the beginning, so an expectation may stop early: "a.html 2 2 2 20 \n" leaves the
  // further rows of the directory open, while one that goes on to the line with "of" also fixes
  // which rows there are.
  void ExpectRows(std::initializer_list<Answer> answers) {
    for (auto& [report, settings, rows] : answers) {
      EXPECT_THAT(Ask(report, settings), testing::StartsWith(rows)) << report << settings;
    }
  }

  // Text of the server group that SetServerOptions puts into the profile. A change after Build has
  // no effect on the profile already written.
  std::string server = GetServerGroup("internal_sql");
  // Left empty, the profile keeps the fields it was created with.
  std::string moreNumbers;  // in the database fields of the profile
};

class ReportsOfAnyDatabaseTest : public ReportsTest, public testing::WithParamInterface<const char*> {
 protected:
  // The base class has already set its default when this body runs, and googletest makes the
  // parameter known before it constructs the fixture, so GetParam can be called here.
  ReportsOfAnyDatabaseTest() { server = GetServerGroup(GetParam()); }
};
INSTANTIATE_FOR_DATABASE_TYPES(ReportsOfAnyDatabaseTest);

// Checks every pair of a report and a filter against a count over the entries as process_logs
// prints them. It thus tests the database and its queries, while the reading of the log lines is
// taken as given.
TEST_P(ReportsOfAnyDatabaseTest, EveryNumberEqualsAPlainCount) {
  const std::string log = MakeLog(1500);
  // Build sees the first half of the log, cut just behind a line break so that no line is torn.
  // The update then gets the whole file and has to add the rest without counting the first half
  // twice.
  Build(log.substr(0, log.find('\n', log.size() / 2) + 1));
  WriteFile("access.log", log);
  Output({"-p", "web", "-a", "update_database"});
  const std::vector<Record> entries = ReadRecords(Run({"-p", "web", "-a", "process_logs"}).output);
  ASSERT_EQ(entries.size(), 1500U);

  using Text = const std::string&;
  // Gives the top row under which a page is counted. The search begins at 1 to pass the leading
  // slash: "/docs/old/b.html" has its divider at 5 and gives "/docs/", "/shop?id=7" gives
  // "/shop?", and "/about" has none and stays whole. The start page is stored as "/{default}" and
  // shown under another text.
  auto firstLevel = [](Text page) {
    if (page == "/{default}") return std::string("/ (default page)");
    size_t divider = page.find_first_of("/?", 1);
    return divider == page.npos ? page : page.substr(0, divider + 1);
  };
  auto itself = [](Text value) { return value; };
  // Each field name is the name of a report as well. For dates the first 11 characters are the
  // day, as in "10/Jan/2024".
  const struct {
    const char* field;
    std::function<std::string(Text)> rowOf;
  } reports[] = {
      {"page", firstLevel},
      {"hostname", itself},
      {"server_response", itself},
      {"date_time", [](Text time) { return time.substr(0, 11); }},
  };
  // Each filter text stands beside the same condition in C++. Days can be compared as text because
  // they have two digits: "12/Jan/2024" is less than "13". The character at 3 tells January from
  // February, the two months in the log.
  const struct {
    const char* text;
    std::function<bool(Record&)> passes;
  } filters[] = {
      {"", [](Record&) { return true; }},
      {"page within '/docs/'", [](Record& e) { return e["page"].starts_with("/docs/"); }},
      {"page within '/docs/' or server_response within '404'",
       [](Record& e) { return e["page"].starts_with("/docs/") || e["server_response"] == "404"; }},
      {"not (page matches '*.html' and hostname within '10.0.0.7')",
       [](Record& e) { return !(e["page"].ends_with(".html") && e["hostname"] == "10.0.0.7"); }},
      {"date_time >= '10/Jan/2024' and date_time <= '12/Jan/2024'",
       [](Record& e) { return e["date_time"] >= "10" && e["date_time"] < "13" && e["date_time"][3] == 'J'; }},
      {"date_time >= '10/Jan/2024 12:00:00' and date_time < '11/Jan/2024' and size > 100",
       [](Record& e) {
         // The time starts at 12, behind the 11 characters of the day and a space. "11:59:00" is
         // less than "12" and "12:00:00" is not, so noon itself belongs to the range.
         return e["date_time"].starts_with("10/Jan") && e["date_time"].substr(12) >= "12" && stoi(e["size"]) > 100;
       }},
  };
  for (auto& report : reports) {
    for (auto& filter : filters) {
      struct Count {
        int hits = 0, pageViews = 0, size = 0;
        std::set<std::string> visitors;
      };
      std::map<std::string, Count> counts;
      // The entry is copied because the filters and the brackets of a map need one that may
      // change, and entries is constant.
      for (Record entry : entries) {
        if (!filter.passes(entry)) continue;
        // A row comes into being with its first entry that passes, so a report must not show rows
        // that the filter has emptied.
        Count& count = counts[report.rowOf(entry[report.field])];
        count.hits++;
        count.pageViews += stoi(entry["page_views"]);
        count.size += stoi(entry["size"]);
        // Somebody who has hits but no page views is no visitor, so a row can have hits and 0
        // visitors.
        if (entry["page_views"] != "0") count.visitors.insert(entry["hostname"]);
      }
      std::set<std::string> expected;
      for (auto& [row, count] : counts) {
        std::ostringstream line;
        line << row << ',' << count.hits << ',' << count.pageViews << ',' << count.visitors.size() << ',' << count.size;
        expected.insert(line.str());
      }
      std::vector<std::string> lines = Split(ExportTable(report.field, filter.text), '\n');
      // Both sides become sets, which leaves the order of the rows to other tests. The first line
      // is the heading and is skipped.
      EXPECT_EQ(std::set<std::string>(lines.begin() + 1, lines.end()), expected) << report.field << ": " << filter.text;
    }
  }
}

TEST_P(ReportsOfAnyDatabaseTest, PagesGetTheRowsThatTheyAskFor) {
  const char* pages[] = {"/",       "/docs/",      "/docs/a.html", "/docs/a.html", "/docs/old/Garden-Tables.html",
                         "/docs/b", "/docs/c.gif", "/tables?x=1",  "/tables",      "/gardens"};
  std::string log;
  for (int i = 0; i < 10; i++) {
    log += "10.0.0." + std::to_string(12 - i) + " - - [0" + std::to_string(i / 4 + 1) + "/Mar/2024:10:00:0" +
           std::to_string(9 - i) + " +0000] \"GET " + pages[i] + " HTTP/1.1\" 200 10 \"-\" \"x\"\n";
  }
  Build(log);
  // Columns are hits, page views, visitors and bytes. "/docs/ 6 5 5 60" comes from six requests
  // below it, of which the picture c.gif is neither a page view nor a reason to count its visitor.
  // Rows are numbered from 0 and ending_row is included. In the log entries row 0 is /tables at
  // 10:00:01 on the third day, so rows 1 and 2 are /gardens at 10:00:00 and then the newest of the
  // second day, at 10:00:05.
  ExpectRows({
      {"page", "",
       "/docs/ 6 5 5 60 \n/ (default page) 1 1 1 10 \n/gardens 1 1 1 10 \n/tables 1 1 1 10 \n"
       "/tables? 1 1 1 10 \nof 5"},
      // Inside a directory, and with a filter
      {"page", R"(volatile.breakdown.page = "/docs/";)", "a.html 2 2 2 20 \n"},
      {"page", R"(volatile.breakdown.page = "/docs/old/";)", "Garden-Tables.html 1 1 1 10 \nof 1"},
      {"page", R"(volatile.breakdown.page = "/nowhere/";)", "of 0"},
      {"page", R"(volatile.filters = "hostname within '10.0.0.9'";)", "/docs/ 1 1 1 10 \nof 1"},
      {"page", R"(set_subnode_value(element, "filters", "server_response within '404'");)", "of 0"},
      // Columns that earlier versions computed from others
      {"page",
       R"(set_subnode_value(element, "header.share.derivation_method", "expression");
        set_subnode_value(element, "ending_row", 0);)",
       "/docs/ 6 5 5 60 0 \nof 5"},
      // A search finds pages at all levels.
      {"page", R"(set_subnode_value(element, "find", "garden TABLE");)",
       "/docs/old/Garden-Tables.html 1 1 1 10 \nof 1"},
      // Numeric addresses are ordered by value; the second page follows the first one.
      // One field in two columns
      {"page",
       R"(delete_node(subnode_by_name(element, "header")); set_subnode_value(element, "header.page", "");
        set_subnode_value(element, "header.all.field_name", "page");
        set_subnode_value(element, "header.all.subitems_level", "-1"); set_subnode_value(element, "header.hits", "");)",
       "/docs/ /docs/a.html 2 \n/ (default page) / 1 \n/docs/ /docs/ 1 \n/docs/ /docs/b "
       "1 \n"
       "/docs/ /docs/c.gif 1 \n/docs/ /docs/old/Garden-Tables.html 1 \n"
       "/gardens /gardens 1 \n/tables /tables 1 \n/tables? /tables?x=1 1 \nof 9"},
      {"hostname", R"(set_subnode_value(element, "ending_row", 1);)", "10.0.0.3 1 1 1 10 \n10.0.0.4 1 1 1 10 \nof 10"},
      {"hostname",
       R"(set_subnode_value(element, "starting_row", 8); set_subnode_value(element, "sort_by", "-hostname");)",
       "10.0.0.4 1 1 1 10 \n10.0.0.3 1 1 1 10 \nof 10"},
      {"date_time", "", "03/Mar/2024 2 2 2 20 \n02/Mar/2024 4 3 3 40 \n01/Mar/2024 4 4 4 40 \nof 3"},
      {"calendar", "", "01/Mar/2024 4 \n02/Mar/2024 3 \n03/Mar/2024 2 \nof 3"},
      {"calendar", R"(volatile.filters = "date_time >= '02/Mar/2024' and page within '/tables'";)",
       "02/Mar/2024 0 \n03/Mar/2024 1 \nof 2"},
      // The newest entries stand in the middle of the log.
      {"log_entries",
       R"(delete_node(subnode_by_name(element, "header")); set_subnode_value(element, "header.date_time", "");
        set_subnode_value(element, "header.page", ""); set_subnode_value(element, "starting_row", 1);
        set_subnode_value(element, "ending_row", 2);)",
       "03/Mar/2024 10:00:00 /gardens \n02/Mar/2024 10:00:05 /docs/old/Garden-Tables.html \nof 10"},
  });
  // Filling a node by a query and reading it in the same script shows the totals of a filter. The
  // days are numbered from 0, so days.2 is the third one, and underscores stand in the place of
  // the time for an item that means a whole day.
  EXPECT_EQ(Evaluate(R"(query_one_db_item("page within '/docs/'", "volatile.all"); query_db_calendar("volatile.days");
                        volatile.all.hits . " " . volatile.all.visitors . " " . volatile.days.2)",
                     {"-p", "web"}),
            "6 5 03/Mar/2024 __:__:__");

  // What people type, the item that they mean, and how it is shown
  for (auto [field, typed, item, shown] : {
           std::array{"page", "/docs", "/docs/", "/docs/"},
           std::array{"page", "/tables", "/tables", "/tables"},
           std::array{"page", " Docs ", "/docs/", "/docs/"},
           std::array{"page", "/", "/{default}", "/ (default page)"},
           std::array{"page", "/docs/old/garden-tables.HTML", "/docs/old/Garden-Tables.html",
                      "/docs/old/Garden-Tables.html"},
           std::array{"spider", "(NOT a spider)", "(empty)", "(not a spider)"},
           std::array{"date_time", "02/Mar/2024", "02/Mar/2024 __:__:__", "02/Mar/2024"},
           std::array{"page", "/nowhere", "", ""},
       }) {
    std::string arguments = "(\"" + std::string(field) + "\", ";
    // The script joins the item found and its display text with a space. Case, outer spaces and
    // missing slashes are forgiven, as " Docs " finds "/docs/", but "/tables" stays the page and
    // does not become "/tables?". For "/nowhere" both parts are empty and a single space remains.
    std::string script = "string item = find_item" + arguments + "\"" + typed +
                         "\"); item . \" \" . display_field_value" + arguments + "item)";
    EXPECT_EQ(Evaluate(script, {"-p", "web"}), std::string(item) + " " + shown);
  }
  // Days are counted from the first of January 1970: 36890 is 101 years of 365 days and 25 leap
  // days, so it is the first of January 2071. An item that does not exist has the number 0, hence
  // "/docs/0". In the last case the leading 1 is the number of visitors and the rest is the
  // address of that one. Single days in a filter are sorted and neighbours joined, so 5, 2 and 1
  // March are shown as a range and a day.
  for (auto [script, value] : {
           std::pair{"num_items('hostname')", "10"},
           std::pair{"include 'lib.days'; day_text(36890) . ' ' . day_of_text('29/Feb/2024')", "01/Jan/2071 19782"},
           std::pair{"db_item_has_subitems('page', '%2Fdocs/') . db_item_has_subitems('page', '/docs/b')", "truefalse"},
           std::pair{"int n = database_item_to_itemnum(3, '/docs/old/'); "
                     "database_itemnum_to_item(3, database_get_superitem(3, n)) . database_item_to_itemnum(3, '/x')",
                     "/docs/0"},
           std::pair{"volatile.f = \"page within '/docs/' or '/shop/' and not (hostname within 'x') and size > 5\"; "
                     "display_statistics_filters('volatile.f', 'page') . '; ' . "
                     "display_statistics_filters('volatile.f', 'hostname') . '; ' . "
                     "display_statistics_filters('volatile.f', 'size') . '; ' . "
                     "display_statistics_filters('volatile.f', 'spider')",
                     "Page: /docs/ or /shop/; Host: not x; Bytes: > 5; All data"},
           std::pair{
               "volatile.f = \"(page within '/docs/' or hostname within 'x') and not (page matches '*.gif') and \" . "
               "\"session contains '/a*' and (date_time within '05/Mar/2024' or date_time within '02/Mar/2024' or \" . "
               "\"date_time within '01/Mar/2024')\"; display_statistics_filters('volatile.f', 'page') . '; ' . "
               "display_statistics_filters('volatile.f', 'date_time') . '; ' . "
               "display_statistics_filters('volatile.f', '')",
               "All data; Date: 01/Mar/2024 - 02/Mar/2024, 05/Mar/2024; "
               "page within \"/docs/\" or hostname within \"x\", not (page matches \"*.gif\"), session contains "
               "\"/a*\""},
           std::pair{
               "volatile.f = 'date_time >= \"02/Mar/2024\"'; display_statistics_filters('volatile.f', 'date_time')",
               "Date: since 02/Mar/2024"},
           std::pair{"volatile.f = 'daterange:01/Mar/2024-03/Mar/2024,matches:page:*.gif'; "
                     "display_statistics_filters('volatile.f', 'date_time') . '; ' . "
                     "display_statistics_filters('volatile.f', 'page')",
                     "Date: 01/Mar/2024 - 03/Mar/2024; Page matches *.gif"},
           std::pair{"get_db_field_hierarchy('date_time', 'volatile.days'); num_subnodes('volatile.days.2.3')", "3"},
           std::pair{"volatile.u = ''; uniques(\"page within '/tables'\", 'hostname', 'volatile.u'); "
                     "num_subnodes('volatile.u') . volatile.u.102e02e02e4",
                     "110.0.0.4"},
       }) {
    EXPECT_EQ(Evaluate(script, {"-p", "web"}), value) << script;
  }
}

// One visitor, and another one who only takes a picture and looks at one page twice.
TEST_P(ReportsOfAnyDatabaseTest, SessionsCountWithAllTheirPages) {
  auto line = [](const char* host, const char* time, const char* page) {
    return std::string(host) + " - - [" + time + " +0000] \"GET " + page + " HTTP/1.1\" 200 10 \"-\" \"x\"\n";
  };
  // The first host goes on from 23:50 to 00:40, which is 3000 seconds, and the pause of 30 minutes
  // at the end does not split its session. It has four steps, /a, /b, /c and /a: the picture is
  // none, and the second /c in a row adds none. By the same rule the second host has one step and
  // a duration of 0.
  Build(line("10.0.0.1", "01/Mar/2024:23:50:00", "/a") + line("10.0.0.1", "01/Mar/2024:23:58:00", "/b") +
        line("10.0.0.1", "02/Mar/2024:00:05:00", "/c") + line("10.0.0.1", "02/Mar/2024:00:06:00", "/x.gif") +
        line("10.0.0.2", "02/Mar/2024:00:07:00", "/b") + line("10.0.0.2", "02/Mar/2024:00:08:00", "/b") +
        line("10.0.0.1", "02/Mar/2024:00:10:00", "/c") + line("10.0.0.1", "02/Mar/2024:00:40:00", "/a"));
  // A session belongs to the day on which it begins, so the one that passes midnight counts for 1
  // March. In entry and exit pages the second number counts the steps on that page in the sessions
  // that pass, so /a has one entrance and 2 steps. In the paths "/a~1/b" opens /b beneath /a, and
  // the row without a name is the branch that ends there, as the session of the second host does
  // after /b.
  ExpectRows({
      {"sessions_overview", "", "02/Mar/2024 1 1 1 0 \n01/Mar/2024 1 1 4 3000 \nof 2"},
      {"entry_pages", "", "/a 1 2 \n/b 1 2 \nof 2"},
      {"exit_pages", "", "/a 1 2 \n/b 1 2 \nof 2"},
      {"individual_sessions", "", "10.0.0.2 1 0 \n10.0.0.1 4 3000 \nof 2"},
      // One page lets the whole session through; its time is that of its begin.
      {"individual_sessions", "volatile.filters = \"page within '/c'\";", "10.0.0.1 4 3000 \nof 1"},
      {"entry_pages", "volatile.filters = \"date_time within '02/Mar/2024 __:__:__'\";", "/b 1 1 \nof 1"},
      {"entry_pages", "volatile.filters = \"session contains '/c'\";", "/a 1 2 \nof 1"},
      {"page", "volatile.filters = \"session start '01/Mar/2024 23:50:00'\";",
       "/a 2 2 1 20 \n/c 2 2 1 20 \n/b 1 1 1 10 \n"},
      // Paths: the branches of a page add up to it.
      {"session_paths",
       R"(set_subnode_value(element, "open.0", "/b"); set_subnode_value(element, "open.1", "/a~1/b");)",
       "/a 1 \n/b 1 \n/c 1 \n/b 1 \n 1 \nof 2"},
      {"session_paths", R"(set_subnode_value(element, "report_element_type", "session_page_paths");
        set_subnode_value(element, "through", "/b"); set_subnode_value(element, "open.0", "/b");)",
       "/b 2 \n 1 \n/c 1 \nof 1"},
  });
  // The export has a line for each step, with the begin of the session, the time of the step, its
  // page and the seconds until the next one: from 23:58 to 00:05 are 420.
  EXPECT_THAT(ExportTable("individual_sessions"),
              HasSubstr("\n10.0.0.1,01/Mar/2024 23:50:00,01/Mar/2024 23:58:00,/b,420\n"));
}

// So many sessions that several threads count them: on each of three days all visitors read three pages.
// Each thread orders some of them.
TEST_F(ReportsTest, ThousandsOfHostsWithOneVisitorEachStandInTheOrderOfTheirAddresses) {
  constexpr int hosts = 30'000;
  std::string log;
  for (int i = 0; i < hosts; i++) {
    // 7919 shares no factor with 30000, so each number below 30000 occurs exactly once, but out of
    // order: the second line is already host 7919, which is 10.0.39.119. The product stays below
    // 238 million and fits an int.
    const int host = i * 7919 % hosts;
    log += "10.0." + std::to_string(host / 200) + "." + std::to_string(host % 200) +
           " - - [01/Jan/2024:10:00:00 +0000] \"GET / HTTP/1.1\" 200 10 \"-\" \"Mozilla/5.0\"\n";
  }
  Build(log);
  const std::string order = R"(set_subnode_value(element, "sort_by", "-visitors");)";
  ExpectRows({
      {"hostname", (order + R"(set_subnode_value(element, "ending_row", 2);)").c_str(),
       "10.0.0.0 1 1 1 10 \n10.0.0.1 1 1 1 10 \n10.0.0.2 1 1 1 10 \nof 30000"},
      {"hostname",
       (order + R"(set_subnode_value(element, "starting_row", 199); set_subnode_value(element, "ending_row", 200);)")
           .c_str(),
       "10.0.0.199 1 1 1 10 \n10.0.1.0 1 1 1 10 \nof 30000"},
  });
}

// Each visitor has a session on each of three days, with a step every 20 seconds and so a duration
// of 40. The visitors overlap, which makes the lines of different sessions alternate in the log.
TEST_F(ReportsTest, ManySessionsAddUp) {
  constexpr int visitors = 4000;
  std::string log;
  for (int day = 1; day <= 3; day++) {
    // The lines are written in the order of time. At each moment up to three visitors are active:
    // one reads the last page, the next one the second and the newest the first, so visitor v has
    // his pages at 20v, 20v + 20 and 20v + 40. The 40 extra seconds let the last visitor finish,
    // at 80020, well before midnight.
    for (int second = 0; second < 20 * visitors + 40; second += 20) {
      for (int page = 2; page >= 0; page--) {
        const int visitor = second / 20 - page;
        // At the beginning there are no earlier visitors yet, and at the end no new ones begin.
        if (visitor < 0 || visitor >= visitors) continue;
        const std::string pages[] = {visitor % 4 == 0 ? "/a" : "/b", "/" + std::to_string(visitor % 2), "/z"};
        char line[200];
        snprintf(line, sizeof line,
                 "10.0.%d.%d - - [%02d/Mar/2024:%02d:%02d:%02d +0000] \"GET %s HTTP/1.1\" 200 1 \"-\" \"x\"\n",
                 visitor / 250, visitor % 250, day, second / 3600, second / 60 % 60, second % 60, pages[page].c_str());
        log += line;
      }
    }
  }
  Build(log);
  // Of 4000 visitors 1000 start at /a and 3000 at /b, which makes 3000 and 9000 on three days.
  // Half of them read /0, which gives 6000. Those from /b split into 6000 by /1 and 3000 by /0,
  // and those from /a all go by /0. The last page has no time of its own, since nothing follows
  // it, so its cell is empty where the others have 20.
  ExpectRows({
      {"sessions_overview", "",
       "03/Mar/2024 4000 4000 3 40 \n02/Mar/2024 4000 4000 3 40 \n01/Mar/2024 4000 4000 3 40 \nof 3"},
      {"entry_pages", "", "/b 9000 9000 \n/a 3000 3000 \nof 2"},
      {"exit_pages", "", "/z 12000 12000 \nof 1"},
      {"exit_pages", "set_subnode_value(element, \"report_element_type\", \"session_pages\");",
       "/z 12000 12000  \n/b 9000 9000 20 \n/0 6000 6000 20 \n/1 6000 6000 20 \n/a 3000 3000 20 \nof 5"},
      {"individual_sessions", "set_subnode_value(element, \"ending_row\", 1);",
       "10.0.15.249 3 40 \n10.0.15.248 3 40 \nof 12000"},
      {"session_paths",
       "set_subnode_value(element, \"open.0\", \"/b\"); set_subnode_value(element, \"open.1\", \"/b~1/1\");",
       "/b 9000 \n/1 6000 \n/z 6000 \n/0 3000 \n/a 3000 \nof 2"},
      {"entry_pages", "volatile.filters = \"hostname within '10.0.15.249'\";", "/b 3 3 \nof 1"},
      {"page", "volatile.filters = \"session contains '/a'\";",
       "/0 3000 3000 1000 3000 \n/a 3000 3000 1000 3000 \n/z 3000 3000 1000 3000 \nof 3"},
  });
}

TEST_P(ReportsOfAnyDatabaseTest, RemovedDataIsGoneFromAllOfThem) {
  // The added line is of the first day, within what is removed, and its host and page occur
  // nowhere else. So their names must leave the item lists as well.
  Build("198.51.100.7 - - [01/Jan/2024:00:00:00 +0000] \"GET /private/ HTTP/1.1\" 200 1 \"-\" \"x\"\n" + MakeLog(300));
  std::vector<std::string> reports = {"page", "date_time", "entry_pages", "log_entries"}, expected;
  // Taken before the removal with the opposite filter: what is left afterwards has to look the
  // same without one.
  for (const std::string& report : reports) expected.push_back(ExportTable(report, "date_time >= '10/Jan/2024'"));
  Output({"-p", "web", "-a", "remove_database_data", "-f", "date_time < '10/Jan/2024'"});
  // The log still has the removed lines. An update must not bring them back.
  Output({"-p", "web", "-a", "update_database"});
  for (size_t i = 0; i < reports.size(); i++) EXPECT_EQ(ExportTable(reports[i]), expected[i]);
  for (const char* field : {"hostname", "page"})
    EXPECT_THAT(Output({"-p", "web", "-a", "print_items", "-fn", field}),
                testing::Not(testing::ContainsRegex("198.51.100.7|/private/")));
}

TEST_F(ReportsTest, ADatabaseServerThatIsAwayStopsOnlyWhatNeedsIt) {
  // What the pages of all standard reports get, but single log entries: of all days, of some, and of one hour by hour;
  // and a table inside one of its items.
  auto askForAllReports = [&] {
    return Evaluate(R"(
      node report;
      node filter;
      volatile.asked.all = "";
      volatile.asked.ten_days = "date_time >= '10/Jan/2024' and date_time <= '19/Jan/2024'";
      volatile.asked.one_day = "date_time >= '11/Jan/2024' and date_time <= '11/Jan/2024'";
      foreach report "profiles.web.statistics.reports" (
        if (node_name(report) ne "log_entries") then foreach filter "volatile.asked" (
          volatile.filters = node_value(filter);
          query_db_for_report(report, "volatile.result", "");
          node_name(report) . node_as_string("volatile.result");
          delete_node("volatile.result");
        );
      );
    )",
                    {"-p", "web"});
  };
  const std::string log = MakeLog(400);
  Build(log);
  // These answers of the built-in database are the measure for those that come later without a
  // server.
  const std::string reports = askForAllReports();
  const std::string errors = ExportTable("server_response", "server_response matches '4*'");

  const std::string socket = logAnalysisInfo + "socket";
  // The profile names a link to the socket. Removing the link later cuts this profile off while
  // the server itself, which other tests share, goes on running.
  std::filesystem::create_symlink(MariaDBServer::Get().GetSocket(), socket);
  MariaDBServer::Get().Run("drop database if exists test");
  server = "{ type = \"mysql\" socket = \"" + socket + "\" database_name = \"test\" }";
  // The name has to be free again, as the second Build creates a profile called "web" too. Both
  // builds read the same log, so the answers must agree.
  Evaluate("delete_node('profiles.web')");
  Build(log);
  std::filesystem::remove(socket);
  EXPECT_EQ(askForAllReports(), reports);
  EXPECT_EQ(ExportTable("server_response", "server_response matches '4*'"), errors);
  // This filter joins two fields, which the answers kept outside the server cannot give. The run
  // has to fail with one line on the error output and must not print a part of a table.
  const RunResult run = Run({"-p", "web", "-a", "export_csv_table", "-rn", "page", "-f",
                             "server_response within '200' and hostname within '10.0.0.7'"});
  EXPECT_EQ(run.status, 255);
  EXPECT_EQ(run.output, "");
  EXPECT_THAT(run.errors, HasSubstr("There is no connection to the database server " + socket));
  EXPECT_EQ(std::ranges::count(run.errors, '\n'), 1);
}

// Pages that open without a server: links lead to files that are there, and nothing needs a server or a script.
TEST_F(ReportsTest, SavedPagesNeedNoServer) {
  AddFonts();
  // The markup in this page name comes back in the list of log entries, where the end of this test
  // expects it escaped. No tag of a script may stand in any page.
  Build(MakeLog(300) +
        "10.0.0.9 - - [01/Mar/2024:23:50:00 +0000] \"GET /<script>x</script> HTTP/1.1\" 200 1 \"-\" \"x\"\n");
  Output({"-p", "web", "-a", "generate_all_report_files", "-od", logAnalysisInfo + "out", "-command_line.ending_row",
          "3"});
  std::set<std::string> files;
  for (const std::string& file : Files()) {
    if (file.starts_with("out/")) files.insert(file);
  }
  EXPECT_GT(files.size(), 20U);
  for (const std::string& file : files) {
    if (!file.ends_with(".html")) continue;
    const std::string page = ReadFile(file);
    EXPECT_THAT(page, testing::EndsWith("</html>\n"));
    // The last part would be a link that consists of a query alone, which a server would have to
    // answer.
    for (const char* part : {"<script", "<form", "<input", "=\"?"}) EXPECT_THAT(page, Not(HasSubstr(part))) << file;
    // Captures a reference up to a question mark. What follows the mark belongs to no file name,
    // so it is left out of the comparison with the files that exist.
    const std::regex reference("(?:href|src|srcset)=\"([^\"?]*)[^\"]*\"");
    for (std::sregex_iterator i(page.begin(), page.end(), reference), end; i != end; ++i)
      EXPECT_TRUE(files.count("out/" + (*i)[1].str())) << file << ": " << (*i)[1];
  }
  // The log has 40 hosts and the pages show three rows, so 37 are left.
  EXPECT_THAT(ReadFile("out/hostname.html"), HasSubstr("<p class=\"quiet\">37 more</p>"));
  // The next night new pictures take the place of the old ones, which browsers may have kept.
  const auto findPicture = [&] {
    const std::string page = ReadFile("out/overview.html");
    // Cuts out the name of the picture and what follows it in the page, long enough to include the
    // part that changes with its content.
    return page.substr(page.find("overview_1.png"), 47);
  };
  const std::string picture = findPicture();
  Output({"-p", "web", "-a", "generate_all_report_files", "-od", logAnalysisInfo + "out", "-command_line.ending_row",
          "3", "-f", "hostname within '10.0.0.7'"});
  // Other data have to give another reference, and the original data below the original one again,
  // so it depends on the content and not on the time of writing. The names of the files stay the
  // same: the second run may not leave new ones behind.
  EXPECT_NE(findPicture(), picture);
  for (const std::string& file : Files()) EXPECT_TRUE(!file.starts_with("out/") || files.count(file)) << file;
  Output({"-p", "web", "-a", "generate_all_report_files", "-od", logAnalysisInfo + "out", "-command_line.ending_row",
          "3"});
  EXPECT_EQ(findPicture(), picture);
  // Without the pages of sessions the reports on them say so, and the others are there.
  const RunResult fewer = Run({"-p", "web", "-a", "generate_all_report_files", "-od", logAnalysisInfo + "fewer",
                               "-log.field_options.sessions_page_field", "none"});
  EXPECT_THAT(fewer.errors, HasSubstr("Report entry_pages: This report needs the pages of each session"));
  EXPECT_NE(ReadFile("fewer/sessions_overview.html"), "");
  // A report with a filter of its own counts by it, alone and among others.
  size_t errors = 0;
  // The quote before the status ends the request, so a size of 404 is not taken for an error. Each
  // comparison adds 0 or 1.
  for (const std::string& line : Split(ReadFile("access.log"), '\n')) errors += line.find("\" 404 ") != line.npos;
  const std::string hits = "Hits <b>" + std::to_string(errors) + "</b>";
  EXPECT_THAT(ReadFile("out/errors.html"), HasSubstr(hits));
  // The 300 lines of MakeLog and the added one, so the filter of the errors report has not reached
  // its neighbours.
  EXPECT_THAT(ReadFile("out/page.html"), HasSubstr("Hits <b>301</b>"));
  // Somebody else has prepared the folder: nothing is written where his links lead.
  WriteFile("users.cfg", "whole");
  for (const char* folder : {"one", "elsewhere"}) std::filesystem::create_directory(logAnalysisInfo + folder);
  // A relative link is resolved from its own folder, so this one leads to the users.cfg just
  // written. The report has to replace the link, which shows in both files: the page has the hits,
  // and users.cfg keeps its text. The same goes for the folder of pictures.
  std::filesystem::create_symlink("../users.cfg", logAnalysisInfo + "one/errors.html");
  std::filesystem::create_symlink("../elsewhere", logAnalysisInfo + "one/pictures");
  Output({"-p", "web", "-a", "generate_report_files", "-rn", "errors", "-od", logAnalysisInfo + "one"});
  EXPECT_THAT(ReadFile("one/errors.html"), HasSubstr(hits));
  EXPECT_EQ(ReadFile("users.cfg"), "whole");
  EXPECT_TRUE(std::filesystem::is_empty(logAnalysisInfo + "elsewhere"));
  EXPECT_FALSE(std::filesystem::is_empty(logAnalysisInfo + "one/pictures"));
  EXPECT_THAT(ReadFile("out/log_entries.html"), HasSubstr(">/&lt;script&gt;x&lt;/script&gt;</td>"));
}

// The browser gets the page and says where it has put the file.
TEST_F(ReportsTest, ABrowserMakesPdf) {
  AddFonts();
  Build(MakeLog(10));
  // Stands in for the browser. The loop remembers the value of --print-to-pdf, and after it $word
  // still holds the last argument, which must be the path of the page. The page is copied to the
  // PDF file, so the test can read in it what the browser was given.
  WriteFile("bin/chromium",
            "#!/bin/sh\nfor word; do case $word in --print-to-pdf=*) file=${word#*=};; esac; done\n"
            "cat \"$word\" > \"$file\"\n");
  chmod((logAnalysisInfo + "bin/chromium").c_str(), 0755);
  // The apostrophe in the name would break a command line that is put together without quoting.
  const std::vector<std::string> arguments = {"-p",   "web", "-a",  "generate_report_files",     "-rn", "page",
                                              "-oft", "pdf", "-of", logAnalysisInfo + "it's.pdf"};
  EXPECT_EQ(Run(arguments, {"PATH=" + logAnalysisInfo + "bin:/usr/bin:/bin"}).status, 0);
  EXPECT_NE(ReadFile("it's.pdf").find("<h1>Pages</h1>"), std::string::npos);
  EXPECT_THAT(Run(arguments, {"PATH=/nowhere"}).errors, HasSubstr("apt install chromium"));
}

TEST_F(ReportsTest, TextsOfLogsStayTexts) {
  // The page of the first line looks like an expression of the program's templates, the user of
  // the second like a formula of a spreadsheet, and the page of the third is a lone hyphen.
  Build(
      "10.0.0.1 - - [01/Mar/2024:23:50:00 +0000] \"GET {=write_file('planted','x')=}$x HTTP/1.1\" 200 10 \"-\" \"x\"\n"
      "10.0.0.2 =1+1 =cmd() [01/Mar/2024:23:50:00 +0000] \"GET /,\\\"a HTTP/1.1\" 200 10 \"-\" \"x\"\n"
      "10.0.0.2 - - [01/Mar/2024:23:50:00 +0000] \"GET - HTTP/1.1\" 200 10 \"-\" \"x\"\n");
  // Values with commas or quotes are put in quotes and their own quotes doubled. The expression
  // comes out as it was in the log.
  EXPECT_THAT(ExportTable("page"), HasSubstr("\"{=write_file('planted','x')=}$x\",1"));
  EXPECT_THAT(ExportTable("page"), HasSubstr("\"/,\\\"\"a\",1"));
  EXPECT_THAT(ExportTable("authenticated_user"), HasSubstr("\n=cmd(),1"));
  // The action above leaves "=cmd()" as it is. The script function, called with true, puts an
  // apostrophe before it so that a spreadsheet takes it as text, but does not touch the hyphen,
  // which is no formula.
  for (const auto& [report, row] : {std::pair("authenticated_user", "\n'=cmd(),1"), {"page", "\n-,1"}}) {
    Evaluate("write_csv_table('profiles.web.statistics.reports." + std::string(report) + "', '" + logAnalysisInfo +
                 "x.csv', true)",
             {"-p", "web"});
    EXPECT_THAT(ReadFile("x.csv"), HasSubstr(row));
  }
  // The file would be there if anything had evaluated the text of the first page.
  EXPECT_FALSE(Exists("planted"));
}

TEST_F(ReportsTest, SayInOneLineWhatIsWrong) {
  Build(MakeLog(10));
  // The options are added to those that all cases share. The last case adds a column to the report
  // from the command line, for a field that the database lacks.
  const struct {
    std::vector<std::string> options;
    const char* message;
  } cases[] = {
      {{}, "No report is given"},
      {{"-rn", "pages"}, "There is no report 'pages' in the profile 'web'. These are its reports: overview, "},
      {{"-rn", "page", "-f", "page within '/a"}, "The filter 'page within '/a' cannot be read. Syntax error: Missing"},
      {{"-rn", "page", "-f", "nix within '/a'"}, "The filter 'nix within '/a'' cannot be read. Syntax error: unknown"},
      {{"-rn", "page", "-profiles.web.statistics.reports.page.report_elements.page.header.gone", ""},
       "The report shows the field 'gone', which the database of profile 'web' does not have. These are its fields: "},
  };
  for (auto& c : cases) {
    std::vector<std::string> arguments = {"-p", "web", "-a", "export_csv_table"};
    arguments.insert(arguments.end(), c.options.begin(), c.options.end());
    RunResult run = Run(arguments);
    // A mistake must leave the output empty, so that nobody takes a part of a table for a result.
    EXPECT_EQ(run.status, 255);
    EXPECT_EQ(run.output, "");
    EXPECT_THAT(run.errors, HasSubstr(c.message));
  }
}

TEST_F(ReportsTest, DamagedFilesEndInAResultOrAMessage) {
  Build(MakeLog(50));
  const std::string database = logAnalysisInfo + "Databases/web", copy = logAnalysisInfo + "copy";
  // Each case starts from this copy, so the damage of one does not reach the next.
  std::filesystem::copy(database, copy, std::filesystem::copy_options::recursive);
  // The bytes are written over those at the place given and nothing is moved. Runs of zeros are
  // built with a length, because a literal would end at the first one.
  const struct {
    const char* file;
    size_t place;
    std::string bytes;
    const char* message;  // without one all is made anew that is needed
  } cases[] = {
      {"info.cfg", 20, std::string(100, '\0'), "info.cfg' is damaged"},
      {"items/page/header", 4, "\xFF\xFF\xFF\x7F", "item table"},
      {"items/page/texts", 0, "\xFF\xFF\xFF\x7F", "item table"},
      {"Tables/main_table/header.cfg", 17, "\xFF\xFF\xFF\xFF", "main_table of the database is damaged"},
      {"Tables/hostnamesubitem/header.cfg", 20, std::string(100, '\0'), ""},
      {"Tables/xref0/header.cfg", 13, std::string(100, '\0'), ""},
      {"Tables/sessions/data.tbl", 7, std::string(100, '\xFE'), ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.file);
    std::filesystem::remove_all(database);
    std::filesystem::copy(copy, database, std::filesystem::copy_options::recursive);
    // Opening for reading and writing keeps the content. For writing alone the file would be
    // emptied.
    std::fstream file(database + "/main/" + c.file, std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(static_cast<std::streamoff>(c.place));
    file << c.bytes;
    // Brings the bytes to the file before the program reads it.
    file.close();
    for (const char* report : {"page", "session_paths"}) {
      const RunResult run = Run({"-p", "web", "-a", "export_csv_table", "-rn", report});
      // Where a message is expected a report may still succeed, as not each of them reads the
      // damaged file. Where none is, it has to succeed.
      EXPECT_THAT(run.status, testing::AnyOf(0, *c.message ? 255 : 0)) << run.errors;
    }
    // Adds the 51st line of the generated log, so that the update has something to do. The log is
    // not restored between the cases and grows by a line with each.
    WriteFile("access.log", ReadFile("access.log") + MakeLog(51).substr(MakeLog(50).size()));
    const RunResult update = Run({"-p", "web", "-a", "update_database"});
    EXPECT_THAT(update.status, testing::AnyOf(0, 255));
    // An empty message is contained in any text, so for those cases this holds with or without
    // errors.
    EXPECT_THAT(update.errors, HasSubstr(c.message));
  }
}

TEST_F(ReportsTest, ScriptsReadAndMakeTables) {
  Build(MakeLog(40));
  // The first value is three parts in a row: 2 rows, the lowest status 200 and the node name
  // "header"; the hits of both rows then make the 40 lines. A temporary table lasts as long as its
  // script, so "brief" has 3 rows in one case and is gone in the next. In the last case the
  // columns give 1 + 3 = 4 and 2.5 - 4 = -1.5, and the third, without data, gives 0.
  const struct {
    const char* script;
    const char* value;
  } cases[] = {
      {R"(query_db_for_report("profiles.web.statistics.reports.server_response.report_elements.server_response", "volatile.r", "rows");
          table t = load_table("rows");
          sort_table(t, 0, "integer", 0, true);
          string text = table_get_num_rows(t) . table_get_cell_string_value(t, 0, 0) . node_name(get_table_header(t));
          int hits = table_get_cell_value(t, 0, 1) + table_get_cell_value(t, 1, 1);
          unload_table(t);
          text . " " . hits)",
       "2200header 40"},
      {R"(volatile.h.page.table_field_type = "database_itemnum"; volatile.h.page.database_field_name = "page"; volatile.h.n.table_field_type = "int64";
          table t = create_table("mine", "volatile.h");
          table_set_cell_string_value(t, 0, 0, "/about"); table_set_cell_value(t, 0, 1, 7);
          unload_table(t);
          table q = ksql_query("select page, n from mine");
          table_get_cell_string_value(q, 0, 0) . table_get_cell_value(q, 0, 1))",
       "/about7"},
      {R"(table t = load_table("%main_table"); table_get_num_rows(t))", "40"},
      {R"(table none = ksql_query("create temporary table brief select x.loadorder from main_table x limit 3");
          table t = ksql_query("select loadorder from brief");
          table_get_num_rows(t))",
       "3"},
      {R"(table t = ksql_query("show tables like 'brief'"); table_get_num_rows(t))", "0"},
      {R"(volatile.t.header.x.field_name = "a"; volatile.t.header.y.field_name = "b"; volatile.t.header.z.field_name = "c";
          volatile.t.data.0.a = 1; volatile.t.data.0.b = 2.5; volatile.t.data.1.a = 3; volatile.t.data.1.b = -4;
          volatile.sum = ""; volatile.max = "";
          sum_and_max_table("volatile.t.data", "volatile.sum", "volatile.max");
          volatile.sum.0 . " " . volatile.max.0 . " " . volatile.sum.1 . " " . volatile.max.1 . " " . volatile.sum.2)",
       "4 3 -1.5 2.5 0"},
  };
  for (auto& c : cases) EXPECT_EQ(Evaluate(c.script, {"-p", "web"}), c.value) << c.script;

  // A query may not put its result over a part of the profile that is being used.
  AddAction("overwrite", "query_db_calendar('profiles.web.database')");
  EXPECT_THAT(Run({"-p", "web", "-a", "overwrite"}).errors, HasSubstr("where the profile in use is"));
}

TEST_F(ReportsTest, EntriesWithoutReferrerAreOneRow) {
  std::string log;
  // Three of the four lines have no referrer, two with a hyphen and one with nothing between the
  // quotes. They must meet in one row with 3 hits.
  for (const char* referrer : {"-", "", "http://a.example/x", "-"}) {
    log += "10.0.0.1 - - [02/Jan/2024:10:00:00 +0000] \"GET /a.html HTTP/1.1\" 200 5 \"" + std::string(referrer) +
           "\" \"Mozilla/5.0\"\n";
  }
  Build(log);
  // The item can be named as it is stored, "(empty)", or as it is shown, and alone or together
  // with another field.
  for (const char* filter : {"", "referrer within '(empty)'", "referrer within '(no referrer)'",
                             "referrer within '(empty)' and page within '/a.html'"}) {
    // Rows are counted so that a split into two rows, or none at all, fails as well.
    int rows = 0;
    for (Record& record : ReadRecords(ExportTable("referrer", filter))) {
      if (record["Referrer"] != "(no referrer)") continue;
      rows++;
      EXPECT_EQ(record["Hits"], "3") << filter;
    }
    EXPECT_EQ(rows, 1) << filter;
  }
  EXPECT_EQ(Evaluate("find_item('referrer', '(no referrer)')", {"-p", "web"}), "(empty)") << "which stands for both";
}

TEST_F(ReportsTest, SystemsWithoutAVersionAreToldFromThoseWithOne) {
  std::string log;
  for (const char* system : {"Android 14", "Android", "X11; Linux x86_64"}) {
    log += "10.0.0.1 - - [02/Jan/2024:10:00:00 +0000] \"GET /a HTTP/1.1\" 200 5 \"-\" \"Mozilla/5.0 (" +
           std::string(system) + "; rv:121.0) Gecko/20100101 Firefox/121.0\"\n";
  }
  Build(log);
  // The request without a version has a row of its own and is not added to that of Android, so
  // each shows 1.
  EXPECT_THAT(Ask("operating_system", ""),
              AllOf(HasSubstr("Android 1 "), HasSubstr("Android (version not given) 1 "), HasSubstr("Linux 1 ")));
  EXPECT_THAT(ExportTable("operating_system", ""),
              AllOf(HasSubstr("\nAndroid,1,"), HasSubstr("\nAndroid (version not given),1,"), HasSubstr("\nLinux,1,")));
  // The pattern looks for a parenthesis, which stands in the shown name of the row without a
  // version. The filter thus compares with that name.
  EXPECT_EQ(ExportTable("operating_system", "operating_system matches '*(*'"),
            "Operating system,Hits,Page views,Visitors,Bytes\nAndroid (version not given),1,1,1,5\n");
}

// An average without a denominator is that of the entries, and a count is how many there are, whatever the field holds.
TEST_F(ReportsTest, CountsAndAveragesOfEntries) {
  // The rates 3, 5 and 4 have the mean 4 and the number 3. With a decimal comma the first two
  // prices are 1234.5 and 0.5, which make the expected 1235, so "25,00-" adds nothing.
  WriteFile("rates.csv",
            "name;rate;Events;Domain;true;price\nanna;3;7;a.example;a;1.234,5\nben;5;8;b.example;b;+0,5\ncy;4;8;b."
            "example;b;25,00-\n");
  Output({"-a", "new_profile", "-name", "rates", "-log", logAnalysisInfo + "rates.csv"});
  std::string profile = ReadFile("profiles/rates.cfg");
  const std::string begin = "fields = {";
  // The new fields must be in the profile before the database is built. This profile has another
  // name than the one that AddNumbers edits, so it is done here.
  profile.insert(profile.find(begin, profile.find("database = {")) + begin.size(),
                 "\nmean = { type = \"float\" log_field = \"rate\" aggregation_method = \"average\" }"
                 "\nnumber = { type = \"int\" log_field = \"rate\" aggregation_method = \"count\" }"
                 "\nsum = { type = \"float\" log_field = \"price\" decimal_comma = \"true\" }");
  WriteFile("profiles/rates.cfg", profile);
  Output({"-p", "rates", "-a", "build_database"});
  EXPECT_EQ(Output({"-v", "0", "-p", "rates", "-a", "print_values"}), "mean: 4\nnumber: 3\nsum: 1235\nevents: 3\n");
  // Columns that are called like the count, or like something that the program could work out, keep what they hold.
  for (auto [report, rows] : {std::pair{"events_2", "Events 2,Events\n8,2\n7,1\n"},
                              std::pair{"domain", "Domain,Events\nb.example,2\na.example,1\n"}}) {
    EXPECT_EQ(Output({"-v", "0", "-p", "rates", "-a", "export_csv_table", "-rn", report}), rows);
  }
  EXPECT_EQ(Output({"-v", "0", "-p", "rates", "-a", "export_csv_table", "-rn", "name", "-f", "true within 'a'"}),
            "name,Events\nanna,1\n");
}

// The first one reads pages, the others are a robot, a link to a picture and a search for holes. Profiles of earlier
// versions count them all.
TEST_F(ReportsTest, VisitorsAreThoseWhoViewPages) {
  // The argument for the page carries the end of the request and the status too, as in "/a
  // HTTP/1.1\" 200", which lets one line have a 404.
  const auto line = [](const char* host, const char* page, const char* agent) {
    return std::string(host) + " - - [02/Jan/2024:10:00:00 +0000] \"GET " + page + " 5 \"-\" \"" + agent + "\"\n";
  };
  const std::string log = line("10.0.0.1", "/a HTTP/1.1\" 200", "Mozilla/5.0") +
                          line("10.0.0.1", "/b.png HTTP/1.1\" 200", "Mozilla/5.0") +
                          line("10.0.0.2", "/a HTTP/1.1\" 200", "Googlebot/2.1") +
                          line("10.0.0.3", "/b.png HTTP/1.1\" 200", "Mozilla/5.0") +
                          line("10.0.0.4", "/wp-login.php HTTP/1.1\" 404", "Mozilla/5.0");
  WriteFile("access.log", log);
  Output({"-a", "new_profile", "-name", "web", "-log", logAnalysisInfo + "access.log"});
  const std::string profile = ReadFile("profiles/web.cfg"), option = "only_with = \"page_views\"";
  // Starts from the text read at the beginning, not from the file, so each call undoes the one
  // before and finds the option again.
  const auto setOption = [&](const std::string& text) {
    WriteFile("profiles/web.cfg", std::string(profile).replace(profile.find(option), option.size(), text));
  };
  const auto getVisitors = [&](const char* name) {
    std::smatch found;
    const std::string values = Output({"-v", "0", "-p", name, "-a", "print_values"});
    // "[^]" matches line breaks as well, so both numbers are found although other values stand
    // between them.
    std::regex_search(values, found, std::regex("\nvisitors: ([0-9]+)\n[^]*\nssession_users: ([0-9]+)\n"));
    return found.str(1) + " " + found.str(2);
  };
  // Without the option all four hosts are visitors, but just one of them has a session.
  setOption("");
  Output({"-p", "web", "-a", "build_database"});
  EXPECT_EQ(getVisitors("web"), "4 1");

  setOption(option);
  // The database was built without the option, so the update goes on counting in the old way,
  // names the field in its message and adds the fifth host. A new build is what brings the number
  // down to 1.
  WriteFile("access.log", log + line("10.0.0.5", "/b.png HTTP/1.1\" 200", "Mozilla/5.0"));
  EXPECT_THAT(Run({"-p", "web", "-a", "update_database"}).errors, HasSubstr("newer than the database: visitors."));
  EXPECT_EQ(getVisitors("web"), "5 1") << "one database has one kind of visitors";
  Output({"-p", "web", "-a", "build_database"});
  EXPECT_EQ(getVisitors("web"), "1 1");
  EXPECT_THAT(ExportTable("hostname"), HasSubstr("\n10.0.0.2,1,0,0,5\n"));

  // The merged profile takes the option over from the one it is made of, so it counts in the same
  // way.
  Output({"-a", "new_profile", "-name", "all", "-merge", "web"});
  Output({"-p", "all", "-a", "build_database"});
  EXPECT_EQ(getVisitors("all"), "1 1");

  // A name that is no field stops the build before it touches the database, which still answers
  // with the old numbers.
  setOption("only_with = \"pageviews\"");
  EXPECT_THAT(Run({"-p", "web", "-a", "build_database"}).errors,
              HasSubstr("counts only with 'pageviews', which is no"));
  EXPECT_EQ(getVisitors("web"), "1 1");
}

// Zero is a value.
TEST_P(ReportsOfAnyDatabaseTest, NumbersAreOfEntriesThatHaveAValue) {
  std::string log = "#Fields: date time c-ip cs-username cs-uri-stem time-taken\n";
  // Each request is a user, a page and a time. A hyphen and an empty end both mean that there is
  // no value, and 0 is one.
  for (const char* request : {"anna /a 0", "- /a 300", "ben /a -", "- /b -", "- /c 600", "- /c "})
    log += std::string("2024-02-06 10:00:00 10.0.0.1 ") + request + "\n";
  moreNumbers =
      "quickest = { type = int log_field = time_taken aggregation_method = min } "
      "slowest = { type = float log_field = time_taken aggregation_method = max } "
      "users = { type = unique log_field = cs_username }";
  Build(log);
  // For /a the times 0 and 300 give the average 150, the minimum 0 and the maximum 300; the third
  // request has no time and does not count. For /b no time is known, so three cells are empty,
  // while the number of users is 0. The export gives the same average in seconds, as 0.15.
  EXPECT_THAT(Ask("cs_uri_stem", R"(set_subnode_value(element, "header.quickest", "");
                                    set_subnode_value(element, "header.slowest", "");
                                    set_subnode_value(element, "header.users", "");)"),
              "/a 3 3 1 150 0 300 2 \n/c 2 2 1 600 600 600 0 \n/b 1 1 1    0 \nof 3");
  EXPECT_EQ(ExportTable("cs_uri_stem"),
            "Page,Hits,Page views,Visitors,Average time taken\n/a,3,3,1,0.15\n/c,2,2,1,0.6\n/b,1,1,1,\n");
  EXPECT_EQ(ExportTable("cs_uri_stem", "cs_uri_stem within '/b' or cs_uri_stem within '/c'"),
            "Page,Hits,Page views,Visitors,Average time taken\n/c,2,2,1,0.6\n/b,1,1,1,\n");
  // The three times are 0, 300 and 600, so the average of all entries is 300, not the 150 that a
  // division by the six entries would give.
  EXPECT_THAT(Output({"-v", "0", "-p", "web", "-a", "print_values"}),
              AllOf(HasSubstr("visitors: 1\ntime_taken: 0s.300\n"), Not(HasSubstr("count"))));
  EXPECT_THAT(Ask("log_entries", ""), AllOf(HasSubstr("(IP address)  \n"), HasSubstr("(IP address) 0 \n")));
  EXPECT_THAT(ExportTable("log_entries"), HasSubstr(",Time taken")) << "a single one is no average";
}

TEST_P(ReportsOfAnyDatabaseTest, ActionsPrintWhatTheDatabaseHolds) {
  Build(
      "10.0.0.1 - - [01/Mar/2024:23:50:00 +0000] \"GET /docs/a HTTP/1.1\" 200 10 \"-\" \"x\"\n"
      "10.0.0.2 - - [02/Mar/2024:23:50:00 +0000] \"GET /b HTTP/1.1\" 200 2000 \"-\" \"x\"\n");
  // Takes the arguments by value, because it puts the common ones in front of them.
  auto output = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"-v", "0", "-p", "web", "-a"});
    return Output(arguments);
  };
  // The sizes 10 and 2000 make 2010 bytes, which divided by 1024 is 1.96 K.
  EXPECT_EQ(output({"print_values"}),
            "hits: 2\npage_views: 2\nvisitors: 2\nsize: 1.96 K\nssessions: 2\nssession_users: 2\n"
            "ssession_begin: 01/Mar/2024 23:50:00\nssession_end: 02/Mar/2024 23:50:00\nssession_events: 2\n"
            "ssession_duration: 0s\nssession_entrances: 2\nssession_exits: 2\n");
  // Filters may name items as reports show them, and count for sessions, too.
  EXPECT_THAT(output({"print_values", "-f", "page within 'docs' and search_phrase within '(no search phrase)'"}),
              AllOf(HasSubstr("hits: 1\n"), HasSubstr("ssessions: 1\n"), HasSubstr("begin: 01/Mar/2024 23:50:00\n")));
  // What follows a typing error could be everything, and so could what a script says whose variable is not set.
  for (const auto& [filter, reason] : {std::pair("not (page within '/dcos/')", "'/dcos/'"),
                                       {"", "write: -f true"},
                                       {"()", "write: -f true"},
                                       {"hostname within ''", "names ''"},
                                       {"hostname matches_regexp ''", "names ''"},
                                       {"not (session contains '')", "names ''"},
                                       {"date_time >= 2024", "Dates stand in quotes"}}) {
    const RunResult removal = Run({"-p", "web", "-a", "remove_database_data", "-f", filter});
    EXPECT_EQ(removal.status, 255) << filter;
    EXPECT_THAT(removal.errors, HasSubstr(reason)) << filter;
  }
  for (const char* days : {"", "last14"}) {
    EXPECT_EQ(Run({"-p", "web", "-a", "remove_database_data", "-volatile.dates", days}).status, 255) << days;
  }
  // Without a filter all would go.
  for (const char* slip : {"-d", "-volatile.date", "-fn"}) {
    const RunResult removal = Run({"-p", "web", "-a", "remove_database_data", slip, "today"});
    EXPECT_THAT(removal.errors, HasSubstr("nothing was removed")) << slip;
  }
  WriteFile(
      "schedule.cfg",
      "schedule = { j = { actions = { 0 = { type = remove_database_data profile = web filters = yesterday } } } }");
  EXPECT_THAT(Run({"-a", "run_scheduler_task", "-tnn", "j"}).errors, HasSubstr("nothing was removed"));
  // Both removals are valid but find nothing: the log is of 2024, and /b was read on 2 March, not
  // on the first. The two hits that follow show it.
  output({"remove_database_data", "-volatile.dates", "today"});
  output({"remove_database_data", "-volatile.dates", "2024-03-01", "-f", "page within '/b'"});
  EXPECT_THAT(output({"print_values", "-volatile.dates", "2024-03"}), HasSubstr("hits: 2\n"));
  EXPECT_EQ(
      output({"print_subitems", "-fn", "page"}),
      "Hierarchy for page:\nSubpages of \"\":\n  \"/docs/\"\n  \"/b\"\n\nSubpages of \"/docs/\":\n  \"/docs/a\"\n\n");
  EXPECT_THAT(output({"print_items", "-fn", "page"}), HasSubstr("  num 3: /docs/a\n"));
  EXPECT_THAT(
      output({"dump_main_table", "-f", "page within '/b'"}),
      testing::MatchesRegex("loadorder\tdate_time\tbottomleveldate\t.*\n"
                            "2\t02/Mar/2024 23:50:00\t02/Mar/2024 __:__:__\t.*\t/b\t.*\t1\t1\t10.0.0.2\t2000\t\n"));
  EXPECT_THAT(Run({"-p", "web", "-a", "print_items", "-fn", "nix"}).errors,
              HasSubstr("no database field of this name"));

  // The second one replaces the table of the first.
  for (const char* number : {"x.hits", "x.loadorder"}) {
    const std::string query = "select x.loadorder as n, " + std::string(number) + " as m from main_table x";
    EXPECT_EQ(Evaluate("ksql_query_upload_to_database('" + query + "', 'Mine')", {"-p", "web"}), "");
  }
  EXPECT_EQ(output({"execute_sql_query", "-sq", "select n, m from mine"}), "n, m\n1, 1\n2, 2\n");

  // Nobody finds a visitor who was to be forgotten in the result of his removal.
  output({"remove_database_data", "-f", "hostname within '10.0.0.1'"});
  EXPECT_THAT(ReadFile("Databases/web/removal.outcome.cfg"),
              AllOf(HasSubstr("removed from the database: 1.\""), Not(HasSubstr("10.0.0"))));
  // With no options at all the action does empty the database.
  output({"remove_database_data"});
  EXPECT_THAT(output({"print_values"}), HasSubstr("hits: 0\n"));
}
