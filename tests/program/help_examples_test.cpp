// The examples in Help, pasted as its readers do.

#include <gmock/gmock.h>

#include <regex>

#include "program/program_test.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Takes the examples out of the documentation pages and runs them, so a page whose example no
// longer works makes a test fail. A test writes the example to a file, makes a profile if it needs
// one, and then looks at a report or at the errors.
class HelpExamplesTest : public ProgramTest {
 protected:
  HelpExamplesTest() {
    const std::string end = " HTTP/1.1\" 200 200000 \"-\" \"Mozilla/5.0 (X11; Linux x86_64) Firefox/140.0\"\n";
    const std::string host = "198.51.100.77 - - [02/Dec/2026:10:00:00 +0000] \"GET ";
    // The three hits differ in what the examples ask for: a page in a section, an archive, and a
    // missing page. The pattern " 200 " with its spaces changes only the status to 404, because
    // the size 200000 has no space after its first three digits.
    WriteFile("web.log", host + "/shop/seeds/a.html" + end + host + "/shop/all.zip" + end + host + "/a" +
                             std::regex_replace(end, std::regex(" 200 "), " 404 "));
  }

  // What stands between these tags of a page, as a browser shows it
  std::vector<std::string> Examples(const std::string& page, const std::string& before, const std::string& after) {
    std::string text = ReadFile("docs/english/" + page + ".cfv");
    std::vector<std::string> examples;
    for (size_t start = text.find(before); start != text.npos; start = text.find(before, start)) {
      start += before.size();
      // The search goes on right behind the opening tag. Without a closing tag the example would
      // reach to the end of the page, since substr stops there.
      std::string example = text.substr(start, text.find(after, start) - start);
      EXPECT_EQ(example.find('$'), example.npos) << "The page would show the value of a variable: " << example;
      // The ampersand comes last, so that "&amp;lt;" ends as "&lt;" and not as "<". In the
      // replacement text of regex_replace "$$" stands for a single dollar sign.
      for (const auto& [code, character] :
           {std::pair{"&#36;", "$$"}, {"&#123;", "{"}, {"&#125;", "}"}, {"&lt;", "<"}, {"&gt;", ">"}, {"&amp;", "&"}})
        example = std::regex_replace(example, std::regex(code), character);
      examples.push_back(example);
    }
    return examples;
  }
  // Takes the first example that begins so, which means that the beginning must be long enough to
  // tell it from earlier ones on the page. When none fits, the failure is recorded and the test
  // goes on with an empty text.
  std::string Example(const std::string& page, const std::string& beginning) {
    for (const std::string& example : Examples(page, "<pre>", "</pre>"))
      if (example.starts_with(beginning)) return example + "\n";
    ADD_FAILURE() << page << " has no example " << beginning;
    return "";
  }

  // Pastes an example in front of the last "}" of a file.
  void Paste(const std::string& path, const std::string& example) {
    // The file must hold a "}", because insert throws when rfind finds nothing.
    std::string text = ReadFile(path);
    WriteFile(path, text.insert(text.rfind('}'), example));
  }

  // With an empty format the check of the answer holds for whatever format the program names, and
  // only the build and the later reports show whether the choice was right.
  void MakeProfile(const std::string& name, const std::string& log, const std::string& format) {
    EXPECT_THAT(Output({"-a", "new_profile", "-name", name, "-log", logAnalysisInfo + log, "-format", format}),
                HasSubstr(format));
    Output({"-p", name, "-a", "build_database", "-v", "0"});
  }
  std::string Report(const std::string& profile, const std::string& name) {
    return Output({"-p", profile, "-a", "export_csv_table", "-rn", name});
  }
};

