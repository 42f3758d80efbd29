#include "loading/profiles/table_sample.h"

#include <algorithm>
#include <map>

#include "base/sstring.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "loading/line_cutter.h"
#include "loading/profiles/file_lines.h"
#include "logs/entries/log_options.h"
#include "logs/entries/quoted_values.h"
#include "logs/formats/date_columns.h"
#include "logs/formats/format_fields.h"
#include "logs/formats/header_line.h"
#include "logs/formats/table_heading.h"
#include "logs/sources/table_lines.h"

namespace {

using Lines = std::vector<std::string>;

const LogFormatOptions& GetFormat(ConfigNode* profile) {
  return GetProfile(profile).Prepared<LogOptions>().format;
}

// The names of the columns, of which one in quotes may go on in the next line. They tell the separator, without which
// nobody knows yet where values begin.
std::string FindHeading(const Lines& lines) {
  std::string heading = lines[0];
  for (size_t i = 1; i < lines.size() && std::ranges::count(heading, '"') % 2 == 1; i++) heading += "\n" + lines[i];
  return std::ranges::count(heading, '"') % 2 == 1 ? lines[0] : heading;
}

void RemoveLinesAboveHeading(LogSample& sample) {
  for (LogSample::File& file : sample.files) {
    Lines& lines = file.lines;
    while (lines.size() > 1 && (IsAboveHeading(lines[0]) || IsBlankRow(lines[0]))) lines.erase(lines.begin());
  }
}

// The names of columns are no dates.
bool IsRow(std::string_view line) {
  constexpr const char* separators = ",;\t|\"";
  std::vector<ColumnValues> values;
  for (size_t at = 0; at < line.size(); at = std::min(line.find_first_of(separators, at), line.size()) + 1) {
    const std::string_view value = line.substr(at, std::min(line.find_first_of(separators, at), line.size()) - at);
    if (!value.empty()) values.push_back({"value", {std::string(value)}});
  }
  return !FindDateColumns(values, 1).date.empty();
}

// Large tables are cut into files, of which only the first names the columns.
void AddMissingHeadings(LogSample& sample) {
  const auto hasHeading = [](const LogSample::File& file) { return !IsRow(file.lines[0]); };
  const auto first = std::find_if(sample.files.rbegin(), sample.files.rend(), hasHeading);
  if (first == sample.files.rend()) return;
  const std::string heading = first->lines[0];
  for (LogSample::File& file : sample.files) {
    if (!hasHeading(file)) file.lines.insert(file.lines.begin(), heading);
  }
}

// A value in quotes may go on in the next line.
Lines JoinRows(const LogFormatOptions& format, const Lines& lines) {
  std::string text;
  for (const std::string& line : lines) text += line + "\n";
  Lines rows;
  char* at = text.data();
  std::string_view row;
  LineCutter cutter(format);
  while (cutter.Next(at, text.data() + text.size(), false, row)) rows.emplace_back(row);
  // The end of the sample may cut a row. With nothing before it, it is no quote.
  if (rows.size() > 1) return rows;
  while (cutter.Next(at, text.data() + text.size(), true, row)) rows.emplace_back(row);
  return rows;
}

void ReadFirstMegabytes(ConfigNode* answers, const LogFormatOptions& format, LogSample& sample) {
  constexpr size_t enough = 1 << 20;
  size_t filesLeft = sample.files.size();
  size_t size = 0;
  const std::string* current = nullptr;
  ReadFilesAgain(answers, format, [&](const std::string& pathname, std::string_view line) {
    const auto file = std::ranges::find(sample.files, pathname, &LogSample::File::pathname);
    if (file == sample.files.end()) return AfterLine::NextFile;
    if (current != &file->pathname) {
      current = &file->pathname;
      file->lines.clear();
      size = 0;
      filesLeft--;
    }
    file->lines.emplace_back(line);
    size += line.size() + 1;
    return size < enough ? AfterLine::GoOn : filesLeft > 0 ? AfterLine::NextFile : AfterLine::Enough;
  });
}

bool HasBackslashBeforeQuote(const LogSample& sample) {
  return std::ranges::any_of(sample.files, [](const LogSample::File& file) {
    return std::ranges::any_of(file.lines, [](const std::string& line) { return Contains(line, "\\\""); });
  });
}

// Values that go on behind the quote that should close them, or that have escapes which mean nothing.
int CountBrokenValues(const LogFormatOptions& format, const LogSample& sample) {
  const QuotedValues quotes{format.fieldSeparator, format.backslashEscapes};
  int count = 0;
  for (const LogSample::File& file : sample.files) {
    for (const std::string& row : file.lines) {
      for (size_t at = 0; at < row.size();) {
        const QuotedValues::Value value = quotes.Read(row, at);
        const bool hasEscape = !format.backslashEscapes && Contains(value.text, "\\\"");
        count += !value.isQuoted && (hasEscape || TrimLeadingWhitespace(value.text).starts_with('"'));
        at = value.next;
      }
    }
  }
  return count;
}

// With whole rows. Returns how many values are broken then.
int ReadRows(ConfigNode* profile, ConfigNode* answers, LogSample& sample) {
  const LogFormatOptions& format = GetFormat(profile);
  for (LogSample::File& file : sample.files) file.lines = JoinRows(format, file.lines);
  ReadFirstMegabytes(answers, format, sample);
  RemoveLinesAboveHeading(sample);
  AddMissingHeadings(sample);
  return CountBrokenValues(format, sample);
}

// A backslash may stand for itself, too, as in "C:\". Values tell what it does before a quote.
void ReadRowsWithEscapes(ConfigNode* profile, ConfigNode* answers, LogSample& sample) {
  LogSample other = sample;
  const int brokenValues = ReadRows(profile, answers, sample);
  if (!HasBackslashBeforeQuote(sample)) return;
  SetNodeBool(profile, "log.format.backslash_escapes", true);
  if (ReadRows(profile, answers, other) < brokenValues) {
    sample = std::move(other);
  } else {
    SetNodeBool(profile, "log.format.backslash_escapes", false);
  }
}

// Of a row as it is: behind the last separator there is a value, too.
size_t CountValues(const QuotedValues& quotes, const std::string& row) {
  size_t count = row.ends_with(quotes.separator);
  for (size_t at = 0; at < row.size(); at = quotes.Read(row, at).next) count++;
  return count;
}

// Whether nearly all rows have a column more than the first line names.
bool LacksName(const QuotedValues& quotes, const std::string& heading, const Lines& rows) {
  const size_t names = CountValues(quotes, heading);
  const size_t longer = static_cast<size_t>(std::ranges::count_if(rows, [&](const std::string& row) {
    return CountValues(quotes, row) == names + 1 && !row.ends_with(quotes.separator);
  }));
  return !rows.empty() && AreFew(rows.size() - longer, rows.size());
}

// Programs that write the names of the rows in front may have no name for this column. In each file no two rows are
// called alike.
bool BeginWithNames(const QuotedValues& quotes, const Lines& rows, size_t fileCount) {
  std::map<std::string_view, size_t> counts;
  return std::ranges::all_of(rows,
                             [&](const std::string& row) { return ++counts[quotes.Read(row, 0).text] <= fileCount; });
}

}  // namespace

