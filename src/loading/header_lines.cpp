#include "loading/header_lines.h"

#include <algorithm>
#include <cctype>

#include "base/log_dates.h"
#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_entry.h"
#include "logs/entries/log_options.h"
#include "logs/entries/parse_trace.h"
#include "logs/formats/format_fields.h"
#include "logs/formats/header_line.h"
#include "logs/sources/log_source.h"
#include "logs/sources/table_lines.h"

static Regexp CompileOption(const Profile& profile, const char* path) {
  std::string_view expression = profile.GetOption(path);
  return expression.empty() ? Regexp() : CompileRegexp(expression);
}

// The date in "--- Wednesday 03/01/24 ---"; empty where the line is no such one.
static std::string_view FindDashedDate(std::string_view line) {
  bool dashed = line.size() >= 23 && line.starts_with("--- ") && line.ends_with(" ---") &&
                std::all_of(line.begin() + 4, line.begin() + 10, [](unsigned char c) { return std::isalpha(c); });
  size_t blank = dashed ? line.find(' ', 8) : std::string_view::npos;
  return blank == std::string_view::npos ? "" : line.substr(blank + 1, 8);
}

bool ConcernsLinesBehind(std::string_view line, bool readsFormat) {
  if (line.starts_with('-')) return !FindDashedDate(line).empty();
  return readsFormat && (FindFormatLineKind(line, LinePlace::InLog) || IsW3cHeader(line));
}

HeaderLines::HeaderLines(LogEntries& entries)
    : ctx(entries.GetContext()), entries(entries), options(entries.GetProfile().Prepared<LogOptions>()) {
  const Profile& profile = entries.GetProfile();
  globalDate = CompileOption(profile, "log.format.global_date_regular_expression");
  globalDateFilename = CompileOption(profile, "log.format.global_date_filename_regular_expression");
  SetMessageParameter(ctx, "global_date_line", "");  // for filters
}

void HeaderLines::BeginFile(std::string_view pathname) {
  fileLines = 0;
  if (globalDateFilename.Search(pathname, match)) entries.SetGlobalDate(match[1]);
}

// The log fields whose numbers are added up. They lose their columns: the next heading says which they have now.
std::vector<ConfigNode*> HeaderLines::DetachColumnsOfSums() {
  std::vector<ConfigNode*> columns;
  const DatabaseFieldSet& fields = entries.GetProfile().GetDatabaseFields();
  for (size_t i = 0; i < fields.GetNumFields(); i++) {
    const DatabaseFieldDef& field = fields.GetField(i);
    if (field.GetType() != DatabaseFieldType::Int && field.GetType() != DatabaseFieldType::Float) continue;
    ConfigNode* column =
        entries.GetProfile().GetNode()->GetSubnodeByPath("log.fields." + std::string(field.GetLogFieldName()));
    if (!column || OptionInt(column, "index", 0) == 0) continue;
    SetNodeInt(column, "index", 0);
    columns.push_back(column);
  }
  return columns;
}

// A profile whose fields are derived anew is read anew, and logs repeat their header at every restart of the server.
void HeaderLines::DeriveFields(std::string_view line, const char* kind) {
  if (line == lastHeader) return;
  lastHeader = line;
  const std::vector<ConfigNode*> columns = options.format.isCsv ? DetachColumnsOfSums() : std::vector<ConfigNode*>();
  // The date stands in a line of its own when there is one, and holds for all lines after it.
  FormatFields fields(entries.GetProfile().GetNode());
  DeriveFormatFromFieldsLine(fields, lastHeader, kind, !entries.GetGlobalDate().empty());
  missingColumns.clear();
  for (ConfigNode* column : columns) {
    if (OptionInt(column, "index", 0) == 0) missingColumns.emplace_back(OptionText(column, "label"));
  }
}

void HeaderLines::ReportMissingColumns() {
  for (const std::string& column : std::exchange(missingColumns, {}))
    ReportLogChange(ctx, "$lang_messages.MSG_COLUMN_MISSING", {entries.logPathname, column});
}

bool HeaderLines::ReadDashedDate(std::string_view line) {
  const std::string_view date = FindDashedDate(line);
  if (!date.empty()) entries.SetGlobalDate(date);
  return !date.empty();
}

bool HeaderLines::MatchGlobalDateLine(std::string_view line) {
  if (!globalDate.IsValid() || !globalDate.Search(line, match)) return false;
  entries.SetGlobalDate(match[1]);
  TraceMessage(ctx, Debug::Parsing, "$lang_messages.MSG_GLOBAL_DATE_FOUND", {match[1]});
  return true;
}

// A table may be cut into files of which only the first has the names of the columns. None of them is a date.
bool HeaderLines::BeginsTable(std::string_view line) {
  if (!options.format.isCsv || fileLines != 1) return false;
  if (!entries.GetGlobalDate().empty()) return true;  // which any line would have
  LogEntry* entry = entries.GetFreeLogEntry();
  entry->StartLine(line);
  const bool hasDate = !entry->IsRejectedByFormat() && IsNormalizedDateTime(entry->GetNormalizedDateTime());
  entries.ReleaseLogEntry(entry);
  return !hasDate;
}

bool HeaderLines::Read(std::string_view line, bool isNew) {
  const bool isCsv = options.format.isCsv;
  fileLines++;
  if (isCsv && (IsBlankRow(line) || (fileLines == 1 && IsAboveHeading(line)))) {
    if (fileLines == 1) fileLines = 0;  // the names of the columns come now
    return true;
  }
  if (line.empty()) return false;
  bool readsFormat = !options.format.ignoreFormatLines;
  if (readsFormat) {
    const LinePlace place = BeginsTable(line) ? LinePlace::BeginsTable : isCsv ? LinePlace::InTable : LinePlace::InLog;
    if (const char* kind = FindFormatLineKind(line, place)) {
      DeriveFields(line, kind);
      return true;
    }
  }
  // The first column may hold any text: "#1001,paid" and "#Date: none,paid" are rows.
  const std::string& separator = options.format.fieldSeparator;
  if (isCsv && !separator.empty() && Contains(line, separator)) {
    if (isNew) ReportMissingColumns();
    return MatchGlobalDateLine(line);
  }
  if (readsFormat) {
    if (line.starts_with("#Date: ")) {
      entries.SetGlobalDate(line.substr(7, 10));
      SetMessageParameter(ctx, "global_date_line", line);
    }
    if (line.starts_with("#Start-Date:\t")) entries.SetGlobalDate(line.substr(13, 10));
  }
  if (line[0] == '-' && ReadDashedDate(line)) return true;
  if (MatchGlobalDateLine(line)) return true;
  if (line.starts_with("!!")) {
    TraceMessage(ctx, Debug::LogSources, "$lang_messages.MSG_SKIPPING_WEBSTAR_HEADER_LINE", {line});
    return true;
  }
  if (line[0] != '#' || !readsFormat) return false;
  TraceMessage(ctx, Debug::LogSources, "$lang_messages.MSG_SKIPPING_COMMENT_LINE", {line});
  return true;
}
