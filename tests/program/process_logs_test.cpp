/*
 * Runs the program's process_logs action on small web logs and checks the text it prints, one
 * delimited record for each accepted log line. Each test writes a log and a profile through the
 * fixture, runs the action and compares whole output lines or parts of the error text. The last
 * test also has a filter save log text into the profile, then reads it back.
 */
#include "program/program_test.h"

using testing::ElementsAre;
using testing::HasSubstr;

class ProcessLogsTest : public ProgramTest {
 protected:
  // A profile for web logs, with these database fields.
  void AddWebProfile(const std::string& log, const std::string& fields, const std::string& processing = "") {
    WriteFile("test.log", log);
    // The processing text lands inside the log node, so its paths are relative to that node, while
    // fields becomes the body of database.fields. The source path must name the same test.log that
    // was just written.
    AddProfile("web",
               "log = { inherit = \"log_formats.apache_combined.log\" fields.hits.type = \"integer\" "
               "fields.page_views.type = \"integer\" " +
                   processing + " source.0 = { type = \"local\" pathname = \"" + logAnalysisInfo +
                   "test.log\" pattern_is_regular_expression = \"false\" process_subdirectories = \"false\" } } " +
                   "database.fields = { " + fields + " }");
  }
  static std::vector<std::string> Lines(const std::string& text) {
    std::vector<std::string> lines;
    // The text must end in a newline: the search resumes one past each newline, so the last one
    // ends the loop without adding an empty line.
    for (size_t at = 0; at < text.size(); at = text.find('\n', at) + 1) {
      lines.push_back(text.substr(at, text.find('\n', at) - at));
    }
    return lines;
  }
};

TEST_F(ProcessLogsTest, PrintsOneRecordForEachLine) {
  // The first line tests quoting: a comma forces quotes, and an inner quote is doubled while its
  // backslash stays. The second has no agent, and the third has no date, so 3 lines give 2
  // entries.
  AddWebProfile(
      "::1 - J. Doe [01/Mar/2024:04:05:06 +0100] \"GET /a,b HTTP/1.1\" 200 17 \"-\" \"say \\\"hi\\\", x\"\r\n"
      "::2 - - [01/Mar/2024:04:05:07 +0100] \"-\" 408 -\r\n"
      "::3 - - [no date] \"GET /c HTTP/1.1\" 200 17\r\n",
      "date_time = { } authenticated_user = { } page = { } agent = { } hits.type = \"int\"");
  RunResult run = Run({"-p", "web", "-a", "process_logs"});
  EXPECT_EQ(run.status, 0);
  EXPECT_THAT(Lines(run.output), ElementsAre("date_time,authenticated_user,page,agent,hits",
                                             "01/Mar/2024 04:05:06,J. Doe,\"/a,b\",\"say \\\"\"hi\\\"\", x\",1",
                                             "01/Mar/2024 04:05:07,-,(empty),(empty),1"));
  EXPECT_THAT(run.errors,
              HasSubstr(": Lines read: 3, entries: 2. Lines with an entry or a part of one: 2, without a usable "
                        "date and time: 1. '-v v' shows"));
  RunResult traced = Run({"-p", "web", "-a", "pl", "-v", "p"});
  EXPECT_THAT(traced.errors, HasSubstr("Rejected: '{corrupt}' is not a date"));
  EXPECT_EQ(traced.output, run.output);
}

TEST_F(ProcessLogsTest, FollowsTheOutputOptions) {
  AddWebProfile("::1 - - [01/Mar/2024:13:05:09 +0000] \"GET /a HTTP/1.1\" 200 17\n", "date_time = { } referrer = { }",
                "processing.output = { field_delimiter = \"\\\\t\" output_date_time_format = \"%s\" "
                "empty_output_value = \"\" suppress_output_header = \"true\" }");
  // 13:05:09 UTC on 1 March 2024 is 1709251200 + 47109 = 1709298309 seconds. The absent referrer
  // prints as nothing after the tab.
  EXPECT_EQ(Output({"-p", "web", "-a", "process_logs"}), "1709298309\t\n");
}

// Whatever somebody sends to a web server comes out as it went in.
TEST_F(ProcessLogsTest, LogLinesAreDataAndNeverRun) {
  const std::string planted = logAnalysisInfo + "planted";
  const std::vector<std::string> pages = {
      "/{=write_file('" + planted + "','x')=}",
      "/$lang_messages.BANNER_MESSAGE",
      "/\xff\xfe\x80",
      "/" + std::string(1 << 20, 'a'),
      "/'unclosed",
      "/\\x",
  };
  std::string log;
  for (const std::string& page : pages) {
    log +=
        "::1 - - [01/Mar/2024:04:05:06 +0100] \"GET " + page + " HTTP/1.1\" 200 17 \"" + page + "\" \"" + page + "\"\n";
  }
  // With "|" as delimiter the comma in the first page needs no quotes, so expected rows are plain
  // joins.
  AddWebProfile(log, "page = { } agent = { } authenticated_user = { }",
                "processing.output.field_delimiter = \"|\" filters.print = \""
                "authenticated_user = print(page); profiles.web.seen = page; save_node('profiles.web');\"");
  std::vector<std::string> expected = {"page|agent|authenticated_user"};
  for (const std::string& page : pages) expected.push_back(page + "|" + page + "|" + page);
  EXPECT_EQ(Lines(Output({"-p", "web", "-a", "process_logs"})), expected);
  Run({"-p", "web", "-a", "process_logs", "-v", "pf"});
  // Nor does it run when it comes back from a file.
  const std::string first = "::1 - - [01/Mar/2024:04:05:06 +0100] \"GET " + pages[0] + " HTTP/1.1\" 200 17\n";
  // Each entry overwrites seen, so a log of one line leaves exactly pages[0] saved.
  WriteFile("test.log", first);
  Run({"-p", "web", "-a", "process_logs"});
  EXPECT_EQ(Evaluate("print(profiles.web.seen)"), pages[0]);
  EXPECT_FALSE(Exists("planted"));
}