TEST_F(HelpExamplesTest, FormatsReadTheirLogs) {
  const std::string format = Example("log_formats", "# 2026");  // its first line is one of the log
  WriteFile("log_formats/job_server.cfg", format);
  // This drops "# " and keeps the line break: for "# 2026\n" the break is at 6, so 5 characters
  // from 2 on give "2026\n".
  WriteFile("jobs.log", format.substr(2, format.find('\n') - 1));
  WriteFile("log_formats/event_server.cfg", Example("log_formats", "event_server"));
  WriteFile("events.log", Example("log_formats", "2026"));
  WriteFile("log_formats/trace_server.cfg", Example("log_formats", "trace_server"));
  WriteFile("traces.log", Example("log_formats", "2026-12-31 10:00:01 ERROR"));
  const std::string orders = Example("log_formats", "# {");
  std::string order = orders.substr(2, orders.find('\n') - 1), log;
  for (int i = 0; i < 20000; i++) log += order;  // so many sums of 99.9 come near the right one
  WriteFile("log_formats/shop_orders.cfg", orders);
  WriteFile("orders.log", log);
  MakeProfile("orders", "orders.log", "");
  // Each order has 2 pieces for 99.9, so 20000 of them make 40000 pieces and 1998000. The sum must
  // appear without the small error that adding such fractions leaves.
  EXPECT_EQ(Report("orders", "product"),
            "Product,Orders,Quantity,Average price,Revenue\nGarden chair,20000,40000,49.95,1998000\n");
  EXPECT_THAT(Report("orders", "log_entries"), HasSubstr("\n31/Dec/2026 10:00:01,Garden chair,2,49.95,99.9\n"));
  MakeProfile("jobs", "jobs.log", "");
  EXPECT_EQ(Report("jobs", "user"), "User,Jobs,Users,Time\nanna,1,1,1.234\n");
  MakeProfile("events", "events.log", "");
  EXPECT_EQ(Report("events", "page"), "File,Events\n/a.zip,1\n");
  MakeProfile("traces", "traces.log", "");
  // The entry is added after the build, so the update must neither lose nor repeat the last
  // message that was already read. Each message therefore has to show 1, and the lines of the
  // stack trace have to stand in one message.
  WriteFile("traces.log", ReadFile("traces.log") + "2026-12-31 10:00:07 INFO More memory\n");
  Output({"-p", "traces", "-a", "update_database"});
  EXPECT_THAT(Report("traces", "message"),
              AllOf(HasSubstr("Cannot open the file  at Store.open(Store.java:17)  at Main.run(Main.java:4),1"),
                    HasSubstr("Little memory,1"), HasSubstr("More memory,1")));
}

TEST_F(HelpExamplesTest, NumbersFieldsAndReportsAreAdded) {
  const std::string format = ReadFile("log_formats/apache_combined.cfg");
  // The node at the top of the file has to bear the name of the file. The line break in the
  // pattern keeps other places that mention the old name as they are.
  WriteFile("log_formats/our_shop.cfg", std::regex_replace(format, std::regex("\napache_combined ="), "\nour_shop ="));
  Paste("log_formats/our_shop.cfg", Example("own_reports", "log = {"));
  MakeProfile("shop", "web.log", "our_shop");
  EXPECT_THAT(Report("shop", "section"), AllOf(HasSubstr(",Downloads"), HasSubstr("\nseeds,1,")));
  Paste("profiles/shop.cfg", Example("own_reports", "statistics = {"));
  EXPECT_EQ(Report("shop", "archives"), "Page,Hits,Visitors\n/shop/all.zip,1,1\n");
}

TEST_F(HelpExamplesTest, FiltersAreUnderstood) {
  MakeProfile("shop", "web.log", "apache_combined");
  for (const std::string& filter : Examples("filters", "<tr><td><code>", "</code></td>"))
    EXPECT_EQ(Run({"-p", "shop", "-a", "export_csv_table", "-rn", "page", "-f", filter}).errors, "") << filter;

  const std::string profile = ReadFile("profiles/shop.cfg");
  for (const char* page : {"log_filters", "privacy", "log_sources"}) {
    for (const std::string& script : Examples(page, "<pre>", "</pre>")) {
      if (!script.starts_with("if ") && !script.starts_with("string ")) continue;
      // Each script starts from the profile as it was made, or the filters of earlier examples
      // would run along and could cause or hide an error.
      WriteFile("profiles/shop.cfg", profile);
      Paste("profiles/shop.cfg",
            "log = { fields = { recipient = { } } filters = { mine = { value = \"" + script + "\" } } }\n");
      EXPECT_EQ(Run({"-p", "shop", "-a", "process_logs", "-v", "0"}).errors, "") << script;
    }
  }
}

TEST_F(HelpExamplesTest, QuestionsInSqlAreAnswered) {
  MakeProfile("shop", "web.log", "apache_combined");
  // A statement ends at the next double quote of the page, so the examples can use only single
  // quotes inside.
  for (const std::string& statement : Examples("sql", "-sq \"", "\""))
    EXPECT_EQ(Run({"-p", "shop", "-a", "execute_sql_query", "-sq", statement}).errors, "") << statement;
}

