/*
 * Sets up a scratch installation in a new temporary directory, runs the registered benchmarks on
 * it and removes it, with exit status 1 if the install script or a benchmark failed.
 */
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <string>

#include "base/errors.h"
#include "config/installation.h"
#include "paths.h"

// All benchmarks run on a scratch installation.
int main(int argc, char** argv) {
  std::string path = "/tmp/korvane-bench-XXXXXX";
  // The call replaces the X's in place. The slash is needed because file names are appended
  // directly to this directory.
  path = std::string(mkdtemp(path.data())) + "/";
  int status = std::system((KORVANE_SOURCE "/scripts/install-data " + path).c_str());
  SetLogAnalysisInfoDirectory(path);
  try {
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
  } catch (const Error& error) {
    std::cerr << error.what() << std::endl;
    status = 1;
  }
  std::filesystem::remove_all(path);
  return status == 0 ? 0 : 1;
}