void ReadTableSample(ConfigNode* profile, ConfigNode* answers, LogSample& sample) {
  RemoveLinesAboveHeading(sample);
  AddMissingHeadings(sample);
  const auto addColumns = [&] {
    FormatFields suggested(profile);
    AddColumnsByName(suggested, FindHeading(sample.files.back().lines));
  };
  addColumns();
  ReadRowsWithEscapes(profile, answers, sample);
  const std::string& heading = sample.files.back().lines[0];
  const Lines rows = GetTableRows(profile, sample);
  const LogFormatOptions& format = GetFormat(profile);
  const QuotedValues quotes{format.fieldSeparator, format.backslashEscapes};
  if (!LacksName(quotes, heading, rows)) return;
  if (BeginWithNames(quotes, rows, sample.files.size())) {
    SetNodeBool(profile, "log.format.first_column_lacks_name", true);
    addColumns();
  } else {
    FormatFields suggested(profile);
    AddUnnamedColumn(suggested, static_cast<int>(CountValues(quotes, heading)) + 1);
  }
}

std::vector<std::string> GetTableRows(ConfigNode* profile, const LogSample& sample) {
  const std::string& separator = GetFormat(profile).fieldSeparator;
  const std::string& heading = sample.files.back().lines[0];
  Lines rows;
  for (const LogSample::File& file : sample.files) {
    if (file.lines[0] != heading) continue;
    for (size_t i = 1; i < file.lines.size(); i++) {
      const std::string& line = file.lines[i];
      const bool isComment = line.starts_with('#') && !Contains(line, separator);
      if (!isComment && !IsBlankRow(line) && !FindFormatLineKind(line, LinePlace::InTable)) rows.push_back(line);
    }
  }
  return rows;
}
