/*
 * Recognizes the lines of a log that name its columns, and turns the names into log fields and
 * settings of the format. FindFormatLineKind tells the kind of a line; DeriveFormatFromFieldsLine
 * looks that kind up and lets a HeaderLine read the line once from left to right. Separators have
 * to be set before the first name is cut, since names and values may be divided differently. A
 * name is then matched against fixed lists or, in tables, against what the profile knows from the
 * values, and goes to FormatFields with its column number. AddColumnsByName uses the same reader
 * for a table header, but sets no date or time format.
 */
#include "logs/formats/format_lines.h"

#include <algorithm>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "base/charsets.h"
#include "base/debug_output.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "logs/entries/parse_trace.h"
#include "logs/entries/quoted_values.h"
#include "logs/entries/text_arena.h"
#include "logs/formats/format_fields.h"

namespace {

using std::string_view;

struct LineKind {
  string_view name;
  const char* message;
  const char* dateFormat;  // null: unchanged
  const char* timeFormat;
  size_t namesStart;  // where the names of the columns begin
};
// The names have to agree with what FindFormatLineKind returns. The 13 is the 12 characters of
// "!!LOG_FORMAT" and the one behind them, the 7 is the length of "format=". For W3C the start
// depends on the prefix, so SkipToNames works it out.
constexpr LineKind lineKinds[] = {
    {"WebSTAR", "$lang_messages.MSG_PARSING_LOG_FORMAT_LINE", "m/d/y", "hh:mm:ss", 13},
    {"Netscape", "$lang_messages.MSG_PARSING_FORMAT_LINE", "dd/mmm/yyyy:hh:mm:ss", "dd/mmm/yyyy:hh:mm:ss", 7},
    {"FW1NG", "$lang_messages.MSG_PARSING_FORMAT_LINE", "dmmmyyyy", "h:m:s", 0},
    {"W3C", "$lang_messages.MSG_PARSING_FIELDS_LINE", "auto", "h:m:s", 0},
    {"FW1", "$lang_messages.MSG_PARSING_FW1_FORMAT_LINE", "dmmmyyyy", "auto", 0},
    {"CSV", "$lang_messages.MSG_PARSING_CSV_FORMAT_LINE", nullptr, nullptr, 0},
    {"CSV GENERIC", "$lang_messages.MSG_PARSING_CSV_FORMAT_LINE", nullptr, nullptr, 0},
};

constexpr string_view fieldsPrefix = "#Fields:";
constexpr string_view datePrefix = "# Date\tTime";
// Cutting at quote, blank, quote keeps a name together that has blanks of its own.
constexpr string_view quotedColumns = "\" \"";

// What a column becomes. Names are separated by "|" and compared without regard to case.
struct Column {
  string_view names;
  const char* type;
  LogFieldLayout layout;
  const char* field = nullptr;       // the name of the field, where it is not the column's
  const char* dateFormat = nullptr;  // of the whole log, when it has this column
  const char* timeFormat = nullptr;
};
constexpr LogFieldLayout flat{.leftToRight = true};
constexpr LogFieldLayout dateLayout{.hierarchyDividers = "/", .leftToRight = true};
constexpr LogFieldLayout timeLayout{.hierarchyDividers = ":", .leftToRight = true, .caseSensitive = true};
constexpr LogFieldLayout caseSensitive{.caseSensitive = true};

constexpr const char* epoch = "seconds_since_jan1_1970";
// Searched from the top, and the first row with the name decides. Without `field` the log field is
// called like the column: "cs-uri-stem" becomes cs_uri_stem of type "page", while "cs(Referer)"
// becomes referrer.
constexpr Column columns[] = {
    {"date", "date", dateLayout},
    {"time", "time", timeLayout},
    {"date-local", "date", dateLayout, "date", "auto", "auto"},
    {"time-local", "time", timeLayout, "time", "auto", "auto"},
    {"x-timestamp|timestamp|date-time", "date_time", {}, "date_time", epoch, epoch},
    {"datetime|date time|date/time|date_time", "date_time", {}, "date_time"},
    {"x-event-datetime", "date_time", {}, "date_time", "yyyy/mm/dd hh:mm:ss", "yyyy/mm/dd hh:mm:ss"},
    {"localtime|x-localtime", "date_time", {}, "date_time", "dd/mmm/yyyy:hh:mm:ss", "dd/mmm/yyyy:hh:mm:ss"},
    {"endtime", "date_time", {.subindex = 1}, "date_time", "mm/dd/yyyy:hh:mm:ss", "mm/dd/yyyy:hh:mm:ss"},
    {"[%SYSDATE%]", "date_time", {.subindex = 1, .leftToRight = true, .leadingDivider = true}, "date_time"},
    {"TIME]", "time", {.subindex = 2, .hierarchyDividers = ":", .leftToRight = true}, "time"},
    {"URL|cs-uri|cs-uri-path|target|cs-uri-stem", "page", pageLayout},
    {"c-ip|c-dns|%Ses->client.ip%|hostname", "host", {.hierarchyDividers = "."}},
    {"cs-status|sc-status|c-status", "response", {}},
    {"%Req->srvhdrs.clf-status%", "response", caseSensitive},
    {"cs-username|cs-method|s-operation|cs-version|cs-protocol", "flat", {}},
    {"sc-bytes|x-bytes-received|BYTES_SENT|BYTES|len|Acct-Output-Octets|total-bytes|%Req->vars.p2c-cl%|"
     "%Req->srvhdrs.content-length%|filesize",
     "size", caseSensitive},
    {"cs(User-Agent)|c-agent|agent|%Req->headers.user-agent%|browser", "agent", {}},
    {"cs(Referer)|cs(Referrer)|cs-referred|cs-referer|referrer|referer|%Req->headers.referer%", "referrer", dateLayout,
     "referrer"},
};

// Columns that hold a request: "GET /index.html HTTP/1.1".
struct RequestColumn {
  string_view name;
  const char* fields[3];
  LogFieldLayout page;
};
// Each row gives three fields that share one column and differ in the word they take from it.
constexpr RequestColumn requestColumns[] = {
    {"%Req->reqpb.clf-request%", {"operation", "page", "protocol"}, pageLayout},
    {"%Req->reqpb.proxy-request%", {"operation", "page", "protocol"}, dateLayout},
    {"x-request-line", {"cs_method", "cs_uri", "cs_version"}, pageLayout},
};

bool IsNamed(string_view names, string_view name) {
  // Each turn cuts one name off the list. The last one has no "|" behind it, so both positions are
  // capped at the size: removing a prefix longer than the view is undefined.
  while (!names.empty()) {
    size_t end = std::min(names.find('|'), names.size());
    if (EqualsIgnoreCase(names.substr(0, end), name)) return true;
    names.remove_prefix(std::min(end + 1, names.size()));
  }
  return false;
}

bool HoldsDates(string_view type) {
  return type == "time" || type.starts_with("date");
}

// How often the separator stands outside quotes.
size_t CountSeparators(string_view line, string_view separator) {
  size_t count = 0;
  bool isQuoted = false;
  // An empty separator would match at every place, so it counts as 0. A quote flips the state and
  // a doubled one flips it back: a,"b,c",d has 2 commas, not 3.
  for (size_t at = 0; at < line.size() && !separator.empty(); at++) {
    isQuoted = isQuoted != (line[at] == '"');
    if (!isQuoted && line.substr(at).starts_with(separator)) count++;
  }
  return count;
}

using Names = std::set<std::string, std::less<>>;

// Keeps views of the line and references to the fields and the kind, so it must not outlive them.
// Reading uses up the line and the sets of names, which makes each object good for one pass.
class HeaderLine {
 public:
  HeaderLine(FormatFields& fields, string_view line, const LineKind& kind, bool hasDate)
      : ctx(fields.ctx),
        fields(fields),
        format(fields.profile->GetSubnodeByPath("log.format", IfMissing::Create)),
        line(line),
        kind(kind),
        isTable(kind.name.starts_with("CSV")),
        valuesTell(isTable && format->FindSubnode("date_column") && format->FindSubnode("time_column")),
        lacksFirstName(isTable && OptionBool(format, "first_column_lacks_name", false)),
        hasDate(hasDate) {
    if (isTable) FindCountingFields();
    // These are for the column that was found to have the date.
    if (valuesTell) names = {"date", "time", "date_time", "day_of_week", "hour_of_day"};
  }

