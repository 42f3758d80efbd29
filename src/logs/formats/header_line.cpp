/*
 * Turns the header line of a log into log fields and format options of a profile.
 * FindFormatLineKind tells the kind of a line from its first characters, and
 * DeriveFormatFromFieldsLine takes that kind to a row of the table, or passes a CSV heading on to
 * ReadTableHeading. A HeaderLine then reads the line once: it writes the date formats and
 * separators of the kind, skips to the names and takes them one by one from the front of `rest`,
 * counting columns from 1. The order matters, because single columns may replace formats that the
 * kind has set. IsW3cHeader and AddHeader keep the text of the headers that hold for later lines.
 */
#include "logs/formats/header_line.h"

#include <algorithm>
#include <string>

#include "base/debug_output.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "logs/entries/parse_trace.h"
#include "logs/formats/format_fields.h"
#include "logs/formats/known_columns.h"
#include "logs/formats/table_heading.h"

namespace {

using std::string_view;

struct LineKind {
  string_view name;
  const char* message;
  const char* dateFormat;
  const char* timeFormat;
  // "format=" has 7 characters, so the names begin at 7; "!!LOG_FORMAT" has 12, and one more
  // separates it from the names. W3C has 0 because SkipToNames works out its start from the
  // prefix.
  size_t namesStart;  // where the names of the columns begin
};
// The names have to match what FindFormatLineKind returns: DeriveFormatFromFieldsLine raises an
// internal error for a kind that has no row here. The CSV kinds need none, as they branch off
// before the search.
constexpr LineKind lineKinds[] = {
    {"WebSTAR", "$lang_messages.MSG_PARSING_LOG_FORMAT_LINE", "m/d/y", "hh:mm:ss", 13},
    {"Netscape", "$lang_messages.MSG_PARSING_FORMAT_LINE", "dd/mmm/yyyy:hh:mm:ss", "dd/mmm/yyyy:hh:mm:ss", 7},
    {"FW1NG", "$lang_messages.MSG_PARSING_FORMAT_LINE", "dmmmyyyy", "h:m:s", 0},
    {"W3C", "$lang_messages.MSG_PARSING_FIELDS_LINE", "auto", "h:m:s", 0},
    {"FW1", "$lang_messages.MSG_PARSING_FW1_FORMAT_LINE", "dmmmyyyy", "auto", 0},
};

constexpr string_view fieldsPrefix = "#Fields:";
constexpr string_view datePrefix = "# Date\tTime";
constexpr string_view quotedColumns = "\" \"";

// Of any log but a table.
class HeaderLine {
 public:
  HeaderLine(FormatFields& fields, string_view line, const LineKind& kind)
      : ctx(fields.ctx),
        fields(fields),
        format(fields.profile->GetSubnodeByPath("log.format", IfMissing::Create)),
        line(line),
        kind(kind) {}

  // The separators must be known before the first name is taken, and the formats of the kind must
  // be set before the columns, whose own formats win.
  void Read(bool hasDate) {
    SetDateTimeFormats(kind.dateFormat, kind.timeFormat);
    SetSeparators();
    if (hasDate) fields.AddLogField("date", "date", dateLayout);
    SkipToNames();
    int column = 1;
    while (!rest.empty()) {
      const string_view name = TakeName();
      // The column number stays as it is, so that both halves share it: "[DATE TIME]" in column 1
      // gives "date" subindex 1 and "time" subindex 2 of column 1.
      if (EqualsIgnoreCase(name, "[DATE")) {
        // The column goes on with "TIME]".
        LogFieldLayout layout = dateLayout;
        layout.index = column;
        layout.subindex = 1;
        fields.AddLogField("date", "date", layout);
        continue;
      }
      AddColumn(name, column);
      column++;
      // One name stands for two columns here: with localtime in column 4, the time zone is column
      // 5 and the next name gets 6.
      if (IsNamed("localtime|x-localtime", name)) Add("timezone", "flat", {}, column++);
    }
    if (GetNodeString(format, "field_separator") == quotedColumns) SetNodeString(format, "field_separator", " ");
  }

 private:
  void SetDateTimeFormats(const char* dateFormat, const char* timeFormat) {
    // Which number of a date is the day, no header says: the whole log has told it when the profile was made.
    const string_view known = OptionText(format, "date_format");
    const bool hasOrder = known.starts_with("d/m/") || known == "y/m/d";
    // A null format leaves the option as it is, and "auto" does not replace a known order. With
    // "d/m/y" in the profile, the "auto" of W3C changes nothing, while "m/d/y" of WebSTAR still
    // overwrites it.
    if (dateFormat && !(hasOrder && string_view(dateFormat) == "auto"))
      SetNodeString(format, "date_format", dateFormat);
    if (timeFormat) SetNodeString(format, "time_format", timeFormat);
  }

