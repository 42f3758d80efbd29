/*
 * Sends the main table to the server in ranges while its file still grows. ReachRow raises
 * numRows, the worker threads take ranges from nextRow on in WaitForRows, and SendRows loads each
 * in a transaction. The mutex guards the counters, isOver and error while workers run. Finish
 * sends the remainder and notes the new row count only when no range has failed.
 */
#include "database/server/row_upload.h"

#include <algorithm>

#include "base/threads.h"
#include "database/database.h"
#include "database/parallel_jobs.h"
#include "database/server/server_main_table.h"
#include "database/server/server_table.h"

RowUpload::RowUpload(SQLDatabase& itsDatabase, uint64_t rowsAtOnce, UploadProgress* progress)
    : database(itsDatabase),
      server(database.ConnectToServer().GetServer()),
      files(database.GetFiles().GetSettings(), DatabaseFiles::ReadOnly),
      rowsAtOnce(rowsAtOnce),
      progress(progress),
      nextRow(PrepareServerMainTable(database)) {}

RowUpload::~RowUpload() {
  {
    std::lock_guard lock(mutex);
    // WaitForRows then has nothing to hand out, so Stop waits just for the ranges already on their
    // way.
    nextRow = numRows;  // nobody waits for what is left
  }
  Stop();
}

void RowUpload::ReachRow(uint64_t row) {
  std::lock_guard lock(mutex);
  if (error) std::rethrow_exception(error);
  numRows = row;
  files.LimitRows("main_table", numRows);
  // Only full ranges go out before the end: with nextRow at 100,000 and 50,000 rows at once,
  // nobody is woken before row 150,000.
  if (numRows < nextRow + rowsAtOnce) return;
  if (threads.empty()) {
    // More than these wait for each other inside the server.
    const size_t count = std::clamp<size_t>(GetThreadCount() / 2, 1, 4);
    while (threads.size() < count) threads.push_back(StartThread([this] { Work(); }));
  }
  wake.notify_all();
}

void RowUpload::Stop() {
  {
    std::lock_guard lock(mutex);
    isOver = true;
    wake.notify_all();
  }
  // Joined without the lock, which the workers need to reach their end.
  for (std::thread& thread : threads) {
    if (thread.joinable()) thread.join();
  }
  threads.clear();
}

void RowUpload::Finish(uint64_t allRows) {
  ReachRow(allRows);
  // Workers take the last, shorter range too before they end. If none were started, the loop below
  // sends everything over the database's own connection; otherwise it finds nothing left.
  Stop();
  if (error) std::rethrow_exception(error);
  while (std::optional<RowRange> rows = WaitForRows()) SendRows(database.ConnectToServer(), *rows);
  database.SetRowsOnServer(allRows);
}

// The next rows for one connection; nothing when there will be none.
std::optional<RowRange> RowUpload::WaitForRows() {
  std::unique_lock lock(mutex);
  wake.wait(lock, [&] { return isOver || error || numRows >= nextRow + rowsAtOnce; });
  if (error || nextRow >= numRows) return std::nullopt;
  const RowRange rows{nextRow, std::min(nextRow + rowsAtOnce, numRows)};
  nextRow = rows.end;
  return rows;
}

void RowUpload::Work() {
  try {
    TranslateExceptions([&] {
      auto connection = SQLConnection::Connect(server, SQLConnection::ExistingDatabase);
      while (std::optional<RowRange> rows = WaitForRows()) SendRows(*connection, *rows);
    });
  } catch (...) {
    std::lock_guard lock(mutex);
    // The first error counts. WaitForRows then gives nothing more to the other workers, and
    // ReachRow or Finish raises it in the caller's thread.
    if (!error) error = std::current_exception();
    wake.notify_all();
  }
}

// In one transaction: should this process be killed, nothing of it reaches the table later.
void RowUpload::SendRows(SQLConnection& connection, RowRange rows) {
  auto table = OpenLocalFileTable(files, "main_table", true);
  connection.BeginTransaction();
  auto loader = SQLTableLoader::New(connection, "main_table", GetServerColumns(*table, server));
  LoadRows(*table, rows, *loader, progress);
  loader->Finish();
  connection.Commit();
}
