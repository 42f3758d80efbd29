#pragma once

#include <span>
#include <string>
#include <vector>

#include "database/main_table.h"
#include "database/moving/export_files.h"

// The text of the main table in an exported database, wherever the rows come from or go to.

// A value of a row: an integer, or a real number in the columns of that kind.
union ExportedValue {
  int64_t integer;
  double real;
};

// The columns that are exported: all but the load order, which is the order of the lines.
std::vector<MainTableColumn> GetExportedColumns(const DatabaseFieldSet& fields);

class MainTableWriter {
 public:
  // The columns must outlive it.
  MainTableWriter(RunContext& ctx, const std::string& path, const std::vector<MainTableColumn>& columns,
                  const DatabaseFieldSet& fields);
  void AddRow(std::span<const ExportedValue> values);
  FileSum Finish() { return file.Finish(); }

 private:
  const std::vector<MainTableColumn>& columns;
  ExportFileWriter file;
  std::vector<char> line;  // with room for any row
};

class MainTableReader {
 public:
  // Raises when the file has other columns.
  MainTableReader(const std::string& path, const std::vector<MainTableColumn>& columns, const DatabaseFieldSet& fields);
  // False at the end.
  bool ReadRow(std::span<ExportedValue> values);
  // The value of this column in the last row cannot be.
  [[noreturn]] void RaiseBadValue(size_t column) { file.RaiseBadValue(names[column]); }
  ExportFileReader& GetFile() { return file; }

 private:
  const std::vector<MainTableColumn>& columns;
  std::vector<std::string> names;
  ExportFileReader file;
};
