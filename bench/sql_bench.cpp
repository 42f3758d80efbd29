/*
 * Compares two ways to fill a database table with the same half million rows: through
 * SQLTableLoader, and by the server from a file on its own disk. Both use ServerBench, which
 * connects and makes the table. Emptying it between passes is not timed.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "context.h"
#include "net/sql/create_table.h"
#include "net/sql/sql_table_loader.h"
#include "support/mariadb_server.h"

namespace {

constexpr int64_t numRows = 500'000;

// The main table of a web site on a MariaDB server of its own.
struct ServerBench : BenchContext {
  ServerBench() {
    // The three columns of the member initializer are already there, so the ten integers follow
    // them. Load has to add its values in this same order.
    for (int i = 0; i < 10; i++) columns.push_back({"field" + std::to_string(i), SQLColumn::Int, 4});
    connection =
        SQLConnection::Connect({.host = GetOwnAddress(), .port = 3399, .username = "root", .database = "bench"},
                               SQLConnection::CreateDatabase);
    Empty();
  }
  void Empty() {
    connection->DropTableIfExists("main_table");
    CreateTable(*connection, "main_table", columns, true);
  }
  void Load() {
    // The seed is set anew with each load, so all loads write the same rows.
    std::mt19937 random(1);
    auto loader = SQLTableLoader::New(*connection, "main_table", columns);
    for (int64_t row = 1; row <= numRows; row++) {
      loader->AddInt(row);
      // Ten rows share a second: rows 1 to 9 have the first one and row 10 begins the next.
      loader->AddTime(1709648589 + row / 10);
      loader->AddFloat(random() >> 12);
      // The shift grows from 8 to 26 bits, so field0 has up to 16.7 million different values and
      // field9 at most 64.
      for (int i = 0; i < 10; i++) loader->AddInt(random() >> (8 + 2 * i));
    }
    loader->Finish();
  }

  // The reference is initialized before the constructor body, so the server has been asked for by
  // the time the body connects.
  const MariaDBServer& server = MariaDBServer::Get();
  std::vector<SQLColumn> columns = {
      {"loadorder", SQLColumn::Int, 8}, {"date_time", SQLColumn::Time}, {"size", SQLColumn::Float}};
  std::unique_ptr<SQLConnection> connection;
};

void LoadRowsIntoServer(benchmark::State& run) {
  ServerBench bench;
  for (auto _ : run) {
    run.PauseTiming();
    bench.Empty();
    run.ResumeTiming();
    bench.Load();
  }
  run.SetItemsProcessed(run.iterations() * numRows);
}
BENCHMARK(LoadRowsIntoServer)->Unit(benchmark::kMillisecond)->UseRealTime();

// The same rows from a file that the server has: what the other should come near to.
void ServerLoadsItsOwnFile(benchmark::State& run) {
  ServerBench bench;
  bench.Load();
  // The benchmark library may call this function several times, and "into outfile" refuses a file
  // that exists, so each call takes a new name.
  const std::string file = "'" + bench.server.directory.Path() + "rows" + std::to_string(rand()) + "'";
  bench.connection->Run("select * from main_table into outfile " + file);
  for (auto _ : run) {
    run.PauseTiming();
    bench.Empty();
    run.ResumeTiming();
    bench.connection->Run("load data infile " + file + " into table main_table");
  }
  run.SetItemsProcessed(run.iterations() * numRows);
}
BENCHMARK(ServerLoadsItsOwnFile)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
