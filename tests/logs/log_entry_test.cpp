/*
 * Checks how a log line turns into field values: how it is cut into columns, how formats and
 * regular expressions assign them, what is derived from them and how entries are collected by a
 * key. A test first calls one of the SetUp methods, which make the profile and the entries and
 * fetch the entry that the other helpers use; until then it is null. Set then changes single
 * options of that profile, and Parse starts a line and returns the fields asked for. A field
 * without a value mostly shows as (empty).
 */
#include "logs/entries/log_entry.h"

#include <gmock/gmock.h>

#include "config/log_fields.h"
#include "logs/entries/log_entries.h"
#include "logs/item_texts.h"
#include "support/test_profile.h"

using testing::ElementsAre;

class LogEntryTest : public testing::Test, protected ItemTextsContext {
 protected:
  void SetUpProfile(std::initializer_list<std::pair<std::string_view, std::string_view>> options) {
    // Another call within a test replaces the entries, so the entry is fetched again, and a global
    // date set before has to be set anew.
    entries.emplace(SetUpTestProfile(ctx, options));
    entry = entries->GetFreeLogEntry();
  }
  void Set(std::string_view path, std::string_view value) { SetNodeString(state.profile, path, value); }
  std::string Value(std::string_view field) { return std::string(entry->GetFieldValue(FindLogField(ctx, field))); }
  // The values of these fields of a line.
  std::vector<std::string> Parse(std::string_view line, std::initializer_list<std::string_view> fields) {
    entry->StartLine(line);
    std::vector<std::string> values;
    for (std::string_view field : fields) values.push_back(Value(field));
    return values;
  }
  // A log with one field for each of the first columns: "1", "2", ...
  void SetUpColumns(int count) {
    // Without this an apostrophe could open a quoted value; the case with it's below needs it as a
    // plain character.
    SetUpProfile({{"log.format.treat_apostrophes_as_quotes", "false"}});
    for (int i = 1; i <= count; i++) {
      std::string number = std::to_string(i);
      Set("log.fields.c" + number + ".index", number);
    }
  }
  void SetUpCommonLogFormat() {
    // Brackets count as quotes so that date and time zone form one column. The request is column
    // 5, and the subindex picks its parts: in "GET /a HTTP/1.1" the operation is 1, the page 2 and
    // the protocol 3. Status is column 6 and the agent column 9.
    SetUpProfile({{"log.format.common_log_format", "true"},
                  {"log.format.treat_brackets_as_quotes", "true"},
                  {"log.format.treat_apostrophes_as_quotes", "false"},
                  {"log.format.date_format", "dd/mmm/yyyy:hh:mm:ss"},
                  {"log.format.time_format", "dd/mmm/yyyy:hh:mm:ss"},
                  {"log.fields.host.type", "host"},
                  {"log.fields.host.index", "1"},
                  {"log.fields.host.hierarchy_dividers", "."},
                  {"log.fields.host.left_to_right", "false"},
                  {"log.fields.user.index", "3"},
                  {"log.fields.date_time.type", "date_time"},
                  {"log.fields.date_time.index", "4"},
                  {"log.fields.operation.index", "5"},
                  {"log.fields.operation.subindex", "1"},
                  {"log.fields.page.type", "page"},
                  {"log.fields.page.index", "5"},
                  {"log.fields.page.subindex", "2"},
                  {"log.fields.page.hierarchy_dividers", "/?"},
                  {"log.fields.protocol.index", "5"},
                  {"log.fields.protocol.subindex", "3"},
                  {"log.fields.status.index", "6"},
                  {"log.fields.agent.type", "agent"},
                  {"log.fields.agent.index", "9"},
                  {"database.fields.page.type", "string"},
                  {"database.fields.host.type", "string"}});
  }

  // An entry may refer to the text of its line until OwnTexts is called.
  // CompletesHierarchicalValues asks the entry again after its helper has returned, so the text
  // must live on here.
  std::string line;
  std::optional<LogEntries> entries;
  LogEntry* entry = nullptr;
};

