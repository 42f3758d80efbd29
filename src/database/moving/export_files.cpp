#include "database/moving/export_files.h"

#include <cerrno>
#include <cstring>

#include "base/directories.h"
#include "base/errors.h"
#include "base/system_facts.h"
#include "config/permissions.h"

// The folder of an exported database:
//
//   itemnums/dbfieldnum_<n>.txt   the items of database field n, counted from 0: a line "17=/docs/a.html" for each
//   main_table.txt                the log entries, with the numbers of their items
//   database_fields.cfg           the fields, as in the profile
//   export.cfg                    what else belongs to the database, and the sums of the other files; written last
//
// main_table.txt begins with a line of names. Each name and each value has a comma behind it, the last one, too:
//
//   date_time,bottomleveldate,page,hits,size,
//   1709539272,4,17,1,512,
//
// There is a column for each field but those of sessions, in the order of the fields. That of date and time has two:
// the seconds since 1970 by the clock of the log, and the item of the day.
//
// An item stands in one line: its line feeds are "%0A" there, its carriage returns "%0D", and if it has any of these,
// its "%" are "%25". As other items hold such texts, too, export.cfg names those that were changed:
//
//   export = {
//     profile = "shop"
//     database_info = { ... }       of info.cfg what tells the rows, and the log data that they come from
//     collected_entries = { ... }   entries that the log had begun and not ended
//     log_fields = { ... }          those of the profile, on which the levels of items depend
//     files = {
//       "itemnums/dbfieldnum_3.txt" = { size = "5120" sha256 = "..." items = "170" with_line_ends = "17 23" }
//       ...
//     }
//   }
//
// Exports of other programs may lack this file.

std::string export_names::GetItemFile(int field) {
  return std::string(items) + "/dbfieldnum_" + std::to_string(field) + ".txt";
}

ExportFileWriter::ExportFileWriter(RunContext& ctx, const std::string& path)
    : file(path, PermissionsOption(ctx, "security.database_file_permissions", 0640)) {}

void ExportFileWriter::Write(std::string_view text) {
  waiting += text;
  if (waiting.size() >= (1 << 20)) Flush();
}

void ExportFileWriter::Flush() {
  file.Write(waiting);
  digest.Add(waiting);
  size += waiting.size();
  waiting.clear();
}

FileSum ExportFileWriter::Finish() {
  Flush();
  file.Finish();
  return {size, digest.Finish()};
}

ExportFileReader::ExportFileReader(const std::string& path)
    : path(path), file(OpenFile(path, "rb", false)), buffer(1 << 20) {
  if (!file) throw Error("$lang_messages.ERROR_IMPORT_FILE", {path, SystemErrorText(errno)});
}

bool ExportFileReader::ReadLine(std::string_view& line) {
  size_t searched = 0;
  while (true) {
    const char* start = buffer.data() + begin;
    const void* lineEnd = memchr(start + searched, '\n', end - begin - searched);
    if (lineEnd) {
      line = {start, static_cast<const char*>(lineEnd)};
      begin += line.size() + 1;
      lineNumber++;
      return true;
    }
    searched = end - begin;
    if (ReadMore()) continue;
    if (begin == end) return false;
    lineNumber++;
    RaiseDamagedLine();  // it was cut off
  }
}

bool ExportFileReader::ReadMore() {
  constexpr size_t longestLine = 256 << 20;  // far more than any item has
  memmove(buffer.data(), buffer.data() + begin, end - begin);
  end -= begin;
  begin = 0;
  if (end == buffer.size()) {
    if (end >= longestLine) RaiseDamagedLine();
    buffer.resize(2 * end);
  }
  const size_t length = fread(buffer.data() + end, 1, buffer.size() - end, file);
  if (ferror(file)) throw Error("$lang_messages.ERROR_READ_FILE_MSG", {path, SystemErrorText(errno)});
  digest.Add({buffer.data() + end, length});
  sum.size += length;
  end += length;
  return length > 0;
}

FileSum ExportFileReader::GetSum() {
  sum.sha256 = digest.Finish();
  return sum;
}

void ExportFileReader::RaiseDamagedLine() {
  throw Error("$lang_messages.ERROR_IMPORT_LINE", {path, std::to_string(lineNumber)});
}

void ExportFileReader::RaiseBadValue(std::string_view field) {
  throw Error("$lang_messages.ERROR_IMPORT_VALUE", {path, std::to_string(lineNumber), field});
}
