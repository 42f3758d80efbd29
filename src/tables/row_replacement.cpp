#include <cerrno>

#include "foundation/errors.h"
#include "foundation/file_replacement.h"
#include "foundation/file_trees.h"
#include "foundation/files.h"
#include "foundation/system_facts.h"
#include "tables/local_file_table.h"
#include "tables/table_info.h"

// A new version of the rows is written beside data.tbl and takes its place when it is complete. Who has the old one
// open keeps it.

void LocalFileTable::RequireWritable(RunContext& ctx) {
  if (readOnly) RaiseText(ctx, "Attempt to change the rows of table " + name + ", which was opened for reading");
}

void LocalFileTable::ReplaceRows(RunContext& ctx, const sstring& newDataPath) {
  TableInfo info(ctx, directory, TableInfo::Change);
  if (info.ForgetRows(ctx)) info.Write(ctx);
  if (PutInPlaceWithoutFlush(newDataPath, dataPath) != 0)
    RaiseMessage(ctx, "$lang_messages.ERROR_RENAME_FILE", {newDataPath, dataPath, SystemErrorText(errno)});
  OpenData(ctx);
}

void LocalFileTable::CutRows(RunContext& ctx, rownum_t count) {
  RequireWritable(ctx);
  if (count >= numRows) return;
  TableInfo info(ctx, directory, TableInfo::Change);
  if (info.CutRows(ctx, count)) info.Write(ctx);
  data->Truncate(ctx, count * rowSize);
  numRows = count;
  savedRows = std::min(savedRows, count);
  indexedRows = std::min(indexedRows, count);
}

void LocalFileTable::Clear(RunContext& ctx) {
  RequireWritable(ctx);
  sstring newDataPath = dataPath + ".new";
  ScopedFile(ctx, newDataPath, "wb").Close();
  ReplaceRows(ctx, newDataPath);
}

void LocalFileTable::KeepRows(RunContext& ctx, const std::function<bool(rownum_t)>& isKept) {
  RequireWritable(ctx);
  Flush(ctx);
  sstring newDataPath = dataPath + ".new";
  DeleteFileRetry(ctx, newDataPath);
  CachingBuffer kept(ctx, newDataPath, false);
  const char* rows = GetRows(ctx);
  for (rownum_t row = 0; row < numRows; row++) {
    if (isKept(row)) kept.Write(ctx, kept.GetFileSize(), rows + row * rowSize, rowSize);
  }
  kept.Flush(ctx);
  ReplaceRows(ctx, newDataPath);
}