TEST_F(LogEntryTest, CutsLinesAtBlanks) {
  SetUpColumns(4);
  struct Case {
    const char* line;
    std::vector<std::string> values;
  };
  // Several blanks or tabs part columns like one, but an empty pair of quotes is a column of its
  // own, so d stays the fourth. Doubled quotes inside a quoted value stand for one. A quote closes
  // only before a blank or the end: "b"c" gives b"c. In user="J. Doe" the name and the quotes go.
  // Without a closing quote the value reaches to the end of the line.
  for (const Case& test : std::initializer_list<Case>{
           {"a  b\tc d e", {"a", "b", "c", "d"}},
           {"a \"b c\" \"\" d", {"a", "b c", "(empty)", "d"}},
           {"\"a \"\"x\"\" a\" \"b\"c\" c", {"a \"x\" a", "b\"c", "c", "(empty)"}},
           {"user=\"J. Doe\" it's c", {"J. Doe", "it's", "c", "(empty)"}},
           {"a \"b c", {"a", "b c", "(empty)", "(empty)"}},
           {"", {"(empty)", "(empty)", "(empty)", "(empty)"}},
       }) {
    EXPECT_EQ(Parse(test.line, {"c1", "c2", "c3", "c4"}), test.values) << test.line;
  }
}

// IIS writes the quotes that visitors send as they are. Others in this format put values with blanks into them.
TEST_F(LogEntryTest, QuotesOfVisitorsHideNoColumn) {
  SetUpColumns(4);
  Set("log.format.quotes_may_be_text", "true");
  // A quote inside a column no longer holds blanks together, so x=" and the last quote are columns
  // of their own. At the start of a column it still does, as the next line shows.
  EXPECT_THAT(Parse("a x=\" c \"", {"c1", "c2", "c3", "c4"}), ElementsAre("a", "x=\"", "c", "\""));
  EXPECT_THAT(Parse("a \"b b\" \"c\" d", {"c1", "c2", "c3", "c4"}), ElementsAre("a", "b b", "c", "d"));
}

TEST_F(LogEntryTest, CutsLinesAtSeparators) {
  SetUpColumns(4);
  Set("log.format.field_separator", ",");
  // Unlike blanks, two separators in a row have an empty column between them.
  EXPECT_THAT(Parse("a,\"b,c\",,d", {"c1", "c2", "c3", "c4"}), ElementsAre("a", "b,c", "(empty)", "d"));
  // Blanks at the end of a column are dropped, also behind a closing quote, and a separator at the
  // end of the line opens one more, empty column.
  EXPECT_THAT(Parse("a b ,\"c\"\"d\" ,d,", {"c1", "c2", "c3", "c4"}), ElementsAre("a b", "c\"d", "d", "(empty)"));
  Set("log.format.field_separator", "||");
  Set("log.format.ignore_quotes", "true");
  // A single | does not separate here. A pair of quotes around a whole column still goes, while
  // the lone one in d" stays.
  EXPECT_THAT(Parse("a|b||\"c\"||d\"||e", {"c1", "c2", "c3", "c4"}), ElementsAre("a|b", "c", "d\"", "e"));
}

