/*
 * Times SQL queries over a generated table of five million rows. Scan stops after the join and the
 * row filter and counts the matches, Query executes the whole statement, and ReadQuery only
 * parses. The first two share one database that GetDatabase builds on first use, so the queries
 * must leave its tables unchanged.
 */
#include <benchmark/benchmark.h>

#include "engine/sql/ksql_query.h"
#include "engine/sql/ksql_tables.h"
#include "engine/sql/row_filter.h"
#include "engine/tables/join_table.h"
#include "table_context.h"

namespace {

constexpr rownum_t numRows = 5'000'000;

// A main table like that of a web site, and one with every tenth page.
struct Database : TableContext {
  Database() {
    auto hits = NewTable("main_table", {{"loadorder", "int64"},
                                        {"page", "int"},
                                        {"server", "int8"},
                                        {"bytes", "int64"},
                                        {"time_taken", "float"},
                                        {"agent", "int"},
                                        {"visitor", "int"},
                                        {"hour", "int"}});
    // The cells follow from the row number and not from chance, so a query finds the same number
    // of matches in every run.
    for (rownum_t row = 0; row < numRows; row++) {
      hits->SetIntCell(row, 0, row + 1);
      // Multiplying by 7919 scatters the pages: rows 0, 1 and 2 have pages 0, 7919 and 15838.
      hits->SetIntCell(row, 1, row * 7919 % 100'003);
      hits->SetIntCell(row, 2, row % 5);
      hits->SetIntCell(row, 3, row * 31 % 50'000);
      hits->SetFloatCell(row, 4, row % 1000 / 100.0);
      // Twenty neighbouring rows share a visitor, as the requests of one visit would: rows 0 to 19
      // have visitor 0, rows 20 to 39 have 7919.
      hits->SetIntCell(row, 6, row / 20 * 7919 % 300'000);
      // The hour changes after 1000 rows and comes round again after 24,000.
      hits->SetIntCell(row, 7, row / 1000 % 24);
    }
    hits->Close();
    auto pages = NewTable("pages", {{"itemnum", "int"}});
    for (int row = 0; row < 10'000; row++) pages->SetIntCell(row, 0, row * 10);
    pages->Close();
  }
};

Database& GetDatabase() {
  static Database database;
  return database;
}

void Scan(benchmark::State& run, const char* from) {
  KSQLQuery query(std::string("select page from ") + from);
  rownum_t matches = 0;
  for (auto _ : run) {
    auto table = GetJoinedTable(*GetDatabase().files, query);
    RowFilter filter(query.whereCondition, *table);
    // Starting from zero in each pass makes the counter show the matches of one pass, whatever the
    // number of iterations.
    matches = 0;
    // NextRows hands out the matching rows in batches, and an empty batch ends the scan. The loop
    // holds a pointer because a reference could not be moved on to the next batch.
    for (auto* rows = &filter.NextRows(); !rows->empty(); rows = &filter.NextRows()) matches += rows->size();
  }
  // The rate counts the rows of the main table, not the matches, so filters that let through
  // different shares can be compared.
  run.SetItemsProcessed(run.iterations() * numRows);
  run.counters["matches"] = static_cast<double>(matches);
}

// "page = 1 or page = 2 ...", as people write it who have a list of pages.
void ScanForList(benchmark::State& run, const char* begin, const char* separator, const char* end) {
  std::string from = std::string("main_table where ") + begin + "page = 0";
  // Together with page 0 this makes 100 comparisons, up to page 99000. For none_of_100 they stand
  // inside "not (...)", so a matching row has failed all of them.
  for (int page = 1; page < 100; page++) from += separator + std::to_string(page * 1000);
  Scan(run, (from + end).c_str());
}
BENCHMARK_CAPTURE(ScanForList, one_of_100, "", " or page = ", "")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ScanForList, none_of_100, "not (", " or page = ", ")")->Unit(benchmark::kMillisecond);

#define SCAN(name, from) BENCHMARK_CAPTURE(Scan, name, from)->Unit(benchmark::kMillisecond)
// As 31 and 50,000 share no factor, bytes takes each value below 50,000 equally often. The values
// 25,001 to 49,999 pass, which makes 2,499,900 matches.
SCAN(one_part, "main_table where bytes > 25000");
SCAN(two_parts, "main_table where bytes > 25000 and page != 1");
SCAN(two_parts_or, "main_table where bytes > 25000 or server = 3");
SCAN(float_and_not, "main_table where time_taken > 2.5 and not (server = 1)");
SCAN(left_join,
     "main_table x left join pages p on x.page = p.itemnum where not (p.itemnum is null) and x.bytes > 1000");
SCAN(inner_join, "main_table x inner join pages p on x.page = p.itemnum where x.bytes > 1000");
// Loadorder is unique, so each row finds exactly one partner, which is itself.
SCAN(join_of_all_rows, "main_table x left join main_table s on s.loadorder = x.loadorder where s.bytes > 25000");

void Query(benchmark::State& run, const char* text) {
  for (auto _ : run) KSQLQuery(text).Execute(*GetDatabase().files);
  run.SetItemsProcessed(run.iterations() * numRows);
}

#define QUERY(name, text) BENCHMARK_CAPTURE(Query, name, text)->Unit(benchmark::kMillisecond)
QUERY(count, "select count(*) from main_table");
QUERY(count_some, "select count(*) from main_table where bytes > 25000 and page != 1");
QUERY(count_column, "select count(bytes) from main_table");
// Loadorder is the row number plus one, so this range picks 100,000 adjacent rows out of the five
// million.
QUERY(rows_for_a_merged_profile, "select * from main_table where loadorder > 2000000 and loadorder <= 2100000");
QUERY(groups_of_a_join,
      "select p.itemnum as page, sum(x.bytes) as bytes, count(x.page) as hits from main_table x left join pages p on "
      "x.page = p.itemnum where not (p.itemnum is null) group by p.itemnum");
QUERY(all_pages, "select page, sum(bytes) as bytes, max(time_taken) from main_table group by page");
QUERY(two_keys, "select page, hour, sum(bytes) as bytes from main_table group by page, hour");
QUERY(visitors, "select hour, count(distinct visitor) as visitors from main_table group by hour");
// The condition holds for all rows, since loadorder starts at 1, so the whole table is copied.
QUERY(copy, "select loadorder, page, visitor from main_table where loadorder >= 1");
QUERY(sorted_page, "select page, bytes from main_table where server = 3 order by bytes desc limit 50");

void ReadQuery(benchmark::State& run) {
  ProcessState state;
  RunContext ctx(state);
  for (auto _ : run)
    KSQLQuery(
        "select p.superitem as folder, sum(x.hits) as hits from main_table x left join pagesubitem p on p.subitem = "
        "x.page where p.subitem is not null and (x.server = 1 or x.bytes > 1000) group by p.superitem order by hits");
}
BENCHMARK(ReadQuery);

}  // namespace