  // Settles two separators: the option "field_separator" is for the lines of the log,
  // `nameSeparator` for the names in the header. They differ where a header is written in another
  // way than its log.
  void SetSeparators() {
    string_view separator = OptionText(format, "field_separator");
    if (kind.name == "WebSTAR") {
      separator = "\t";
      nameSeparator = " ";
    } else if (kind.name == "FW1NG") {
      separator = quotedColumns;
    } else if (kind.name == "FW1") {
      // The character behind "num" is the separator: "num;date;time" gives ";". The limit keeps
      // substr from throwing on a line shorter than that.
      separator = line.substr(std::min<size_t>(3, line.size()), 1);
    } else if (kind.name == "W3C") {
      auto tabs = std::count(line.begin(), line.end(), '\t');
      auto blanks = std::count(line.begin(), line.end(), ' ');
      // A tab that the profile already has stays. Otherwise the header decides: no tabs give an
      // empty separator, fewer tabs than blanks give a blank, and the rest gives a tab.
      if (separator != "\t") separator = tabs == 0 ? "" : tabs < blanks ? " " : "\t";
      // "#Fields:", a tab and then "date time c-ip cs-uri" has one tab and three blanks: the names
      // are split at blanks, but the values at tabs.
      if (blanks > 2 && tabs == 1) {
        nameSeparator = " ";
        separator = "\t";
      }
      SetNodeBool(format, "quotes_may_be_text", true);
    }
    // Written for other kinds too, which clears a value left from an earlier header. It has to
    // come before the names are read, since AddCommonLogFormat may turn it on again.
    SetNodeBool(format, "common_log_format", kind.name == "Netscape");
    // "[10/Oct/2023:13:55:36 -0700]" is one column.
    if (kind.name == "Netscape") SetNodeBool(format, "treat_brackets_as_quotes", true);
    if (nameSeparator.empty()) nameSeparator = separator;
    SetNodeString(format, "field_separator", std::string(separator));
  }

  void SkipToNames() {
    rest = line.substr(std::min(kind.namesStart, line.size()));
    if (kind.name == "W3C") {
      bool isFieldsLine = line.starts_with(fieldsPrefix);
      // A line without "#Fields:" gets here with "# Date" and a tab at its front, so dropping two
      // characters leaves "Date" as the first name.
      rest = line.substr(isFieldsLine ? fieldsPrefix.size() : 2);
      // A blank behind the colon changes the time format from "h:m:s" of the table to "hh:mm:ss";
      // a known column further on may still replace it.
      if (isFieldsLine && rest.starts_with(' ')) SetDateTimeFormats(nullptr, "hh:mm:ss");
    }
    // When nothing but separators is left, the search gives npos, the limit turns that into the
    // whole length, and Read finds no names.
    rest.remove_prefix(std::min(rest.find_first_not_of(kind.name == "W3C" ? " \t" : " "), rest.size()));
  }

  // With an empty `nameSeparator`, names end at a blank while the rest still has one, else at a
  // tab, and further white space is skipped. With a fixed separator, two in a row give an empty
  // name that still takes up a column: in "a;;b", b is column 3.
  string_view TakeName() {
    string_view separator = nameSeparator;
    if (separator.empty()) separator = rest.find(' ') != rest.npos ? " " : "\t";
    size_t end = rest.find(separator);
    string_view name = rest.substr(0, end);
    rest.remove_prefix(end == rest.npos ? rest.size() : end + separator.size());
    if (nameSeparator.empty()) rest.remove_prefix(std::min(rest.find_first_not_of(" \t"), rest.size()));
    return StripQuotes(name);
  }

  void AddColumn(string_view name, int column) {
    if (IsNamed("COMMON_LOG_FORMAT|CLF", name)) return AddCommonLogFormat();
    if (const RequestColumn* request = FindRequestColumn(name)) {
      for (const auto& field : request->fields) Add(field.name, field.type, field.layout, column);
    } else if (const KnownColumn* known = FindKnownColumn(name)) {
      SetDateTimeFormats(known->dateFormat, known->timeFormat);
      Add(known->field ? known->field : name, known->type, known->layout, column);
    } else {
      // An unknown name becomes a text field without its quotes and percent signs: "%foo%" gives
      // "foo". Where nothing or "-" remains, no field is added, but Read counts the column all the
      // same.
      std::string cleaned(name);
      std::erase_if(cleaned, [](char c) { return c == '"' || c == '%' || c == '\''; });
      if (!cleaned.empty() && cleaned != "-") Add(cleaned, "flat", textLayout, column);
    }
  }

  void Add(string_view name, const char* type, LogFieldLayout layout, int column) {
    layout.index = column;
    fields.AddLogField(name, type, layout);
    TraceMessage(ctx, Debug::Parsing, "$lang_messages.MSG_SET_FIELD",
                 {name, std::to_string(column), std::to_string(layout.subindex)});
  }