  void Read() {
    // The formats of the kind go first, because SkipToNames and single columns may replace them
    // with more exact ones.
    SetDateTimeFormats(kind.dateFormat, kind.timeFormat);
    SetSeparators();
    // The date stood in an earlier line, so its field is written with index 0: no column of this
    // line feeds it.
    if (hasDate) fields.AddLogField("date", "date", dateLayout);
    SkipToNames();
    int column = 1;
    while (HasName()) {
      string_view name = TakeName();
      if (!valuesTell && EqualsIgnoreCase(name, "[DATE")) {
        // The column goes on with "TIME]".
        LogFieldLayout layout = dateLayout;
        layout.index = column;
        layout.subindex = 1;
        fields.AddLogField("date", "date", layout);
        // The column number stays as it is, so that "TIME]" lands in the same column as its second
        // word.
        continue;
      }
      AddColumn(name, column);
      column++;
      // The values have the zone in a column of its own that the header does not name. With
      // "localtime" in column 3, timezone gets 4 and the next name 5; without this every later
      // field would read its left neighbour.
      if (!valuesTell && IsNamed("localtime|x-localtime", name)) Add("timezone", "flat", {}, column++);
    }
    // Quote, blank, quote served to cut the names; the values are to be divided at the blank
    // alone.
    if (FieldSeparator() == quotedColumns) SetNodeString(format, "field_separator", " ");
    // Tables often call a date and time "Time".
    if (isTable && !valuesTell && timeColumn != 0 && !hasDate) Add("date_time", "date_time", {}, timeColumn);
  }