TEST_F(LogEntryTest, ReadsCommonLogFormat) {
  SetUpCommonLogFormat();
  // Blanks, brackets and even the beginning of a date in the name must not shift the columns
  // behind it. With x - [01/Jan/2020 as the user, the date is still that of the last bracket. A
  // day with one digit gets a zero in front, and the time zone leaves the time as it is.
  for (const char* user : {"J. [9] Doe", "[", "]", "x - [01/Jan/2020", "\\\"x\\\""}) {
    EXPECT_THAT(Parse(std::string("::1 - ") + user + " [1/Mar/2024:04:05:06 +0100] \"GET /a?b HTTP/1.1\" 200 17",
                      {"user", "date_time", "status"}),
                ElementsAre(user, "01/Mar/2024 04:05:06", "200"))
        << "anybody can send such a name";
  }
  EXPECT_THAT(Parse("::1 - J. Doe [01/Mar/2024:04:05:06 +0100] \"GET /a?b HTTP/1.1\" 200 17 \"-\" \"x y\"",
                    {"host", "user", "date_time", "operation", "page", "protocol", "status", "agent"}),
              ElementsAre("::1", "J. Doe", "01/Mar/2024 04:05:06", "GET", "/a?b", "HTTP/1.1", "200", "x y"));
  // A request of one part has an operation but no page.
  EXPECT_THAT(Parse("::1 - - [01/Mar/2024:04:05:06 +0100] \"-\" 408 0", {"operation", "page", "status", "agent"}),
              ElementsAre("-", "(empty)", "408", "(empty)"));
  // The protocol is the last word of the request and the operation the first, so a page may
  // contain blanks.
  EXPECT_THAT(Parse("::1 - - [1/Mar/2024:04:05:06 +0100] \"GET /my file.html HTTP/1.1\" 200 17", {"page", "protocol"}),
              ElementsAre("/my file.html", "HTTP/1.1"));
  // The page has to end before the protocol even if no field takes that; otherwise the file type
  // would be read from the end of HTTP/1.1.
  state.profile->DeleteNodeByPath("log.fields.protocol");
  EXPECT_THAT(Parse("::1 - - [1/Mar/2024:04:05:06 +0100] \"GET /a.gif HTTP/1.1\" 200 17", {"page", "file_type"}),
              ElementsAre("/a.gif", "GIF"));
}