TEST_F(HelpExamplesTest, FunctionsRunOneAfterTheOther) {
  const std::string list = ReadFile("docs/english/function_examples.cfg");
  // The inner part accepts a backslash with whatever follows it, so an escaped quote does not end
  // the example. Group 1 is the text with its outer quotes.
  const std::regex example(" example = (\"([^\"\\\\]|\\\\.)*\")");
  for (const std::string group : {"nodes", "texts", "files"}) {
    const size_t start = list.find("\n  " + group + " = {");
    // The group ends at a brace behind exactly two spaces; braces of nested nodes stand further in
    // and do not match.
    const std::string text = list.substr(start, list.find("\n  }", start) - start);
    std::string script;  // each example as it stands in a file of options
    for (std::sregex_iterator found(text.begin(), text.end(), example), end; found != end; ++found) {
      const std::string quoted = (*found)[1].str();
      // Only the outer quotes go. The escapes stay, because the text is put between quotes again
      // below. All examples of a group share one script, so a later one can use what an earlier
      // one has left, and their files go to the directory of the test.
      script += std::regex_replace(quoted.substr(1, quoted.size() - 2), std::regex("/tmp/"), directory) + ";\n";
    }
    WriteFile("actions/examples.cfg", "examples = { expression = \"" + script + "\" }\n");
    EXPECT_EQ(Run({"-a", "examples"}).errors, "") << group;
  }
}

TEST_F(HelpExamplesTest, AScriptMakesViewers) {
  WriteFile("actions/add_viewers.cfg", Example("users", "# Makes a viewer"));
  AddProfile("shop");
  const std::vector<std::string> add = {"-a", "add_viewers", "-from", logAnalysisInfo + "customers.txt"};
  // Only anna and eva can succeed: ben names the profile bar, which does not exist, and carl has
  // no password. The errors must not repeat the password hush.
  WriteFile("customers.txt", "anna hush hush shop\nben hush bar\ncarl shop\n\neva hush shop\n");
  EXPECT_THAT(Run(add).errors,
              AllOf(HasSubstr("ben: "), HasSubstr("Line 3 "), Not(HasSubstr("anna")), Not(HasSubstr("hush"))));
  EXPECT_THAT(ReadFile("users.cfg"),
              AllOf(HasSubstr("\"anna\""), HasSubstr("\"eva\""), HasSubstr("\"shop\""), Not(HasSubstr("carl"))));
  EXPECT_THAT(Run(add).errors, HasSubstr("anna: "));
}

TEST_F(HelpExamplesTest, AScriptMailsNumbers) {
  WriteFile("actions/mail_numbers.cfg", Example("own_scripts", "# Mails"));
  MakeProfile("shop", "web.log", "");
  // Nothing is expected to listen at port 1, so this error shows that the script came as far as
  // sending.
  EXPECT_THAT(Run({"-p", "shop", "-a", "mail_numbers", "-to", "anna@example.com", "-preferences.email.smtp_server",
                   "127.0.0.1:1"})
                  .errors,
              HasSubstr("could not send a mail. There is no connection"));
}

TEST_F(HelpExamplesTest, LinksLeadToPagesAndTheirSections) {
  // Group 2 is the page and group 4 the section behind "#", which is empty when the link has none.
  const std::regex link("(documentation&amp;doc=|help_link\\(')([a-z_]+)(#([^'\"]+))?");
  const std::string contents = ReadFile("docs/english/contents.cfg");
  for (const std::string& file : Files()) {
    if (!file.ends_with(".cfv")) continue;
    const std::string text = ReadFile(file);
    for (std::sregex_iterator found(text.begin(), text.end(), link), end; found != end; ++found) {
      const std::string page = (*found)[2], section = (*found)[4];
      ASSERT_TRUE(Exists("docs/english/" + page + ".cfv")) << file << " leads to " << page;
      EXPECT_THAT(contents, HasSubstr(" " + page + " = ")) << file;
      std::string headings = ReadFile("docs/english/" + page + ".cfv");
      // Headings are brought into the form of the links: "Log Files" becomes "log-files". A link
      // without a section only needs a page with some heading.
      for (char& c : headings) c = c == ' ' ? '-' : static_cast<char>(tolower(c));
      EXPECT_THAT(headings, HasSubstr("<h2>" + (section.empty() ? "" : section + "</h2>"))) << file;
    }
  }
}
