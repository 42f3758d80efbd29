#include "database/build_follower.h"

#include "base/threads.h"
#include "database/database.h"

BuildFollower::BuildFollower(SQLDatabase& database, uint64_t rowsOfStep)
    : plan(database), files(database.GetFiles().GetSettings(), DatabaseFiles::ReadOnly), rowsOfStep(rowsOfStep) {
  plan.SetIsBuild();
  thread = StartThread([this] { Work(); });
}

BuildFollower::~BuildFollower() {
  Stop();
}

void BuildFollower::ReachRow(uint64_t row) {
  std::lock_guard lock(mutex);
  numRows = row;
  wake.notify_one();
}

void BuildFollower::Stop() {
  {
    std::lock_guard lock(mutex);
    isOver = true;
    wake.notify_one();
  }
  if (thread.joinable()) thread.join();
}

void BuildFollower::Finish() {
  Stop();
  if (error) std::rethrow_exception(error);
}

void BuildFollower::Work() {
  try {
    TranslateExceptions([&] {
      uint64_t nextStep = rowsOfStep;
      std::unique_lock lock(mutex);
      while (true) {
        wake.wait(lock, [&] { return isOver || numRows >= nextStep; });
        if (isOver) return;
        nextStep = numRows + rowsOfStep;
        files.LimitRows("main_table", numRows);
        lock.unlock();
        UpdateTables();
        lock.lock();
      }
    });
  } catch (...) {
    error = std::current_exception();
  }
}

void BuildFollower::UpdateTables() {
  RunJobs(GetHierarchyJobs(plan, files));
  UpdateXrefTables(files, plan.xrefs, &spare);
}
