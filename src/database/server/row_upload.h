#pragma once

#include <condition_variable>
#include <cstdint>
#include <exception>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "engine/items/database_files.h"
#include "engine/tables/row_ranges.h"
#include "net/sql/sql_server.h"

class SQLConnection;
class SQLDatabase;
class UploadProgress;

// Brings new rows of the main table to the server of the database while a build or an update still adds them, through
// several connections at once. They count when Finish has returned and the database's info is written; what was left
// behind the rows that count is deleted first.
class RowUpload {
 public:
  static constexpr uint64_t manyRows = 50'000;  // that one connection takes at a time

  explicit RowUpload(SQLDatabase& database, uint64_t rowsAtOnce = manyRows, UploadProgress* progress = nullptr);
  ~RowUpload();
  RowUpload(const RowUpload&) = delete;
  RowUpload& operator=(const RowUpload&) = delete;

  // So many rows are in the file of the main table by now. Raises at once when the server cannot take them.
  void ReachRow(uint64_t numRows);
  // For the rows that the table has in the end: the server has all of them now, and the database's info, which the
  // caller writes, says so.
  void Finish(uint64_t numRows);

 private:
  void Work();
  std::optional<RowRange> WaitForRows();
  void SendRows(SQLConnection& connection, RowRange rows);
  void Stop();

  SQLDatabase& database;
  const SQLServer server;
  DatabaseFiles files;  // the writer goes on with its own
  const uint64_t rowsAtOnce;
  UploadProgress* const progress;

  std::mutex mutex;
  std::condition_variable wake;
  uint64_t nextRow;      // that nobody has taken yet
  uint64_t numRows = 0;  // in the file
  bool isOver = false;   // there will be no more
  std::exception_ptr error;
  std::vector<std::thread> threads;  // none for few rows
};
