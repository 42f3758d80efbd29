/*
 * Runs filter texts over the fixture's ten entries in memory, without a database. Filter takes a
 * text the whole way: it is parsed, resolved to item numbers, compiled for the columns of the rows
 * and then applied to them. The tests cover which entries pass, how the time zone shifts what
 * counts as now and today, and which texts have to end in an error. All of them go through Filter,
 * so an error may come from any of its steps.
 */
#include "reports/log_entries_fixture.h"
#include "reports/resolved_filter.h"

struct ReportFilterTest : LogEntriesFixture {
  // The numbers of the entries that a filter lets through.
  std::string Filter(const std::string& text) {
    // Noon on the day of entries 8 and 9. Today is therefore 89, and yesterday is entry 7 of 31
    // March.
    const int64_t now = ParseDateTimeToEpoch("01/Apr/2024 12:00:00");
    FilterCondition condition = ParseStatisticsFilter(GetCurrentProfile(ctx), text, now);
    // The columns stand in the order of the database fields. A date has two: its day as an item
    // and the exact second in time.
    FilteredColumns columns{.ofField = {&day, &page, &host, &hits, &size}, .time = &time};
    // No way to look up sessions is given, so the cases in this file name sessions only in texts
    // that are to be refused.
    RowConditionPtr filter = CompileFilter(ResolveFilter(condition, *fields, nullptr), columns);
    ChosenRows chosen;
    // A filter only takes rows away, so it has to start with all of them chosen.
    chosen.ChooseAll(std::size(entries));
    // There may be nothing to apply, and then all entries stay.
    if (filter) filter->Filter(GetBlock(), chosen);
    std::string numbers;
    // Positions are joined without a separator, which is unambiguous while there are at most ten
    // entries.
    for (size_t i = 0; i < chosen.count; i++) numbers += std::to_string(chosen.places[i]);
    return numbers;
  }
};

