/*
 * Writes and reads the main table as text: a header with the column names, then a line for each
 * row, with a comma behind every value, the last one included. Writer and reader choose by the
 * kind of a column which member of the union holds its value. The reader demands the names and
 * commas just as they are written and raises otherwise, so a change to the writing needs the same
 * change to the reading.
 */
#include "database/moving/main_table_text.h"

#include <charconv>
#include <cmath>

#include "config/database_fields.h"

namespace {

// This is room enough: a 64-bit integer takes at most 20 characters, and the shortest exact form
// of a double at most 24.
constexpr size_t longestValue = 32;  // with its comma

// By which the file calls the columns.
std::vector<std::string> GetNames(const std::vector<MainTableColumn>& columns, const DatabaseFieldSet& fields) {
  std::vector<std::string> names;
  for (const MainTableColumn& column : columns) {
    // The time and its day come from the same field and would otherwise have the same name.
    const bool isDay = column.field == fields.Numbers().dateTime && column.kind == MainTableColumn::Item;
    names.push_back(isDay ? "bottomleveldate" : fields.GetField(column.field).GetName());
  }
  return names;
}

// With all its digits.
char* WriteReal(char* text, double value) {
  constexpr double exactIntegers = 1e15;
  // Whole numbers go out as integers, since to_chars may choose an exponent for a double: 100000
  // would become "1e+05". Below 1e15 the conversion to int64_t is exact.
  const bool isInteger = std::abs(value) < exactIntegers && value == std::trunc(value);
  return isInteger ? std::to_chars(text, text + longestValue, static_cast<int64_t>(value)).ptr
                   : std::to_chars(text, text + longestValue, value).ptr;
}

}  // namespace

std::vector<MainTableColumn> GetExportedColumns(const DatabaseFieldSet& fields) {
  std::vector<MainTableColumn> columns = GetMainTableColumns(fields);
  std::erase_if(columns, [](const MainTableColumn& column) { return column.kind == MainTableColumn::LoadOrder; });
  return columns;
}

MainTableWriter::MainTableWriter(RunContext& ctx, const std::string& path, const std::vector<MainTableColumn>& columns,
                                 const DatabaseFieldSet& fields)
    : columns(columns), file(ctx, path), line((columns.size() + 1) * longestValue) {
  std::string header;
  for (const std::string& name : GetNames(columns, fields)) header += name + ",";
  file.Write(header + "\n");
}

void MainTableWriter::AddRow(std::span<const ExportedValue> values) {
  // Needs a value for each column, in the order of the columns.
  char* end = line.data();
  for (size_t i = 0; i < columns.size(); i++) {
    end = columns[i].kind == MainTableColumn::Float ? WriteReal(end, values[i].real)
                                                    : std::to_chars(end, end + longestValue, values[i].integer).ptr;
    *end++ = ',';
  }
  *end++ = '\n';
  file.Write({line.data(), end});
}

MainTableReader::MainTableReader(const std::string& path, const std::vector<MainTableColumn>& columns,
                                 const DatabaseFieldSet& fields)
    : columns(columns), names(GetNames(columns, fields)), file(path) {
  std::string_view header;
  file.ReadLine(header);
  for (const std::string& name : names) {
    if (!header.starts_with(name + ",")) file.RaiseBadValue(name);
    header.remove_prefix(name.size() + 1);
  }
  if (!header.empty()) file.RaiseDamagedLine();
}

bool MainTableReader::ReadRow(std::span<ExportedValue> values) {
  std::string_view line;
  if (!file.ReadLine(line)) return false;
  const char* text = line.data();
  const char* const end = text + line.size();
  for (size_t i = 0; i < columns.size(); i++) {
    const auto [valueEnd, error] = columns[i].kind == MainTableColumn::Float
                                       ? std::from_chars(text, end, values[i].real)
                                       : std::from_chars(text, end, values[i].integer);
    // The end is checked before the comma is read. In an integer column "1.5" stops at the point
    // and raises.
    if (error != std::errc() || valueEnd == end || *valueEnd != ',') RaiseBadValue(i);
    text = valueEnd + 1;
  }
  if (text != end) file.RaiseDamagedLine();
  return true;
}