// Debian's Apache puts logs with and without the virtual host into one folder, and an error log beside them.
TEST_F(LogEntryTest, ReadsTheVirtualHostWhereItStands) {
  SetUpCommonLogFormat();
  // This field has no index. It is recognized by standing in front of the client, and the other
  // fields keep their column numbers whether it is there or not.
  Set("log.fields.virtual_host.type", "flat");
  const std::string rest = " [01/Mar/2024:04:05:06 +0100] \"GET /a HTTP/1.1\" 200 17";
  for (auto [start, site, host] : std::initializer_list<std::array<const char*, 3>>{
           {"192.0.2.1 - -", "(empty)", "192.0.2.1"},
           {"2001:db8::1 - J. Doe", "(empty)", "2001:db8::1"},
           {"www.example.org:443 192.0.2.1 - -", "www.example.org:443", "192.0.2.1"},
           {"www.example.org:80 localhost - -", "www.example.org:80", "localhost"},
           {"www.example.org 2001:db8::1 - -", "www.example.org", "2001:db8::1"},
           // Behind proxies, and in the log of a container
           {"203.0.113.9, 10.0.0.1 - -", "(empty)", "203.0.113.9"},
           {"203.0.113.9,10.0.0.1 - anna", "(empty)", "203.0.113.9"},
           {"www.example.org:443 2001:db8::9, 10.0.0.2, 10.0.0.1 - -", "www.example.org:443", "2001:db8::9"},
           {"2024-10-26T00:00:00.1Z stdout F 192.0.2.1 - -", "(empty)", "192.0.2.1"},
           {"2024-10-26T00:00:00.1Z stdout F 192.0.2.1 - [", "(empty)", "192.0.2.1"},
           {"192.0.2.1 ident -", "(empty)", "192.0.2.1"},
           {"5000 192.0.2.1 - -", "(empty)", "192.0.2.1"},
           // The address of a proxy stands beside the one for which it asks.
           {"203.0.113.7 172.31.5.9 - -", "(empty)", "203.0.113.7"},
           {"203.0.113.7, 10.0.0.2 172.31.5.9 - -", "(empty)", "203.0.113.7"},
           {"203.0.113.7:4711 172.31.5.9 - -", "(empty)", "203.0.113.7"},
           {"10.1.2.3, 203.0.113.7, 10.0.0.2 - -", "(empty)", "203.0.113.7"},
           {"unknown, 203.0.113.7 - -", "(empty)", "203.0.113.7"},
           {"\"203.0.113.7\" 172.31.5.9 - -", "(empty)", "203.0.113.7"},
           {"203.0.113.9 198.51.100.7 - -", "203.0.113.9", "198.51.100.7"},
           {"203.0.113.9:443 172.31.5.9 - -", "203.0.113.9:443", "172.31.5.9"},
           {"[2001:db8::9]:443 172.31.5.9 - -", "[2001:db8::9]:443", "172.31.5.9"},
           {"- 172.31.5.9 - -", "-", "172.31.5.9"},
           {"172.31.5.9 (203.0.113.7) - -", "(empty)", "203.0.113.7"},
           {"172.31.5.9 (203.0.113.7, 10.0.0.2) - -", "(empty)", "203.0.113.7"},
           {"172.31.5.9 (-) - -", "(empty)", "172.31.5.9"},
           {"www.example.org 172.31.5.9 (-) - -", "www.example.org", "172.31.5.9"},
           // Anybody can send the beginning of the list.
           {"[x, 203.0.113.9 - -", "(empty)", "[x"},
           {"\\\"x, 203.0.113.9 - -", "(empty)", "\\\"x"},
           {"\"x\" y, 203.0.113.9 172.31.5.9 - -", "(empty)", "203.0.113.9"},
           {", x, 203.0.113.9 - -", "(empty)", "x"},
           {"x, - [::1]:5, 203.0.113.9 - -", "(empty)", "x"},
           {"y  - \\\"z, 203.0.113.9 - -", "(empty)", "y"},
           {"[2001:db8::9]:4711 - -", "(empty)", "2001:db8::9"},
       }) {
    std::string text = start + rest;
    EXPECT_THAT(Parse(text, {"virtual_host", "host", "status"}), ElementsAre(site, host, "200")) << start;
    EXPECT_THAT(Parse(text, {"date_time"}), ElementsAre("01/Mar/2024 04:05:06")) << start;
    EXPECT_FALSE(entry->IsRejectedByFormat());
  }
  const std::string error = "[Fri Mar 01 04:05:06 2024] [error] [client 192.0.2.1] ";
  // The second text contains a whole line of the format, but behind the head of an error message,
  // and the third has too few columns before its date. Neither may count as a request.
  for (const std::string& other : {error + "x", error + "no file /x, 9.9.9.9 - -" + rest, "[x" + rest,
                                   std::string("192.0.2.1 connected"), std::string()}) {
    entry->StartLine(other);
    EXPECT_TRUE(entry->IsRejectedByFormat()) << other;
  }
}

