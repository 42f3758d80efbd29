/*
 * Times the reading of a log file through the log sources, plain and compressed. ReadLog writes
 * the log, lets a shell command make the other form of it, points a source node at the result and
 * reads it to the end in blocks of 100 KB. Both files are removed afterwards.
 */
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "config/config_node.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "context.h"
#include "logs/sources/log_data_reader.h"

namespace {

// Reads a log of 50 MB after it went through a shell command such as "gzip".
void ReadLog(benchmark::State& run, const char* ending, const char* command) {
  std::string path = std::string(GetLogAnalysisInfoDirectory()) + "bench.log";
  {
    std::ofstream file(path);
    for (int i = 0; i < 500'000; i++) {
      file << "10.1." << i % 256 << "." << i / 256 % 256 << " - - [05/Mar/2024:14:03:09 +0100] \"GET /products/" << i
           << ".html HTTP/1.1\" 200 " << i * 17 % 9999 << "\n";
    }
  }
  // The commands name bench.log without a directory, so the shell has to change there first. A
  // failed command ends the program, as there may be no file to measure.
  if (std::system(("cd " + path.substr(0, path.rfind('/')) + "; " + command).c_str()) != 0) std::abort();
  BenchContext test;
  SetNodeString(test.state.volatileNode, "source.0.type", "local");
  SetNodeString(test.state.volatileNode, "source.0.pathname", path + ending);
  std::string block(100 << 10, '\0');
  size_t size = 0;
  for (auto _ : run) {
    // Source and reader are made anew so that each pass begins at the start of the log.
    auto source = CreateLogSourcesFromNode(nullptr, test.state.volatileNode->GetSubnodeByPath("source"), ReadMode::All);
    LogDataReader reader(*source);
    while (reader.NextFile()) {
      while (size_t n = reader.Read(block.data(), block.size())) size += n;
    }
  }
  // The size has been added up over all passes, so it is not multiplied by the iterations. It
  // counts the bytes that the reader delivers.
  run.SetBytesProcessed(static_cast<int64_t>(size));
  std::filesystem::remove(path);
  // For the plain log this is the same path again; removing a file that is gone does nothing.
  std::filesystem::remove(path + ending);
}
BENCHMARK_CAPTURE(ReadLog, plain, "", "true");
BENCHMARK_CAPTURE(ReadLog, gzip, ".gz", "gzip -kf bench.log");
BENCHMARK_CAPTURE(ReadLog, bzip2, ".bz2", "bzip2 -kf bench.log");

}  // namespace