  // Gives typed fields only to columns that FindTypedColumn knows. Dates and times come out
  // "flat", as their names alone do not settle their form. PlainNameOf names the columns as
  // AddColumnByValues will later look for them.
  void AddColumnsByName() {
    SetSeparators();
    SkipToNames();
    for (int column = 1; HasName(); column++) {
      const string_view heading = TakeName();
      const std::string name = PlainNameOf(heading, column);
      const Column* known = FindTypedColumn(heading);
      LogFieldLayout layout = known ? known->layout : flat;
      layout.index = column;
      fields.AddLogField(known && known->field ? known->field : name, known ? known->type : "flat", layout);
    }
  }

 private:
  // The filters of the format set these: a column that is called like one gets another name.
  void FindCountingFields() {
    // Two sources: numerical fields that say they need no log field, and log fields of type
    // "integer" that no column feeds. A number without the option counts as needing one and is
    // left out.
    if (ConfigNode* numbers = fields.profile->GetSubnodeByPath("database.numerical_fields")) {
      for (ConfigNode* number : numbers->Subnodes()) {
        if (!OptionBool(number, "requires_log_field", true)) countingFields.insert(number->GetName());
      }
    }
    for (ConfigNode* field : fields.profile->GetSubnodeByPath("log.fields", IfMissing::Create)->Subnodes()) {
      const bool hasColumn = OptionInt(field, "index", 0) != 0;
      if (OptionText(field, "type") == "integer" && !hasColumn) countingFields.insert(field->GetName());
    }
  }

  string_view FieldSeparator() { return GetNodeString(format, "field_separator"); }

  void SetDateTimeFormats(const char* dateFormat, const char* timeFormat) {
    // Which number of a date is the day, no header says: the whole log has told it when the profile was made.
    const string_view known = OptionText(format, "date_format");
    const bool hasOrder = known.starts_with("d/m/") || known == "y/m/d";
    // Only "auto" gives way to a known order of day and month. A definite format is written in any
    // case, and null leaves the setting alone.
    if (dateFormat && !(hasOrder && string_view(dateFormat) == "auto"))
      SetNodeString(format, "date_format", dateFormat);
    if (timeFormat) SetNodeString(format, "time_format", timeFormat);
  }