// Behind a proxy a further column names the visitor. In an intranet it may be the name by which people call the server.
TEST_F(LogEntryTest, AProxyIsNoVisitor) {
  SetUpCommonLogFormat();
  for (auto [client, columns, visitor] : std::initializer_list<std::array<const char*, 3>>{
           {"172.18.0.5", "\"203.0.113.7\"", "203.0.113.7"},
           {"172.18.0.5", "\"203.0.113.7, 10.0.0.6\"", "203.0.113.7"},
           {"::ffff:10.0.0.5", "0.005 \"-\" \"[x\\\", unknown, 2001:db8::7\"", "2001:db8::7"},
           {"127.0.0.1", "\"203.0.113.7:4711\"", "203.0.113.7"},
           {"fd00::5", "upstream=\"10.0.0.6:80\" for=\"203.0.113.7\"", "203.0.113.7"},
           {"172.18.0.5", "\"192.168.1.5\"", "172.18.0.5"},
           {"172.18.0.5", "\"::\"", "172.18.0.5"},
           {"172.18.0.5", "\"-\" \"198.51.100.1:443\" \"1.2.3\" \"", "172.18.0.5"},
           {"172.32.0.5", "\"203.0.113.7\"", "172.32.0.5"},
           // A content network stands in front of the site.
           {"172.70.34.5", "\"203.0.113.7\"", "203.0.113.7"},
           {"2606:4700:10::5", "\"2001:db8::7, 172.70.34.5\"", "2001:db8::7"},
           {"10.0.0.5", "\"172.70.34.5\" \"203.0.113.7\"", "203.0.113.7"},
           {"172.70.34.5", "\"-\"", "172.70.34.5"},
           {"172.72.0.5", "\"203.0.113.7\"", "172.72.0.5"},
           {"2a06:98c8::5", "\"203.0.113.7\"", "2a06:98c8::5"},
           {"198.51.100.5", "\"203.0.113.7\"", "198.51.100.5"},
       }) {
    // The agent contains an address too. It has a column of its own in the profile, so it must
    // neither be taken for the visitor nor be changed.
    const std::string text = std::string(client) +
                             " - - [01/Mar/2024:04:05:06 +0100] \"GET /a HTTP/1.1\" 200 17 \"-\" \"x 9.9.9.9\" " +
                             columns;
    EXPECT_THAT(Parse(text, {"host", "agent"}), ElementsAre(visitor, "x 9.9.9.9")) << columns;
  }
}

TEST_F(LogEntryTest, ReadsFieldsByRegularExpression) {
  // The fields have no index, so the groups fill them in the order of the profile, counted by
  // their opening parentheses: b gets the outer group x23 and c the inner one, 23. There is no
  // fourth group for d.
  SetUpProfile({{"log.format.parsing_regular_expression", "^([^ ]+) (x([0-9]+))?"},
                {"log.fields.a.type", "flat"},
                {"log.fields.b.type", "flat"},
                {"log.fields.c.type", "flat"},
                {"log.fields.d.type", "flat"}});
  EXPECT_THAT(Parse("one x23", {"a", "b", "c", "d"}), ElementsAre("one", "x23", "23", "(empty)"));
  EXPECT_THAT(Parse("one ", {"a", "b", "c", "d"}), ElementsAre("one", "(empty)", "(empty)", "(empty)"));
  EXPECT_FALSE(entry->IsRejectedByFormat());
  // The blank behind the first group is required, so this line does not match and is rejected,
  // while "one " above only lacks the optional part.
  EXPECT_THAT(Parse("one", {"a"}), ElementsAre("(empty)"));
  EXPECT_TRUE(entry->IsRejectedByFormat());
}

TEST_F(LogEntryTest, KeepsWhatTheLineDeliversInPlaceOfDerivedFields) {
  // The country would otherwise be derived from the client. Here the line brings its own, once as
  // column 2 and once as the second group, and that value wins. The domain description is not in
  // the line and is still derived.
  for (auto [format, line] : std::initializer_list<std::pair<const char*, const char*>>{
           {"", "10.0.0.1 Chile x"}, {"^([^ ]+) ([^ ]+)", "10.0.0.1 Chile x"}}) {
    SetUpProfile({{"log.format.parsing_regular_expression", format},
                  {"log.fields.client.type", "host"},
                  {"log.fields.client.index", "1"},
                  {"log.fields.country.index", *format ? "0" : "2"}});
    EXPECT_THAT(Parse(line, {"country", "domain_description"}), ElementsAre("Chile", "(ip_address)")) << format;
  }
}

TEST_F(LogEntryTest, TakesAnyBytesAsData) {
  SetUpColumns(3);
  std::string giant(1 << 20, 'x');
  // The length is given because a plain literal would end at the zero byte. What looks like a
  // script expression or a field name must come out as it went in, without being evaluated.
  std::string line = std::string("a\0b", 3) + " {=exec('x')=}\xff$c1 " + giant;
  EXPECT_THAT(Parse(line, {"c1", "c2", "c3"}), ElementsAre(std::string("a\0b", 3), "{=exec('x')=}\xff$c1", giant));
}