TEST_F(ReportFilterTest, LetsThroughWhatItsTextSays) {
  // A date stands for its whole period: > '05/Mar/2024' begins on 6 March and <= includes all of 5
  // March. Ranges given backwards are turned round, so 12:00 to 00:00:00 on 5 March covers
  // midnight to 12:00:59 and finds 345. The spans last7 and last30 end with yesterday, whereas
  // recentdays includes today.
  const struct {
    // In short forms a comma joins conditions and a semicolon joins items, so those within an item
    // are written as _-COMMA-_ and _-SEMI-_. A "not" reaches only to the next "and": not 2024-04
    // and page within '/docs/' gives 12347, while the opposite of both together would let all ten
    // through.
    const char* text;
    // For the sums: 26 hours before noon on 1 April is 10:00 on 31 March, the very time of entry
    // 7, which < leaves out. In the last case -1 + 4 / 2 is 1, so hits leave 4 and 7, and of these
    // only 7 has a size of 10 or more. The dates around 1970 and 2038 lie where negative seconds
    // begin and where 32 bits end.
    const char* entries;
  } cases[] = {
      {"", "0123456789"},
      {"true", "0123456789"},
      {"not true", ""},
      // Items and levels
      {"page within '/docs/'", "12347"},
      {"page within '/docs'", "5"},
      {"page within '/'", "0123456789"},
      {"page within '/nowhere/'", ""},
      {"not (page within '/nowhere/')", "0123456789"},
      {"page within '/docs/old/' or '/logo.gif'", "467"},
      // What the page shows
      {"page matches '/'", "0"},
      {"page matches '/docs/'", "1"},
      {"page matches '/docs/ (default page)'", "1"},
      {"page matches_regexp '^/ \\(default'", "0"},
      {"page matches '*page*'", ""},
      {"page matches '*.html'", "23478"},
      {"page matches '*.HTML'", ""},
      {"page matches '/docs/?.html'", "23"},
      {"hostname matches 'WWW.*'", "36"},
      {"hostname matches '(empty)'", "8"},
      {"page matches_regexp '(gif|b.html)$'", "46"},
      {"date_time matches '*Apr/2024'", "89"},
      // Times
      {"date_time within '__/Mar/2024 __:__:__'", "01234567"},
      {"date_time >= '05/Mar/2024' and date_time <= '05/Mar/2024'", "345"},
      {"date_time > '05/Mar/2024'", "6789"},
      {"date_time < '05/Mar/2024'", "012"},
      {"date_time > '04/Mar/2024 08:00:00' and date_time < '05/Mar/2024 12:00:00'", "123"},
      {"date_time >= '01/Jan/2030'", ""},
      {"date_time within '05/Mar/2024 12:00:00'", "45"},
      {"date_time within '05/Mar/2024 12:01'", ""},
      {"not (date_time within '05/Mar/2024 12:00')", "01236789"},
      {"date_time within '05/Mar/2024 12:00 - 05/Mar/2024 00:00:00'", "345"},
      {"date_time within '04/Mar/2024 \u2013 05/Mar/2024'", "012345"},
      {"date_time within '31/Mar/2024 - 2024'", "789"},
      {"date_time within 'yesterday' or '2024-03-05'", "3457"},
      {"date_time >= '2024-03-05' and date_time < 'yesterday'", "3456"},
      // Numbers
      {"hits > 1", "47"},
      {"hits >= 1 and not (hits >= 2)", "01235689"},
      {"size <= 10", "47"},
      {"size < 10", "4"},
      // Several fields
      {"page within '/docs/' and hostname within '10.0.0.9'", "14"},
      {"not (page within '/docs/' and hostname within '10.0.0.9')", "02356789"},
      {"page within '/logo.gif' or hits > 1 or date_time within '01/Apr/2024 __:__:__'", "46789"},
      {"not (page within '/docs/' or not (hostname within '10.0.0.9' or hits > 1))", "059"},
      // Short forms
      {"nofilters", "0123456789"},
      {"singlefilter:page:/docs/", "12347"},
      {"(singlefilter:page:/docs/,singlefilter:hostname:10.0.0.9)", "14"},
      {"multifilter:page:/docs/old/;/logo.gif", "467"},
      {"singlefilter:page:/a \"b\"_-COMMA-_c_-SEMI-_d.html", "8"},
      {"daterange:05/Mar/2024-06/Mar/2024", "3456"},
      {"daterange:06/Mar/2024-05/Mar/2024", "3456"},
      {"incremental,matches:page:*.gif", "6"},
      {"regexp:page:^/docs/[ab]", "23"},
      {"recentdays:2", "789"},
      {"recentdays:1", "89"},
      {"recentdays:2000000000", "0123456789"},
      {"yesterday", "7"},
      {"lastmonth", "01234567"},
      {"page within '/yesterday,lastmonth'", ""},
      // Days
      {"today", "89"},
      {"month", "89"},
      {"last7", "7"},
      {"last30 and date_time <= '05/Mar/2024'", "012345"},
      {"2024", "0123456789"},
      {"2024-04", "89"},
      {"2024-03-05", "345"},
      {"2024-03-05~2024-03-31", "34567"},
      {"2024-03-31~2024-03-05", "34567"},
      {"2024-02~2024-02-31", ""},
      {"1950~2024-03-04", "012"},
      {"not 2024-04 and page within '/docs/'", "12347"},
      {"page within '/shop/' or (2024-03-05)", "3459"},
      {" () ", "0123456789"},
      // Short forms are conditions like others
      {"recentdays:2 and page within '/shop/'", "9"},
      {"page within '/shop/', recentdays:2", "9"},
      {"not recentdays:2", "0123456"},
      {"lastmonth and page within '/docs/'", "12347"},
      {"page within '/docs/' and (yesterday or hits > 1)", "47"},
      {"daterange:05/Mar/2024-06/Mar/2024 and (singlefilter:page:/docs/) and hits > 1", "4"},
      {"(singlefilter:hostname:(empty))", "8"},
      // Sums
      {"date_time < now() - 86400", "01234567"},
      {"date_time > '19/Jan/2038 03:14:07'", ""},
      {"date_time >= '31/Dec/1969 14:30'", "0123456789"},
      {"date_time < '31/Dec/1969' or date_time within '1960'", ""},
      {"date_time < now() - (26 * (3600 + 1 - 1))", "0123456"},
      {"hits > -1 + 4 / 2 and size >= '10'", "7"},
  };
  for (auto& c : cases) EXPECT_EQ(Filter(c.text), c.entries) << c.text;
}

// As the log has it.
TEST_F(ReportFilterTest, KnowsTheTimeByTheClockHere) {
  // The current time is a fixed instant, 12:00 in UTC, and the entries have the local time of the
  // log. In Berlin it is 14:00, so the last hour and a half begins at 12:30 and holds no entry. In
  // Los Angeles it is 05:00, so both entries of the day come after 03:30. On Kiritimati it is
  // already 02:00 on 2 April, and today has no entries.
  const struct {
    const char* zone;
    const char* lastHours;
    const char* today;
  } cases[] = {{"UTC", "9", "89"},
               {"Europe/Berlin", "", "89"},
               {"America/Los_Angeles", "89", "89"},
               {"Pacific/Kiritimati", "", ""}};
  for (auto& c : cases) {
    setenv("TZ", c.zone, 1);
    // Makes the C library take over the changed TZ, which some of its functions do not look at
    // again by themselves.
    tzset();
    EXPECT_EQ(Filter("date_time > now() - 1.5 * 3600"), c.lastHours) << c.zone;
    EXPECT_EQ(Filter("recentdays:1"), c.today) << c.zone;
  }
  // The variable belongs to the whole process and would otherwise reach the tests that run later.
  unsetenv("TZ");
  tzset();
}