  void SetSeparators() {
    string_view separator = OptionText(format, "field_separator");
    if (kind.name == "WebSTAR") {
      // The names are divided by blanks although the values have tabs between them, hence two
      // separators.
      separator = "\t";
      nameSeparator = " ";
    } else if (kind.name == "FW1NG") {
      separator = quotedColumns;
    } else if (kind.name == "FW1") {
      // The character behind "num" is the separator, so "num;date;time" gives ";". The cap keeps
      // substr from throwing on a line shorter than that.
      separator = line.substr(std::min<size_t>(3, line.size()), 1);
    } else if (isTable) {
      // The one of the profile may be anything, and lines such as "#Fields:" leave none; tables of other origin show
      // theirs by its number.
      if (separator.empty()) separator = ",";
      // Only a strictly higher count wins, so on a tie the separator of the profile stays. In
      // "a,b";c;d the comma counts 0 and the semicolon 2.
      for (string_view other : {",", ";", "\t", "|"}) {
        if (CountSeparators(line, other) > CountSeparators(line, separator)) separator = other;
      }
      SetNodeBool(format, "treat_brackets_as_quotes", false);
    } else if (kind.name == "W3C") {
      auto tabs = std::count(line.begin(), line.end(), '\t');
      auto blanks = std::count(line.begin(), line.end(), ' ');
      // A tab already set is kept. Otherwise a line without tabs leaves the separator empty, which
      // stands for white space, and a mixed line takes whichever is more frequent, the tab on a
      // tie.
      if (separator != "\t") separator = tabs == 0 ? "" : tabs < blanks ? " " : "\t";
      // One tab among several blanks divides the prefix from the names, not the names: "#Fields:"
      // followed by a tab and "date time c-ip sc-status" has 3 blanks and 1 tab.
      if (blanks > 2 && tabs == 1) {
        nameSeparator = " ";
        separator = "\t";
      }
      SetNodeBool(format, "quotes_may_be_text", true);
    }
    // Written for every kind, so that a profile loses the mark when another kind of line follows.
    // AddCommonLogFormat may set it again later, while the names are read.
    SetNodeBool(format, "common_log_format", kind.name == "Netscape");
    // "[10/Oct/2023:13:55:36 -0700]" is one column.
    if (kind.name == "Netscape") SetNodeBool(format, "treat_brackets_as_quotes", true);
    // Still empty if the values are divided by white space; TakeName then decides at each name.
    if (nameSeparator.empty()) nameSeparator = separator;
    SetNodeString(format, "field_separator", std::string(separator));
  }

  void SkipToNames() {
    rest = line.substr(std::min(kind.namesStart, line.size()));
    if (kind.name == "W3C") {
      bool isFieldsLine = line.starts_with(fieldsPrefix);
      // The 2 skips "# " in front of "Date". It cannot run past the end, because
      // DeriveFormatFromFieldsLine lets only lines with one of the two prefixes through.
      rest = line.substr(isFieldsLine ? fieldsPrefix.size() : 2);
      if (isFieldsLine && rest.starts_with(' ')) SetDateTimeFormats(nullptr, "hh:mm:ss");
    }
    // Tabs are skipped for W3C alone. In a table divided by tabs, a leading one means that the
    // first column has an empty name, and dropping it would shift all columns.
    rest.remove_prefix(std::min(rest.find_first_not_of(kind.name == "W3C" ? " \t" : " "), rest.size()));
  }

