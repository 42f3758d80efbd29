#pragma once

#include <condition_variable>
#include <cstdint>
#include <exception>
#include <mutex>
#include <thread>

#include "database/upkeep_plan.h"
#include "engine/items/database_files.h"

// Makes the hierarchies and the tables of cross-reference groups while a build still adds rows, in threads of its own.
// So a long build has little left to do at its end, and reads rows while they are in memory. Without threads it does
// nothing, and all is done by UpdateDerivedTables.
class BuildFollower {
 public:
  static constexpr uint64_t manyRows = 2'000'000;  // worth a step

  explicit BuildFollower(SQLDatabase& database, uint64_t rowsOfStep = manyRows);
  ~BuildFollower();
  BuildFollower(const BuildFollower&) = delete;
  BuildFollower& operator=(const BuildFollower&) = delete;

  // So many rows are in the file of the main table by now, and the items that they refer to exist.
  void ReachRow(uint64_t numRows);
  // Before UpdateDerivedTables: lets the step that is at work end. An error in a step is thrown again here.
  void Finish();

 private:
  void Work();
  void UpdateTables();
  void Stop();

  UpkeepPlan plan;
  DatabaseFiles files;  // the build goes on with its own
  const uint64_t rowsOfStep;
  SpareTotals spare;

  std::mutex mutex;
  std::condition_variable wake;
  uint64_t numRows = 0;
  bool isOver = false;
  std::exception_ptr error;
  std::thread thread;
};
