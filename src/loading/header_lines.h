#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/regexp.h"

class ConfigNode;
class LogEntries;
class Profile;
class RunContext;
struct LogOptions;

// Whether the line tells something about those behind it: their columns or their date. `readsFormat`: the profile wants
// to know of header lines.
bool ConcernsLinesBehind(std::string_view line, bool readsFormat);

// Lines that tell about the log and are no entries: names of the columns, the date of the lines that follow, comments.
class HeaderLines {
 public:
  explicit HeaderLines(LogEntries& entries);

  void BeginFile(std::string_view pathname);
  // Whether the next line of the file is one of them. If so, what it says is done. `isNew`: no earlier run has read it.
  bool Read(std::string_view line, bool isNew = true);

 private:
  bool BeginsTable(std::string_view line);
  void DeriveFields(std::string_view line, const char* kind);
  std::vector<ConfigNode*> DetachColumnsOfSums();
  void ReportMissingColumns();
  bool ReadDashedDate(std::string_view line);
  bool MatchGlobalDateLine(std::string_view line);

  RunContext& ctx;
  LogEntries& entries;
  const LogOptions& options;
  // The expressions that find the date of a log without dates in its lines; not valid where the profile has none.
  Regexp globalDate;
  Regexp globalDateFilename;
  RegexpMatch match;
  uint64_t fileLines = 0;  // lines read from the current file
  std::string lastHeader;  // the header line that the log fields were last derived from
  // Headings that a table of the log has and the present one lacks, so that its rows are missing in the sums.
  std::vector<std::string> missingColumns;
};