TEST_F(LogEntryTest, DerivesFields) {
  SetUpCommonLogFormat();
  // The x behind the page stands in for the protocol, so that the page ends where the test wants
  // it to.
  auto derive = [this](std::string_view page, std::string_view date, std::initializer_list<std::string_view> fields) {
    std::string line = "h - - [" + std::string(date) + ":09:05:06 +0100] \"GET " + std::string(page) + " x\" 200 17";
    return Parse(line, fields);
  };
  // The type is what follows the last dot of the file name, in capitals. What comes after a ? does
  // not count, so /img/logo.Png?x=1.y gives PNG, and neither do the dots of a host name. An ending
  // of digits only, as in /file.123, is no type.
  for (auto [page, type] : std::initializer_list<std::pair<const char*, const char*>>{
           {"/index.html", "HTML"},
           {"/a/b.tar.gz", "GZ"},
           {"/img/logo.Png?x=1.y", "PNG"},
           {"/docs/", "(empty)"},
           {"/file.1234567", "(empty)"},
           {"/file.123", "(empty)"},
           {"/file.", "(empty)"},
           {"http://example.com", "(empty)"},
           {"http://example.com/a.js", "JS"},
           {"/log_analysis_screen_info.gif?width=1", "GIF"},
       }) {
    EXPECT_THAT(derive(page, "01/Mar/2024", {"file_type"}), ElementsAre(type)) << page;
  }
  std::initializer_list<std::string_view> calendar = {"hour_of_day", "day_of_week", "day_of_year", "week_of_year"};
  // Days of the week count from Sunday as 1, so this Monday is 2. Days of the year count from 0,
  // which makes the last day of the leap year 2024 number 365.
  EXPECT_THAT(derive("/", "01/Jan/2024", calendar), ElementsAre("9", "2", "0", "0"));
  EXPECT_THAT(derive("/", "31/Dec/2024", calendar), ElementsAre("9", "3", "365", "52"));
}

TEST_F(LogEntryTest, DerivesScreenFieldsFromTheirRequest) {
  SetUpCommonLogFormat();
  auto screen = [this](std::string_view page) {
    std::string line = "h - - [01/Mar/2024:09:05:06 +0100] \"GET " + std::string(page) + " x\" 200 17";
    return Parse(line, {"screen_dimensions", "screen_depth"});
  };
  // Any other page leaves the screen unknown, shown by a dash in each place.
  EXPECT_THAT(screen("/"), ElementsAre("(-) x (-)", "(-)"));
  EXPECT_THAT(screen("/log_analysis_screen_info.gif?width=1280&height=1024&depth=99"),
              ElementsAre("1280 x 1024", "99"));
  // The parameters must come in the order width, height, depth. Otherwise the request gives no
  // values at all.
  EXPECT_THAT(screen("/log_analysis_screen_info.gif?height=1024&width=1280&depth=24"), ElementsAre("(-) x (-)", "(-)"));
  // The path of the screen request counts only at the start of the page. Inside a query it is
  // ordinary text, and the page is kept whole.
  EXPECT_THAT(Parse("h - - [01/Mar/2024:09:05:06 +0000] \"GET /a?/log_analysis_screen_info.gif?x x\" 200 17", {"page"}),
              ElementsAre("/a?/log_analysis_screen_info.gif?x"))
      << "a page that somebody wants to hide";
}

