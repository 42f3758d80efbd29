/*
 * Checks the SQL that report filters and queries turn into by comparing it as text, so no server
 * is needed. Filters are parsed and resolved against the items of the fixture's ten entries; the
 * numbers in the expected SQL are therefore item numbers, which follow from the order in which
 * those entries are added. The first test looks at the condition made from a filter and whether it
 * is exact, the second at the whole statement for a query on several server types.
 */
#include "reports/entries_select.h"

#include "reports/entry_sieve.h"
#include "reports/log_entries_fixture.h"
#include "support/shipped_data.h"

struct EntriesSelectTest : LogEntriesFixture {
  EntriesSelectTest() { AddShippedData(ctx, "sql_keywords"); }

  // The first and the third entry are in the sessions that a filter asks for.
  FilterCondition Resolve(const std::string& text) {
    // The current time is given as 0, so the filters here name fixed dates and no days such as
    // yesterday.
    FilterCondition condition = ParseStatisticsFilter(GetCurrentProfile(ctx), text, 0);
    return ResolveFilter(condition, *fields, [](const FilterCondition&) {
      return std::make_shared<std::vector<bool>>(std::vector<bool>{true, false, true});
    });
  }
  int Field(const char* name) const { return fields->fields.FindField(name); }
};

// Pages: 2 /{default}, 4 /docs/, 5 /docs/{default}, 6 /docs/a.html, 7 /docs/old/, 8 and 11 in it, 9 /docs, 10 /logo.gif
TEST_F(EntriesSelectTest, LetsThroughNoLessThanTheFilter) {
  // What cannot be asked may be left out of an "and", because the rest still lets through enough,
  // but not out of an "or". Under "not" the rest would be too strict: an entry with size 0.5 and 2
  // hits passes not (size > 10 and hits > 1), yet not (hits > 1) would drop it.
  const struct {
    const char* filter;
    const char* condition;
    bool isExact = true;
  } cases[] = {
      {"", ""},
      {"page within '/nowhere/'", "1 = 0"},
      {"page within '/docs'", "page in (9)"},
      {"page within '/docs/'", "(page between 4 and 8 or page in (11))"},
      // A list of three numbers is too long here.
      {"page within '/docs' or page within '/logo.gif' or page matches '/docs/a.html'",
       "(page between 6 and 6 or page between 9 and 10)", false},
      {"hostname matches '10.*' and hits > 1.5", "(host in (2,3) and (hits > 1.5 and hits is not null))"},
      {"date_time > '04/Mar/2024 08:00:00'", "time >= {ts '2024-03-04 08:00:01'}"},
      {"session contains '/docs/*'", "n in (1,3)"},
      {"not (hits > 1 or hostname within '10.0.0.9')", "not (((hits > 1 and hits is not null) or host in (2)))"},
      // The server cannot be asked about sizes. What is not exact has no opposite.
      {"size > 10", "", false},
      {"size > 10 and hits > 1", "(hits > 1 and hits is not null)", false},
      {"size > 10 or hits > 1", "", false},
      {"not (size > 10 and hits > 1)", "", false},
  };
  // The names stand in the order of the fixture's database fields: date_time, page, hostname,
  // hits, size. Hosts 2 and 3 still fit into a list of two, while pages 6, 9 and 10 have to become
  // ranges.
  const ServerColumns columns{
      .ofField = {"day", "page", "host", "hits", ""}, .time = "time", .loadOrder = "n", .longestList = 2};
  for (auto& c : cases) {
    const EntrySieve sieve = MakeEntrySieve(Resolve(c.filter), columns);
    EXPECT_EQ(sieve.condition, c.condition) << c.filter;
    EXPECT_EQ(sieve.isExact, c.isExact) << c.filter;
  }
}

TEST_F(EntriesSelectTest, FetchesNoMoreThanAQueryNeeds) {
  // The queries hold pointers to these conditions, which therefore have to outlive the cases.
  const FilterCondition all, pages = Resolve("page within '/docs'"), sizes = Resolve("size > 10");
  const int page = Field("page"), host = Field("hostname"), hits = Field("hits"), time = Field("date_time");
  // With true at its end a query gets one row for each group, with sums and a count; without it,
  // single entries in load order. MSSQL needs the cast because its sum of int values is an int
  // again and could overflow.
  const struct {
    SQLServerType server;
    EntriesQuery query;
    const char* columns;
    const char* rest;
  } cases[] = {
      {SQLServerType::MySQL,
       {{&pages}, {host, hits}, true},
       "hostname, sum(hits), count(*)",
       " and page in (9) group by hostname"},
      {SQLServerType::MSSQL,
       {{&pages}, {host, hits}, true},
       "hostname, sum(cast(hits as decimal(19))), count(*)",
       " and page in (9) group by hostname"},
      {SQLServerType::Oracle,
       {{&sizes}, {Field("size")}},
       R"(loadorder, "size")",
       R"( and ("size" > 10 and "size" is not null) order by loadorder)"},
      {SQLServerType::MySQL, {{&all}, {}, true}, "count(*)", ""},
      {SQLServerType::MySQL,
       {{&all}, {time, page}},
       "loadorder, date_time, bottomleveldate, page",
       " order by loadorder"},
      {SQLServerType::MySQL,
       {{&all}, {time, page}, true},
       "bottomleveldate, page, count(*)",
       " group by bottomleveldate, page"},
      // Two filters have still to be told apart: by pages, which can be grouped, or by sizes of single entries.
      {SQLServerType::MySQL, {{&all, &pages}, {hits}, true}, "page, sum(hits), count(*)", " group by page"},
      {SQLServerType::MySQL,
       {{&pages, &sizes}, {hits}, true},
       "page, hits, `size`",
       " and (page in (9) or (`size` > 10 and `size` is not null)) order by loadorder"},
  };
  for (auto& c : cases) {
    // As a keyword, SIZE has to be quoted in the manner of the server: double quotes for Oracle,
    // backticks for MySQL.
    const EntriesSelect select(fields->fields, {.type = c.server, .keywords = {"SIZE"}}, c.query);
    // Rows count from 0 and the end is not included, while loadorder counts from 1: {0, 10}
    // becomes 1 to 10.
    EXPECT_EQ(select.GetStatement("main_table", {0, 10}),
              "select " + std::string(c.columns) + " from main_table where loadorder between 1 and 10" + c.rest);
  }
}