TEST_F(ReportFilterTest, RefusesWhatMakesNoSense) {
  // Numbers may be sums, so 31/12/2026 without quotes could be read as two divisions; dates have
  // to be quoted for that reason. Function calls, variables and assignments are refused as well:
  // reading a filter must not run anything.
  const struct {
    const char* text;
    // Only the beginning of the message, so that a case can leave out what follows.
    const char* error;
  } cases[] = {
      {"page", "$lang_messages.ERROR_WRONG_FILTER"},
      {"'x' within 'y'", "In a filter the name of a database field stands to the left"},
      {"hits within '1'", "The field hits holds numbers"},
      {"ssession_duration > 600", "ssession_duration is counted by reports: log entries do not have it"},
      {"ssession_page within '/'", "ssession_page is counted by reports"},
      {"visitors within '10.0.0.9'", "visitors is counted by reports"},
      {"singlefilter:visitors:10.0.0.9", "visitors is counted by reports"},
      {"page > 5", "Error in statistics filter: numerical comparisons are supported only"},
      {"date_time > 'Tuesday'", "'Tuesday' is no date"},
      {"page matches_regexp '('", "$lang_messages.ERROR_COMPILING_REGEXP"},
      {"singlefilter:page", "Incorrect formatting in page descriptor: singlefilter:page"},
      {"singlefilter:page within \"\" or page:/a/", "Incorrect formatting in page descriptor"},
      {"daterange:05/Mar/2024", "Incorrect formatting in page descriptor: daterange:05/Mar/2024"},
      {"recentdays:0", "$lang_messages.ERROR_RECENTDAYS_INVALID"},
      // What is not understood lets nothing through
      {"page within '/a' and", "$lang_messages.ERROR_WRONG_FILTER"},
      {"page within '/a", "$lang_messages.ERROR_WRONG_FILTER"},
      {"page within '/a' size > 1", "$lang_messages.ERROR_WRONG_FILTER"},
      {"page within '/a' # more", "$lang_messages.ERROR_WRONG_FILTER"},
      {"page within '/a')", "$lang_messages.ERROR_WRONG_FILTER"},
      {"recentdays:30days", "$lang_messages.ERROR_WRONG_FILTER"},
      {"incremental,lastmonthly", "$lang_messages.ERROR_WRONG_FILTER"},
      {"last14", "$lang_messages.ERROR_WRONG_FILTER"},
      {"2024-13", "$lang_messages.ERROR_UNKNOWN_PERIOD"},
      {"2024-02-30", "$lang_messages.ERROR_UNKNOWN_PERIOD"},
      {"2024-03-01~", "$lang_messages.ERROR_UNKNOWN_PERIOD"},
      {"page within '/a' or 2024-04", "$lang_messages.ERROR_WRONG_FILTER"},
      {"date_time >= 2026", "Dates stand in quotes: '2026' or '05/Mar/2026', not 2026"},
      {"not (date_time < 31/12/2026)", "Dates stand in quotes"},
      {"session start 2026-03-05", "Dates stand in quotes"},
      {"date_time >= '01/Dez/2026'", "'01/Dez/2026' is no date"},
      {"date_time within '99/Dec/2026'", "'99/Dec/2026' is no date"},
      {"daterange:31/Feb/2026-01/Mar/2026", "'31/Feb/2026' is no date"},
      {"session start '05/___/2026'", "'05/___/2026' is no date"},
      {"size > '5MB'", "'5MB' is no number"},
      {"size > '1,000'", "'1,000' is no number"},
      {"size > ''", "'' is no number"},
      {"size > 1 / 0", "$lang_messages.ERROR_WRONG_FILTER"},
      // A filter is no script
      {"page within lowercase('/A')", "$lang_messages.ERROR_WRONG_FILTER"},
      {"page within users.admin.password_hash", "$lang_messages.ERROR_WRONG_FILTER"},
      {"page within expand(\"{= write_file('x', 'y') =}\")", "$lang_messages.ERROR_WRONG_FILTER"},
      {"size > (volatile.y = 1)", "$lang_messages.ERROR_WRONG_FILTER"},
  };
  for (auto& c : cases) {
    std::string error = ErrorOf([&] { Filter(c.text); });
    // Cut to the length of the expected beginning. A filter that is accepted gives no message and
    // fails here too.
    EXPECT_EQ(error.substr(0, std::string_view(c.error).size()), c.error) << c.text;
  }
  // Very deep nesting has to end in an error as well, and not in a stack that runs out.
  for (const char* opening : {"(", "!", "not ", "size > -", "size > ("}) {
    std::string text;
    // Writes the opening once and then its last character 299,999 times, so "size > (" becomes a
    // comparison with 300,000 open parentheses.
    for (int i = 0; i < 300'000; i++) text += i == 0 ? opening : std::string(1, std::string_view(opening).back());
    EXPECT_NE(ErrorOf([&] { Filter(text); }), "") << opening;
  }
}
