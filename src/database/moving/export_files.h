#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/digests.h"
#include "base/file_replacement.h"
#include "base/files.h"

class RunContext;

// An exported database is a folder of text files, which export_files.cpp describes. These classes write and read the
// lines of one; the others in this folder know what is in them.

// What tells whether a file is still as it was written.
struct FileSum {
  uint64_t size = 0;
  std::string sha256;
};

class ExportFileWriter {
 public:
  ExportFileWriter(RunContext& ctx, const std::string& path);
  void Write(std::string_view text);
  FileSum Finish();

 private:
  void Flush();

  FileReplacement file;
  Sha256 digest;
  uint64_t size = 0;
  std::string waiting;
};

class ExportFileReader {
 public:
  ExportFileReader(const std::string& path);

  // The next line without its end, good until the next call. False at the end of the file.
  bool ReadLine(std::string_view& line);
  // Bytes of the lines so far.
  uint64_t GetPosition() const { return sum.size - (end - begin); }
  // The sum of a file that was read to its end.
  FileSum GetSum();

  [[noreturn]] void RaiseDamagedLine();
  [[noreturn]] void RaiseBadValue(std::string_view field);

 private:
  bool ReadMore();

  const std::string path;
  ScopedFile file;
  Sha256 digest;
  FileSum sum;
  uint64_t lineNumber = 0;
  std::vector<char> buffer;
  size_t begin = 0, end = 0;  // what was read and not yet given out
};

namespace export_names {

inline constexpr const char* mainTable = "main_table.txt";
inline constexpr const char* databaseFields = "database_fields.cfg";
inline constexpr const char* description = "export.cfg";
inline constexpr const char* items = "itemnums";

std::string GetItemFile(int field);  // "itemnums/dbfieldnum_3.txt"

}  // namespace export_names