  // Cut as the values below it are.
  string_view TakeNameOfTable() {
    const QuotedValues quotes{nameSeparator, false};
    const QuotedValues::Value name = quotes.Read(rest, 0);
    // Tells HasName that "a,b," has a third, empty name although nothing is left to read. Reading
    // that empty rest clears the mark again, which ends the loop.
    isBehindSeparator = rest.substr(0, name.next).ends_with(nameSeparator);
    rest.remove_prefix(name.next);
    texts.Clear();
    // Copied into the member because the view returned below has to stay valid until the next name
    // is taken; callers must not keep it longer. Line breaks within a quoted heading become blanks
    // in this copy.
    nameOfTable = name.hasEscapes ? quotes.Unescape(name.text, texts) : name.text;
    std::ranges::replace_if(
        nameOfTable, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    return TrimLeadingWhitespace(TrimTrailingWhitespace(nameOfTable));
  }

  // Behind the last separator of a table there is a column, too.
  bool HasName() const { return !rest.empty() || isBehindSeparator; }

  string_view TakeName() {
    // Yields one empty name without touching the line, so the first name that is written there
    // goes to column 2.
    if (std::exchange(lacksFirstName, false)) return "";
    if (isTable) return TakeNameOfTable();
    string_view separator = nameSeparator;
    // Decided anew for each name: a blank as long as the rest has one, then the tab.
    if (separator.empty()) separator = rest.find(' ') != rest.npos ? " " : "\t";
    size_t end = rest.find(separator);
    string_view name = rest.substr(0, end);
    rest.remove_prefix(end == rest.npos ? rest.size() : end + separator.size());
    // With white space as separator a run counts as one. With a fixed separator two in a row leave
    // an empty name, which still uses up a column number.
    if (nameSeparator.empty()) rest.remove_prefix(std::min(rest.find_first_not_of(" \t"), rest.size()));
    return StripQuotes(name);
  }

  void AddColumn(string_view name, int column) {
    // This single name stands for a whole line of seven columns. It and the requests are tested
    // first, as they give several fields; after that, what the profile knows from the values goes
    // before the lists of names.
    if (!valuesTell && IsNamed("COMMON_LOG_FORMAT|CLF", name)) return AddCommonLogFormat();
    for (const RequestColumn& request : requestColumns) {
      if (EqualsIgnoreCase(request.name, name)) return AddRequest(request, column);
    }
    if (valuesTell) return AddColumnByValues(name, column);
    // In tables the values may tell what the name does not.
    if (IsColumnOf("time_column", name)) return AddTimeColumn(column);
    if (IsColumnOf("date_column", name)) return AddDateColumn(column);
    for (const Column& known : columns) {
      if (!IsNamed(known.names, name)) continue;
      // In tables of any origin a "timestamp" may be anything.
      if (!isTable) SetDateTimeFormats(known.dateFormat, known.timeFormat);
      // Remembered for the end of Read: if no date turns up in a table, date_time is added on the
      // same column and takes it from this field. A column found through "time_column" does not
      // come here and stays a time.
      if (string_view(known.type) == "time") timeColumn = column;
      if (string_view(known.type).starts_with("date")) hasDate = true;
      return Add(known.field ? known.field : name, known.type, known.layout, column);
    }
    AddText(name, column);
  }

  // Empty where the column has none.
  static std::string CleanHeading(string_view heading) {
    std::string cleaned(heading);
    std::erase_if(cleaned, [](char c) { return c == '"' || c == '%' || c == '\''; });
    // A heading of "-", or one made of quotes and percent signs alone, counts as none; "%Sent%"
    // becomes "Sent".
    return cleaned == "-" ? "" : cleaned;
  }

  void AddText(string_view name, int column) {
    std::string heading = CleanHeading(name);
    const bool isKept = valuesTell && fields.profile->HasSubnode("log.fields." + NameOfUnnamed(column));
    // MakeLogFieldName turns "column 4" into column_4, the very field that was found. Without such
    // a field the column is passed over, though Read still counts it.
    if (heading.empty() && isKept) heading = "column " + std::to_string(column);
    if (!heading.empty()) Add(heading, "flat", flat, column);
  }

  // As the values of the first lines have told when the profile was made.
  void AddColumnByValues(string_view heading, int column) {
    // To be called once for each column, from left to right: it notes the name, and a second call
    // would return the next number.
    const std::string name = PlainNameOf(heading, column);
    if (name == OptionText(format, "time_column")) return AddTimeColumn(column);
    if (name == OptionText(format, "date_column")) return AddDateColumn(column);
    if (const Column* known = FindTypedColumn(heading)) {
      const std::string field = known->field ? known->field : name;
      // The name alone does not make a typed column. If the profile has the field "size" as
      // "flat", or not at all, a column "Size" goes on as text.
      if (OptionText(fields.profile, "log.fields." + field + ".type", "flat") != "flat") {
        return Add(field, known->type, known->layout, column, heading);
      }
    }
    AddText(heading, column);
  }

  // A column whose values have a form of their own. Null also for dates and times.
  static const Column* FindTypedColumn(string_view heading) {
    const auto fits = [&](const Column& column) {
      // Rows with dates are left out because their columns are found by the options of the format.
      return IsNamed(column.names, heading) && string_view(column.type) != "flat" && !HoldsDates(column.type);
    };
    const Column* found = std::ranges::find_if(columns, fits);
    return found == std::end(columns) ? nullptr : found;
  }

  bool IsColumnOf(const char* option, string_view name) {
    const string_view field = isTable ? OptionText(format, option) : string_view();
    return !field.empty() && field == NameOf(name);
  }

  void AddTimeColumn(int column) { Add("time", "time", timeLayout, column); }

  void AddDateColumn(int column) {
    hasDate = true;
    // Without a separate time column the date column holds both, so it feeds date_time instead of
    // date.
    if (OptionText(format, "time_column").empty()) {
      Add("date_time", "date_time", {}, column);
    } else {
      Add("date", "date", dateLayout, column);
    }
  }

  void Add(string_view name, const char* type, LogFieldLayout layout, int column, string_view heading = {}) {
    // The layout came by value, so the index goes into a copy and the shared constants stay as
    // they are.
    layout.index = column;
    if (isTable) {
      AddColumnOfTable(name, heading.empty() ? name : heading, type, layout);
    } else {
      fields.AddLogField(name, type, layout);
    }
    TraceMessage(ctx, Debug::Parsing, "$lang_messages.MSG_SET_FIELD",
                 {name, std::to_string(column), std::to_string(layout.subindex)});
  }

  // Names that come out alike are numbered.
  static std::string Number(Names& known, const std::string& text, const char* divider) {
    std::string numbered = text;
    // The outcome is noted as well, so three columns "Total" give total, total_2 and total_3, and
    // a number that is already in use is passed over.
    for (int copy = 2; !known.insert(numbered).second; copy++) numbered = text + divider + std::to_string(copy);
    return numbered;
  }

  // Of a heading in Latin-1 earlier versions took the bytes as they are: profiles that have such a field keep it.
  std::string NameOf(string_view heading) {
    // Each byte outside ASCII becomes one "_", so the encoding shows in the name: "Größe" gives
    // gr__e from Latin-1 and gr____e from UTF-8. Hence both forms have to be tried.
    const std::string ofBytes = MakeLogFieldName(heading);
    if (fields.profile->HasSubnode("log.fields." + ofBytes)) return ofBytes;
    std::string converted;
    return MakeLogFieldName(ToUTF8(heading, converted));
  }

  // The name that a column has in the options of the format. Those without a heading had another one in earlier
  // versions.
  std::string PlainNameOf(string_view heading, int column) {
    // Numbered before the heading is looked at, so that columns without one also advance the
    // count: empty_field, then empty_field_2.
    const std::string name = Number(plainNames, NameOf(heading), "_");
    const bool isNoted = name == OptionText(format, "date_column") || name == OptionText(format, "time_column");
    // If the options name such a column, that name is kept, or AddColumnByValues would no longer
    // find its date or time.
    return CleanHeading(heading).empty() && !isNoted ? NameOfUnnamed(column) : name;
  }

  // Its columns may be called anything.
  void AddColumnOfTable(string_view givenName, string_view heading, const char* type, const LogFieldLayout& layout) {
    std::string converted;
    const std::string name = NameOf(givenName);
    // Marking name and heading as used makes Number pass over them: a column called like the
    // counting field "hits" becomes hits_2, and the filters keep their field.
    if (countingFields.contains(name)) {
      names.insert(name);
      headings.emplace(heading);
    }
    // The names of dates were reserved in the constructor. The real date column takes "date"
    // regardless, while another column headed "Date" becomes date_2.
    const std::string own = valuesTell && HoldsDates(type) ? name : Number(names, name, "_");
    // A numbered copy is always "flat", since the type belongs to the column that came first.
    // Headings are numbered separately: two that differ may still share one name.
    const bool isCopy = own != name;
    fields.AddLogField(own, isCopy ? "flat" : type, layout,
                       Number(headings, std::string(ToUTF8(heading, converted)), " "));
  }

  void AddRequest(const RequestColumn& request, int column) {
    LogFieldLayout page = request.page;
    page.subindex = 2;
    // With pageLayout the page becomes case sensitive; the proxy request, whose layout has no
    // leading divider, does not.
    page.caseSensitive = page.leadingDivider;
    Add(request.fields[0], "flat", {.subindex = 1}, column);
    Add(request.fields[1], "page", page, column);
    Add(request.fields[2], "flat", {.subindex = 3}, column);
  }

  void AddCommonLogFormat() {
    TraceMessage(ctx, Debug::Parsing, "$lang_messages.MSG_DETECTED_COMMON_LOG_FORMAT");
    SetDateTimeFormats("dd/mmm/yyyy:hh:mm:ss", "dd/mmm/yyyy:hh:mm:ss");
    // Brackets have to hold date and zone together, and likewise the quoted request is one column;
    // otherwise the fixed numbers 4 to 7 below would be off.
    SetNodeBool(format, "treat_brackets_as_quotes", true);
    SetNodeBool(format, "common_log_format", true);
    // Replaces what SetSeparators wrote. The names still unread are not affected, as they are cut
    // at `nameSeparator`.
    SetNodeString(format, "field_separator", "");
    Add("hostname", "host", {.hierarchyDividers = "."}, 1);
    Add("server domain", "flat", {}, 2);
    Add("authenticated user", "flat", {}, 3);
    Add("date_time", "date_time", {.subindex = 1, .leftToRight = true, .leadingDivider = true}, 4);
    Add("operation", "flat", {.subindex = 1}, 5);
    LogFieldLayout page = pageLayout;
    page.subindex = 2;
    Add("page", "page", page, 5);
    Add("protocol", "flat", {.subindex = 3}, 5);
    Add("server response", "response", {}, 6);
    Add("size", "size", caseSensitive, 7);
  }

  // Members are initialized in this order, and `valuesTell` and `lacksFirstName` read `format` and
  // `isTable`, so those have to stay above them.
  RunContext& ctx;
  FormatFields& fields;
  ConfigNode* format;
  string_view line;
  const LineKind& kind;
  const bool isTable;         // of any origin
  const bool valuesTell;      // what its columns are; in older profiles their names do
  bool lacksFirstName;        // the line begins with the name of the second column
  bool hasDate;               // a column of this line has the date, or a line before it
  int timeColumn = 0;         // 0: there is none
  string_view nameSeparator;  // between the names; empty: white space
  string_view rest;           // what has not been read yet
  bool isBehindSeparator = false;
  TextArena texts;
  std::string nameOfTable;  // the last one
  Names names, headings;    // of the columns of a table
  Names plainNames;         // that they would have if no name were taken
  Names countingFields;
};

// Kept beside the database, so that one can see what its columns were read from.
void RecordFormatLine(RunContext& ctx, string_view line) {
  sstring directory = std::string(OptionText(ctx.processState.volatileNode, "database_directory"));
  // The file name is appended without a divider, so the option has to end in one. Without an
  // existing directory nothing is recorded and reading goes on.
  if (IsDirectory(directory)) WriteStringToFile(line, directory + "last_format_line.txt");
}

}  // namespace

// Has to match what MakeLogFieldName makes of "column N" in AddText, or a kept field would get a
// second node.
std::string NameOfUnnamed(int column) {
  return "column_" + std::to_string(column);
}

const char* FindFormatLineKind(string_view line, LinePlace place) {
  constexpr string_view dateAndTime = "\"Date\",\"Time\"";
  // The first line of a table is its header whatever it says. Further down only a repeated
  // "Date","Time" line counts, so that values beginning with "#" or "format=" are not taken for
  // headers.
  if (place == LinePlace::BeginsTable) return "CSV";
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
      // Both beginnings have one byte behind "num", which SetSeparators then takes as the
      // separator.
      if (line.starts_with("num;") || line.starts_with("num\xf2")) return "FW1";
      break;
    case '"':
      if (line.starts_with("\"Number\" ")) return "FW1NG";
      if (line.starts_with(dateAndTime)) return "CSV";
      break;
  }
  return nullptr;
}

