// What reports ask of the rows of a log: a table like a main table, of 56 bytes a row.

#include <benchmark/benchmark.h>

#include <random>

#include "base/threads.h"
#include "engine/tables/table_cells.h"
#include "engine/tables/table_scan.h"
#include "table_context.h"

namespace {

// Ten million random rows, built once through GetLog and then only read. The member table is
// initialized before the constructor body runs, so the body can fill it at once. GetItemCount ties
// things together: it limits the values written to a column and sizes the maps that Key makes for
// it.
struct LogTable : TableContext {
  static constexpr rownum_t numRows = 10'000'000;

  LogTable() {
    EnableThreads();
    table->SetDropOnClose(true);
    // A fixed seed gives the same table in every run, so times stay comparable.
    std::mt19937 random(1);
    constexpr rownum_t rowsAtOnce = 1000;
    // Rows are added in blocks of 1000 and written in place. The number of rows must be a multiple
    // of the block size, or the last block would go beyond it.
    for (rownum_t row = 0; row < numRows; row += rowsAtOnce) {
      char* cells = table->AddRows(rowsAtOnce);
      for (rownum_t i = 0; i < rowsAtOnce; i++, cells += table->GetRowSize()) {
        for (const TableColumn& column : table->GetSchema()) {
          if (column.type == tct_float) {
            WriteCell<double>(cells, column, random() % 100'000);
          } else {
            // Items count from 1, so a column with 30 items holds 1 to 30 and not 0. The column
            // hits has one item and is therefore 1 in each row.
            WriteIntCell(cells, column, random() % GetItemCount(column) + 1);
          }
        }
      }
    }
    table->Save();
  }

  static uint32_t GetItemCount(const TableColumn& column) {
    if (column.name == "host") return 100'000;
    if (column.name == "page") return 5'000;
    if (column.name == "agent") return 200;
    return column.name == "hits" ? 1 : 30;
  }
  const TableColumn& Get(const char* name) { return table->GetColumn(table->GetColumnNumber(name)); }
  // Each item is a row of the report.
  TotalKey Key(const char* name, uint32_t itemCount = 0) {
    // Zero stands for "as many items as the column was filled with".
    if (itemCount == 0) itemCount = GetItemCount(Get(name));
    auto map = std::make_shared<RowMap>();
    // There is no item 0, but its place must be filled so that the vector can be indexed by item.
    // For three items, rowOfItem becomes 0, 1, 2, 3 and itemOfRow becomes 1, 2, 3: row numbers
    // start at 1, while item 1 lies at index 0 of itemOfRow.
    map->rowOfItem.push_back(0);
    for (uint32_t item = 1; item <= itemCount; item++) {
      map->itemOfRow.push_back(item);
      map->rowOfItem.push_back(item);
    }
    return {Get(name), map};
  }

  // The row size comes from 8 bytes for the time, ten integers of 4 bytes and 8 bytes for the
  // size, which is written as a double.
  std::unique_ptr<LocalFileTable> table = NewTable("log", {{"time", "int64"},
                                                           {"day", "int"},
                                                           {"page", "int"},
                                                           {"host", "int"},
                                                           {"agent", "int"},
                                                           {"status", "int"},
                                                           {"referrer", "int"},
                                                           {"hits", "int"},
                                                           {"views", "int"},
                                                           {"hour", "int"},
                                                           {"country", "int"},
                                                           {"size", "float"}});
};

LogTable& GetLog() {
  // The object is not deleted on purpose of its lifetime: a static LogTable would be destroyed
  // after main returns, when the scratch installation is already gone.
  static auto* log = new LogTable;
  return *log;
}

// 900, 150,000 and 3 million combinations, of which 1 million, 9.6 million ... occur
void GroupByTwoColumns(benchmark::State& run) {
  LogTable& log = GetLog();
  const char* columns[][2] = {{"day", "status"}, {"page", "day"}, {"host", "day"}};
  auto& [a, b] = columns[run.range(0)];
  size_t groups = 0;
  for (auto _ : run) {
    // Totals add up what they are given, so each pass needs new ones. The null filter below lets
    // all rows through.
    Totals totals({log.Key(a), log.Key(b)}, {{log.Get("hits")}, {log.Get("size")}});
    AddUpRows(*log.table, allRows, {{nullptr, {&totals}}});
    groups = totals.GetNumGroups();
  }
  run.SetLabel(std::to_string(groups) + " groups");
}
// The work may be spread over threads, so the CPU time is taken from the whole process and the
// real time decides about the number of iterations.
BENCHMARK(GroupByTwoColumns)->DenseRange(0, 2)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

// Totals, days, hours and five lists of what two filters let through, of 1 and 10 million rows.
void Overview(benchmark::State& run) {
  LogTable& log = GetLog();
  ItemSet pages(5'000), countries(30);
  // Half of the pages and two thirds of the countries pass. The columns are independent, so about
  // a third of the rows meet both conditions, some 333,000 of the first million.
  for (uint32_t page = 1; page <= 2'500; page++) pages.Add(page);
  for (uint32_t country = 1; country <= 20; country++) countries.Add(country);
  std::vector<RowConditionPtr> conditions;
  conditions.push_back(HasItemOf(log.Get("page"), pages));
  conditions.push_back(HasItemOf(log.Get("country"), countries));
  const RowConditionPtr filter = MeetsAll(std::move(conditions));
  for (auto _ : run) {
    const TotalledNumber visitors{
        .column = log.Get("host"), .method = TotalledNumber::Distinct, .highestValue = 100'000};
    // Without keys all rows fall into a single group, which gives the totals line.
    Totals all({}, {{log.Get("hits")}, {log.Get("views")}, visitors, {log.Get("size")}});
    std::vector<std::unique_ptr<Totals>> lists;
    // This holds plain pointers to the filter and the totals, so both must outlive the call of
    // AddUpRows. The lists own their totals through unique pointers, so these stay in place when
    // the vector grows.
    FilteredTotals part{filter.get(), {&all}};
    for (const char* field : {"day", "hour", "page", "referrer", "agent", "host", "status"}) {
      lists.push_back(
          std::make_unique<Totals>(std::vector{log.Key(field)}, std::vector<TotalledNumber>{{log.Get("views")}}));
      part.totals.push_back(lists.back().get());
    }
    // One scan feeds the totals line and the seven lists, so the filter is not applied again for
    // each of them.
    AddUpRows(*log.table, {{0, static_cast<rownum_t>(run.range(0))}}, {part});
  }
}
BENCHMARK(Overview)
    ->Arg(1'000'000)
    ->Arg(10'000'000)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

}  // namespace
