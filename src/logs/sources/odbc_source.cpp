#include <algorithm>
#include <cstdio>
#include <sstream>
#include <utility>

#include "base/csv_text.h"
#include "base/debug_output.h"
#include "base/digests.h"
#include "base/errors.h"
#include "base/sstring.h"
#include "config/config_node.h"
#include "config/encrypted_values.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/entries/log_options.h"
#include "logs/sources/log_source_state.h"
#include "logs/sources/log_source_type.h"
#include "logs/sources/table_lines.h"
#include "net/odbc_connection.h"

namespace {

// A word of a log line: no value is "-", a text with blanks stands in quotes, and what would end the word before its
// time becomes "%22" and the like.
std::string MakeWord(std::string_view value) {
  while (!value.empty() && static_cast<unsigned char>(value.back()) <= ' ') value.remove_suffix(1);
  if (value.empty()) return "-";
  std::string word;
  for (unsigned char c : value) {
    char code[4] = {static_cast<char>(c)};
    if (c < ' ' || c == '"' || c == 127) std::snprintf(code, sizeof code, "%%%02X", c);
    word += code;
  }
  if (value.find(' ') == value.npos) return word;
  if (word.ends_with('\\')) word.replace(word.size() - 1, 1, "%5C");  // before a quote it may have a meaning
  return '"' + word + '"';
}

// The value of a row, as tables in files have it.
std::string MakeTableValue(std::string_view value) {
  while (!value.empty() && static_cast<unsigned char>(value.back()) <= ' ') value.remove_suffix(1);
  const bool looksLikeMore = value.starts_with(' ') || value.starts_with('#');
  std::string text;
  (looksLikeMore ? AppendInQuotes : AppendCsvText)(text, ReplaceAll(value, "\r\n", "\n"));
  return text;
}

bool IsNumber(std::string_view text) {
  return !text.empty() && IsAllDigits(text);
}

bool Rises(const std::string& before, const std::string& next) {
  if (!IsNumber(before) || !IsNumber(next)) return next != before;
  return std::pair(next.size(), std::string_view(next)) > std::pair(before.size(), std::string_view(before));
}

// "log" of "select id, url from log where id > ?". What else a query says may change between two updates.
std::string GetTable(const std::string& query) {
  std::istringstream words(query);
  std::string word;
  while (words >> word) {
    if (!EqualsIgnoreCase(word, "from")) continue;
    words >> word;
    return word;
  }
  return "";
}

// The rows that a query finds in a table of another program, as a table in a file has them. Profiles of earlier
// versions get a log in the W3C extended format, whose date is the first column with a date and time. With a "?" in the
// query an update asks for what is behind the last row that was stored; the query is repeated until no more rows come,
// so that it may ask for some at a time.
class ODBCLogSource : public LogSource {
 public:
  ODBCLogSource(ConfigNode* entry, ReadMode mode)
      : LogSource(entry, mode),
        server{GetNodeString(entry, "server.dsn"), std::string(OptionText(entry, "server.database_name")),
               std::string(OptionText(entry, "server.username")),
               DecryptIfEncrypted(OptionText(entry, "server.password"))},
        query(OptionText(entry, "query")),
        name("odbc://" + server.dataSource + "/" + server.database),
        lastRow{ComputeMD5HexOfString(name + "\n" + entry->GetName() + " " + GetTable(query)), "0"} {
    if (query.empty()) throw Error("$lang_messages.ERROR_ODBC_NO_QUERY", {name});
  }

  void ScanForMatches() override { matchedPathnames = {name}; }
  // Whether the database answers; it may be long until it is asked for rows.
  void Open() override {
    ScanForMatches();
    OdbcConnection attempt(server);
  }
  bool OpenNextFile() override;
  size_t ReadRaw(char* buffer, size_t size) override;

  bool IsComplete() const override { return isComplete; }
  std::string GetTypeName() const override { return name; }
  Memory GetMemory() const override {
    return connection->HasPlaceForValue() ? Memory::LastRow : Memory::KnownBeginning;
  }
  LastRow GetLastRow() const override { return lastRow; }

  std::string GetReadingMessage() override {
    return GetMessageText(ctx, "$lang_messages.MSG_READING_LOG_ODBC", {name});
  }
  std::string GetProgressLabel() override { return GetReadingMessage(); }

 private:
  void RunQuery();
  bool FetchRow();
  bool IsLogWanted() const;
  std::string ReadText(size_t column);
  std::string MakeHeading() const;
  std::string MakeRow();
  std::string MakeLogHeader() const;
  std::string MakeLogLine();

  const OdbcConnection::Server server;
  const std::string query;
  const std::string name;
  std::unique_ptr<OdbcConnection> connection;
  LastRow lastRow;  // that was handed out