TEST_F(LogEntryTest, SettingAFieldRenewsWhatIsDerivedFromIt) {
  SetUpCommonLogFormat();
  // Asking for the derived fields here makes sure that they have been worked out once, so the
  // checks below show that old results are replaced.
  Parse("h - - [01/Mar/2024:09:05:06 +0100] \"GET /a.gif x\" 200 17", {"file_type", "hour_of_day", "date_time"});
  entry->SetField(FindLogField(ctx, "page"), "/b.html");
  EXPECT_EQ(Value("file_type"), "HTML");
  entry->SetField(FindLogField(ctx, "date_time"), "02/Mar/2024 23:00:00");
  EXPECT_EQ(Value("hour_of_day"), "23");
  // The seconds are counted as if the time were UTC; 82800 of them are the 23 hours of that day.
  EXPECT_EQ(entry->GetDateTimeSeconds(), 1709420400);

  // The field is created after the entry was made and the line was started. The entry must cope
  // with the new number and show it as empty until it is set.
  int added = GetLogFieldNum(entry->GetProfile(), "added");
  EXPECT_EQ(Value("added"), "(empty)");
  entry->SetField(added, "x");
  EXPECT_EQ(Value("added"), "x");
}

TEST_F(LogEntryTest, FindsTheDateWhereverTheLogHasIt) {
  SetUpProfile({{"log.fields.date.index", "1"},
                {"log.fields.time.index", "2"},
                {"log.format.date_format", "yyyy-mm-dd"},
                {"log.format.time_format", "hh:mm:ss"}});
  EXPECT_THAT(Parse("2024-03-01 04:05:06", {"date_time", "hour_of_day"}), ElementsAre("01/Mar/2024 04:05:06", "4"));
  // There is no month 13. The value then says so itself, and the entry reports it as well.
  EXPECT_THAT(Parse("2024-13-01 04:05:06", {"date_time"}), ElementsAre("{corrupt}"));
  EXPECT_TRUE(entry->IsDateTimeCorrupt());

  entries->SetGlobalDate("2024-02-28");
  // The empty quotes keep the time in the second column. The date set for the whole log takes the
  // place of the missing one.
  EXPECT_THAT(Parse("\"\" 04:05:06", {"date_time"}), ElementsAre("28/Feb/2024 04:05:06"));
  Set("log.processing.date_offset", "-5");
  // The offset is in hours: five hours before 03:00 is 22:00 on the day before, here in the year
  // before.
  EXPECT_THAT(Parse("2024-01-01 03:00:00", {"date_time"}), ElementsAre("31/Dec/2023 22:00:00"));

  // No date format is set from here on, so the text has to tell by itself. A time inside the date
  // column is used, and without one the day starts at 00:00:00.
  SetUpProfile({{"log.fields.date.index", "1"}, {"log.format.field_separator", ","}});
  EXPECT_THAT(Parse("2024-03-01,x", {"date_time"}), ElementsAre("01/Mar/2024 00:00:00")) << "a log without times";
  EXPECT_THAT(Parse("2024-03-01 04:05:06,x", {"date_time"}), ElementsAre("01/Mar/2024 04:05:06"));
  EXPECT_THAT(Parse("12/31/23,x", {"date_time"}), ElementsAre("31/Dec/2023 00:00:00"));
  SetUpProfile({{"log.fields.date_time.type", "date_time"},
                {"log.fields.date_time.index", "1"},
                {"log.format.field_separator", "|"}});
  for (const char* date : {"12/31/23", "31-Dec-23", "Dec 31, 2023", "31.12.2023"})
    EXPECT_THAT(Parse(date, {"date_time"}), ElementsAre("31/Dec/2023 00:00:00")) << date;
  EXPECT_THAT(Parse("12/31/23 1:02 PM", {"date_time"}), ElementsAre("31/Dec/2023 13:02:00"));
  SetUpProfile({{"log.fields.time.index", "1"}});
  // The profile set up just now came with new entries, which know nothing of the date set above.
  entries->SetGlobalDate("2024-02-28");
  EXPECT_THAT(Parse("04:05:06", {"date_time"}), ElementsAre("28/Feb/2024 04:05:06")) << "a log without dates";
}