  void AddCommonLogFormat() {
    TraceMessage(ctx, Debug::Parsing, "$lang_messages.MSG_DETECTED_COMMON_LOG_FORMAT");
    SetDateTimeFormats("dd/mmm/yyyy:hh:mm:ss", "dd/mmm/yyyy:hh:mm:ss");
    // Without this the blank before the time zone would split the date, and the columns from 5 on
    // would be off by one.
    SetNodeBool(format, "treat_brackets_as_quotes", true);
    SetNodeBool(format, "common_log_format", true);
    SetNodeString(format, "field_separator", "");
    Add("hostname", "host", {.hierarchyDividers = "."}, 1);
    Add("server domain", "flat", {}, 2);
    Add("authenticated user", "flat", {}, 3);
    Add("date_time", "date_time", {.subindex = 1, .leftToRight = true, .leadingDivider = true}, 4);
    // Column 5 is the whole request; subindex 1, 2 and 3 pick the operation, the page and the
    // protocol out of it.
    Add("operation", "flat", {.subindex = 1}, 5);
    LogFieldLayout page = pageLayout;
    page.subindex = 2;
    Add("page", "page", page, 5);
    Add("protocol", "flat", {.subindex = 3}, 5);
    Add("server response", "response", {}, 6);
    Add("size", "size", sizeLayout, 7);
  }

  RunContext& ctx;
  FormatFields& fields;
  ConfigNode* format;
  string_view line;
  const LineKind& kind;
  string_view nameSeparator;  // between the names; empty: white space
  string_view rest;           // what has not been read yet
};

// Kept beside the database, so that one can see what its columns were read from.
void RecordFormatLine(RunContext& ctx, string_view line) {
  sstring directory = std::string(OptionText(ctx.processState.volatileNode, "database_directory"));
  // The file name is appended as it is, so the directory has to end with a path separator. Nothing
  // is written while the directory does not exist.
  if (IsDirectory(directory)) WriteStringToFile(line, directory + "last_format_line.txt");
}

}  // namespace

// Wider than the W3C kind of FindFormatLineKind: lines that tell just a date count here, but have
// no columns to derive.
bool IsW3cHeader(std::string_view line) {
  return line.starts_with(fieldsPrefix) || line.starts_with(datePrefix) || line.starts_with("#Date: ") ||
         line.starts_with("#Start-Date:\t");
}

void AddHeader(std::string& headers, std::string_view line) {
  // The word includes the blank, tab or colon that ends it, so "#Date:" does not take away a line
  // that begins with "#DateFormat:". A line without one of these is its own word.
  const std::string_view word = line.substr(0, std::min(line.find_first_of(" \t:"), line.size() - 1) + 1);
  for (size_t at = 0; at < headers.size();) {
    // Relies on each kept line ending with a line end, which the append below provides. Without it
    // `next` would be 0 and the search would start over.
    const size_t next = headers.find('\n', at) + 1;
    if (std::string_view(headers).substr(at).starts_with(word)) {
      headers.erase(at, next - at);
    } else {
      at = next;
    }
  }
  headers.append(line).append("\n");
}

const char* FindFormatLineKind(string_view line, LinePlace place) {
  constexpr string_view dateAndTime = "\"Date\",\"Time\"";
  if (place == LinePlace::BeginsTable) return "CSV";
  // Inside a table just a repeated heading counts, and it goes on to the '"' case below.
  if (place == LinePlace::InTable && !line.starts_with(dateAndTime)) return nullptr;
  // Asked for every line of a log: most are none by their first character.
  switch (line.empty() ? '\0' : line[0]) {
    case '#':
      if (line.starts_with(fieldsPrefix) || line.starts_with(datePrefix)) return "W3C";
      break;
    case '!':
      if (line.starts_with("!!LOG_FORMAT")) return "WebSTAR";
      break;
    case 'f':
      if (line.starts_with("format=")) return "Netscape";
      break;
    case 'n':
      if (line.starts_with("num;") || line.starts_with("num\xf2")) return "FW1";
      break;
    case '"':
      if (line.starts_with("\"Number\" ")) return "FW1NG";
      if (line.starts_with(dateAndTime)) return "CSV";
      break;
  }
  return nullptr;
}

void DeriveFormatFromFieldsLine(FormatFields& fields, string_view line, string_view kindName, bool hasDate) {
  if (kindName == "CSV" || kindName == "CSV GENERIC") return ReadTableHeading(fields, line, hasDate);
  const LineKind* kind = std::ranges::find(lineKinds, kindName, &LineKind::name);
  if (kind == std::end(lineKinds)) throw InternalError();

  if (kind->name == "W3C") {
    // Other lines with "#", such as "#Version: 1.0", name no columns and leave the profile
    // untouched.
    if (!line.starts_with(fieldsPrefix) && !line.starts_with(datePrefix)) return;
    RecordFormatLine(fields.ctx, line);
  }
  TraceMessage(fields.ctx, Debug::Parsing, kind->message);
  DebugLine(Debug::Parsing, line);
  HeaderLine(fields, line, *kind).Read(hasDate);
}