  std::string line;        // that is not handed out yet, or not to its end
  std::string firstValue;  // of its row
  bool hasRows = false;    // since the query was run
  bool hasHeader = false;
  bool isComplete = true;
};

bool ODBCLogSource::OpenNextFile() {
  if (connection) return false;
  if (mode == ReadMode::New) {
    const auto& known = ctx.State<LogSourceState>().seenData.lastRows;
    auto found = known.find(lastRow.table);
    if (found == known.end()) found = known.find(ComputeMD5HexOfString(name + "\n" + query));  // of earlier versions
    if (found != known.end()) lastRow.value = found->second;
  }
  firstValue = lastRow.value;
  RunQuery();
  return true;
}

// Each time with a new connection: the old one may have ended while the rows were stored.
void ODBCLogSource::RunQuery() {
  DebugLine(Debug::LogSources, "Asking ", name, " for rows behind ", firstValue);
  connection = std::make_unique<OdbcConnection>(server);
  connection->Run(query, firstValue);
  hasRows = false;
}

// Makes the next row the current line. False after the last one.
bool ODBCLogSource::FetchRow() {
  while (!connection->FetchRow()) {
    if (!hasRows || !connection->HasPlaceForValue() || mode == ReadMode::Sample) return false;
    RunQuery();
  }
  hasRows = true;
  const std::string first = connection->ReadValue(0).value_or("");
  if (connection->HasPlaceForValue() && !Rises(firstValue, first)) {
    throw Error("$lang_messages.ERROR_ODBC_ORDER", {first, firstValue});
  }
  firstValue = first;
  const bool isLog = IsLogWanted();
  line = isLog ? MakeLogLine() : MakeRow();
  if (!std::exchange(hasHeader, true)) line.insert(0, isLog ? MakeLogHeader() : MakeHeading());
  return true;
}

bool ODBCLogSource::IsLogWanted() const {
  return profile && !profile->Prepared<LogOptions>().format.isCsv;
}

// A value can be read once.
std::string ODBCLogSource::ReadText(size_t column) {
  return column == 0 ? firstValue : connection->ReadValue(column).value_or("");
}

std::string ODBCLogSource::MakeHeading() const {
  std::string names;
  for (const OdbcConnection::Column& column : connection->GetColumns()) {
    names += (names.empty() ? "" : ",") + MakeTableValue(column.name);
  }
  return std::string(databaseTableMark) + "\n" + names + "\n";
}

std::string ODBCLogSource::MakeRow() {
  std::string row;
  for (size_t column = 0; column < connection->GetColumns().size(); column++) {
    row += (column == 0 ? "" : ",") + MakeTableValue(ReadText(column));
  }
  return row + "\n";
}

std::string ODBCLogSource::MakeLogHeader() const {
  std::string header = std::string(databaseTableMark) + "\n#Fields:";
  bool hasDate = false;
  for (const OdbcConnection::Column& column : connection->GetColumns()) {
    const bool isDate = column.IsDateTime() && !std::exchange(hasDate, true);
    header += isDate ? " date time" : " " + ReplaceAll(column.name, " ", "_");
  }
  return header + "\n";
}

std::string ODBCLogSource::MakeLogLine() {
  const std::vector<OdbcConnection::Column>& columns = connection->GetColumns();
  const size_t dateColumn = std::ranges::find_if(columns, &OdbcConnection::Column::IsDateTime) - columns.begin();
  std::string made;
  for (size_t column = 0; column < columns.size(); column++) {
    std::string value = ReadText(column);
    if (column == dateColumn) {  // "2024-03-05 10:20:30.123456"
      value.resize(std::min(value.find('.'), value.size()));
      made += value.empty() ? "- -" : value;
    } else {
      made += MakeWord(value);
    }
    made += ' ';
  }
  return made + "\n";
}

// Whole lines, so that all that was handed out can be processed.
size_t ODBCLogSource::ReadRaw(char* buffer, size_t size) {
  size_t done = 0;
  try {
    while (isComplete && (!line.empty() || FetchRow())) {
      if (done > 0 && line.size() > size - done) break;
      const size_t n = line.copy(buffer + done, size - done);
      line.erase(0, n);
      done += n;
      if (!line.empty()) break;
      lastRow.value = firstValue;
    }
  } catch (const ConnectionLost& lost) {
    isComplete = false;
    ReportWarning(ctx, "$lang_messages.MSG_LOG_FILE_BROKE_OFF", {name, GetErrorText(ctx, lost)});
  }
  return done;
}

}  // namespace

static const LogSourceType odbcType("odbc", [](ConfigNode* entry, ReadMode mode) {
  return std::unique_ptr<LogSource>(std::make_unique<ODBCLogSource>(entry, mode));
});