void DeriveFormatFromFieldsLine(FormatFields& fields, string_view line, const char* kindName, bool hasDate) {
  RunContext& ctx = fields.ctx;
  // `kindName` must not be null, because the comparison reads its text; a caller has to sort out
  // the null that FindFormatLineKind gives for ordinary lines. An unknown kind is an error of the
  // program and throws.
  const LineKind* kind =
      std::find_if(std::begin(lineKinds), std::end(lineKinds), [&](const LineKind& k) { return k.name == kindName; });
  if (kind == std::end(lineKinds)) throw InternalError();

  if (kind->name == "W3C") {
    // Other lines are left without any change to the profile, before the line is recorded.
    if (!line.starts_with(fieldsPrefix) && !line.starts_with(datePrefix)) return;
    RecordFormatLine(ctx, line);
  }
  TraceMessage(ctx, Debug::Parsing, kind->message);
  DebugLine(Debug::Parsing, line);
  HeaderLine(fields, line, *kind, hasDate).Read();
}

void AddColumnsByName(FormatFields& fields, string_view header) {
  // "CSV" is a fixed entry of `lineKinds`, so the result can be dereferenced without a test.
  const LineKind* csv = std::ranges::find(lineKinds, "CSV", &LineKind::name);
  HeaderLine(fields, header, *csv, false).AddColumnsByName();
}