TEST_F(LogEntryTest, CompletesHierarchicalValues) {
  SetUpCommonLogFormat();
  auto complete = [this](std::string_view host, std::string_view page) {
    entry->StartLine(line = std::string(host) + " - - [x] \"GET " + std::string(page) + " x\"");
    // The host is asked for before the defaults are applied and the page only afterwards; both
    // have to be completed.
    Value("host");
    entry->ApplyDefaultValues();
    return Value("host") + " " + Value("page");
  };
  // A host is read from right to left, so its empty top part, the dot at the end, is just dropped,
  // whereas .example lacks its lowest part and gets the default in front. A page that ends with a
  // divider gets it at the end.
  EXPECT_EQ(complete("a.example.", "/docs/"), "a.example /docs/{default}");
  EXPECT_EQ(complete(".example", "/docs/a.html"), "{default}.example /docs/a.html");
  // The fields are numbered in the order of database.fields in the profile, page before host.
  EXPECT_EQ(entry->DescribeDatabaseFields(), "field0=/docs/a.html field1={default}.example ");
}

TEST_F(LogEntryTest, KeepsItsTextsWhenTheLineGoes) {
  SetUpColumns(2);
  std::string buffer = "first second";
  // Only the first column has been asked for when the buffer changes. The second one must still be
  // found, so the entry has to keep the whole line and not just the values worked out so far.
  Parse(buffer, {"c1"});
  entry->OwnTexts();
  // The length stays the same, so the bytes are overwritten in place, and a view still pointing
  // into the buffer would show question marks.
  buffer.assign(buffer.size(), '?');
  EXPECT_EQ(Value("c1"), "first");
  EXPECT_EQ(Value("c2"), "second");
}

TEST_F(LogEntryTest, ACopyHasNothingOfEarlierLines) {
  SetUpColumns(2);
  entry->StartLine("");
  entry->SetField(0, std::string(64 << 20, 'x'));  // the system gets back so much memory at once
  entry->StartLine("a b");
  LogEntry* copy = entries->GetFreeLogEntry();
  // A reference left over from the long text would now point to memory that is gone, so copying it
  // would crash instead of passing unnoticed.
  copy->CopyFrom(*entry);
  EXPECT_EQ(copy->GetFieldValue(0), "a");
}

TEST_F(LogEntryTest, CollectsEntriesByKey) {
  SetUpCommonLogFormat();
  int page = FindLogField(ctx, "page");
  int dateTime = FindLogField(ctx, "date_time");
  entries->SetCollectedEntryField("ABC", page, "/a.gif");
  // The key differs only in case and means the same entry. The date is given as the log writes it
  // and is read by the format of the profile.
  entries->SetCollectedEntryField("abc", dateTime, "01/Mar/2024:04:05:06 +0100");
  entries->SetCollectedEntryField("other", page, "/b");
  // Old and new key are equal apart from case; the entry must survive being moved onto itself.
  entries->RekeyCollectedEntry("ABC", "abc");
  // An entry with the key other exists already. The one that is moved there prevails: its page
  // /a.gif gives the type GIF below, not the /b set before.
  entries->RekeyCollectedEntry("abc", "Other");
  EXPECT_EQ(entries->LookUpCollectedEntry("abc", false), nullptr);

  // With true the entry is also taken out of the collection: it can still be read here, but the
  // last lookup finds nothing under its key.
  LogEntry* collected = entries->LookUpCollectedEntry("other", true);
  ASSERT_NE(collected, nullptr);
  EXPECT_EQ(collected->GetFieldValue(FindLogField(ctx, "file_type")), "GIF");
  EXPECT_EQ(collected->GetFieldValue(dateTime), "01/Mar/2024 04:05:06");
  EXPECT_EQ(collected->GetFieldValue(FindLogField(ctx, "status")), "(empty)");
  EXPECT_EQ(entries->LookUpCollectedEntry("other", false), nullptr);
}
