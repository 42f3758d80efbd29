/*
 * Times how local file tables are filled, scanned, sorted, indexed, joined, opened and dropped.
 * Most of the benchmarks share one table of ten million rows, which FilledTable builds at its
 * first call, outside the timed loops. Sorting and indexing work on that shared table itself, so a
 * later benchmark finds it as the earlier ones left it.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "engine/tables/table_cells.h"
#include "engine/tables/unique_index.h"
#include "table_context.h"

namespace {

// Also the bound of the scan loops. At 40 bytes a row one pass covers 400 MB.
constexpr rownum_t numRows = 10'000'000;

// A table like the main table of a small web site: 40 bytes a row.
struct BenchTable : TableContext {
  BenchTable() { table->SetDropOnClose(true); }
  void Fill() {
    // The fixed seed gives the same rows in each run, so that times can be compared.
    std::mt19937 random(1);
    const TableColumn& last = table->GetColumn(8);
    for (rownum_t row = 0; row < numRows; row++) {
      char* cells = table->AddRows(1);
      // The shift grows by two bits per column, so later columns have fewer distinct values:
      // column 0 keeps 24 of the 32 random bits (below 16,777,216), column 4 keeps 16 (below
      // 65,536) and column 7 keeps 10 (below 1,024).
      for (colnum_t col = 0; col < 8; col++) WriteIntCell(cells, table->GetColumn(col), random() >> (8 + 2 * col));
      WriteCell(cells, last, static_cast<double>(row));
    }
  }
  uint64_t Bytes() const { return table->GetNumRows() * table->GetRowSize(); }

  // Initialized after the base class has opened the files and before the constructor's body uses
  // the table. For the same reason it is destroyed before the files are.
  std::unique_ptr<LocalFileTable> table = NewTable("bench", {{"date", "int"},
                                                             {"page", "int"},
                                                             {"host", "int"},
                                                             {"agent", "int"},
                                                             {"status", "int"},
                                                             {"hits", "int"},
                                                             {"visitor", "int"},
                                                             {"hour", "int"},
                                                             {"bytes", "float"}});
};

// The lambda runs once. The table is held by a pointer that is never deleted, so it stays usable
// until the process ends, whatever the order in which static objects are destroyed.
BenchTable& FilledTable() {
  static auto* table = [] {
    auto* made = new BenchTable;
    made->Fill();
    return made;
  }();
  return *table;
}

// Needs a table of its own in each iteration, so making and destroying it is part of the measured
// time.
void FillTable(benchmark::State& run) {
  for (auto _ : run) {
    BenchTable bench;
    bench.Fill();
  }
  run.SetItemsProcessed(run.iterations() * numRows);
}
BENCHMARK(FillTable)->Unit(benchmark::kMillisecond);

// Steps through the rows with a bare pointer. ScanCells sums the same column through GetIntCell,
// so the difference between the two is the price of access by row and column.
void ScanRows(benchmark::State& run) {
  BenchTable& bench = FilledTable();
  const TableColumn column = bench.table->GetColumn(4);
  size_t rowSize = bench.table->GetRowSize();
  for (auto _ : run) {
    int64_t sum = 0;
    const char* row = bench.table->GetRows();
    for (rownum_t i = 0; i < numRows; i++, row += rowSize) sum += ReadIntCell(row, column);
    // Without a use of the sum the compiler could drop the whole loop.
    benchmark::DoNotOptimize(sum);
  }
  run.SetBytesProcessed(run.iterations() * bench.Bytes());
}
BENCHMARK(ScanRows)->Unit(benchmark::kMillisecond);

void ScanCells(benchmark::State& run) {
  BenchTable& bench = FilledTable();
  Table& table = *bench.table;
  for (auto _ : run) {
    int64_t sum = 0;
    for (rownum_t row = 0; row < numRows; row++) sum += table.GetIntCell(row, 4);
    benchmark::DoNotOptimize(sum);
  }
  run.SetBytesProcessed(run.iterations() * bench.Bytes());
}
BENCHMARK(ScanCells)->Unit(benchmark::kMillisecond);

void SortByInteger(benchmark::State& run) {
  BenchTable& bench = FilledTable();
  colnum_t col = 0;
  // The column goes 0, 1, 2, 3 over the four fixed iterations. Sorting by the same column again
  // would meet rows that are already in order.
  for (auto _ : run) bench.table->Sort({{.column = col++ % 4, .type = SortType::Integer}});
}
BENCHMARK(SortByInteger)->Unit(benchmark::kMillisecond)->Iterations(4);

void SortByItemText(benchmark::State& run) {
  BenchTable& bench = FilledTable();
  auto table = bench.NewTable("pages", {{"page", "custom_itemnum"}, {"hits", "int"}});
  table->SetDropOnClose(true);
  std::mt19937 random(1);
  for (rownum_t row = 0; row < 1'000'000; row++) {
    table->SetCellText(row, 0, "/products/details/" + std::to_string(random()) + ".html");
    table->SetIntCell(row, 1, random());
  }
  for (auto _ : run) {
    table->Sort({{.column = 0}});
    run.PauseTiming();
    // Brings the rows into the order of the random hits, untimed, so that the next timed sort does
    // not start from sorted texts.
    table->Sort({{.column = 1}});
    run.ResumeTiming();
  }
}
BENCHMARK(SortByItemText)->Unit(benchmark::kMillisecond);

void IndexColumn(benchmark::State& run) {
  BenchTable& bench = FilledTable();
  for (auto _ : run) {
    bench.table->GetIndices().Add("status", "hour");
    // Column 7 is "hour" with values from 0 to 1,023, so about 9,800 of the ten million rows hold
    // a 5.
    bench.table->GetIndices().FindRows(7, {5});
  }
}
BENCHMARK(IndexColumn)->Unit(benchmark::kMillisecond);

void JoinThroughUniqueIndex(benchmark::State& run) {
  BenchTable& bench = FilledTable();
  for (auto _ : run) benchmark::DoNotOptimize(bench.table->GetUniqueIndex(7)->Lookup(5));
}
BENCHMARK(JoinThroughUniqueIndex)->Unit(benchmark::kMillisecond);

void OpenTable(benchmark::State& run) {
  // Called for its table too: "bench" has to exist before it can be opened by name.
  BenchTable& bench = FilledTable();
  for (auto _ : run) OpenLocalFileTable(*bench.files, "bench", true);
}
BENCHMARK(OpenTable)->Unit(benchmark::kMicrosecond);

void MakeAndDropTable(benchmark::State& run) {
  BenchTable& bench = FilledTable();
  for (auto _ : run) {
    auto table = NewLocalFileTable(*bench.files, bench.table->GetSchema(), "small");
    // Set before Close, so that the name "small" is free again for the next iteration.
    table->SetDropOnClose(true);
    for (int row = 0; row < 10; row++) table->SetIntCell(row, 0, row);
    table->Close();
  }
}
BENCHMARK(MakeAndDropTable)->Unit(benchmark::kMicrosecond);

}  // namespace
