#include "logs/formats/table_heading.h"

#include <algorithm>
#include <functional>
#include <set>
#include <utility>

#include "base/charsets.h"
#include "base/debug_output.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "logs/entries/parse_trace.h"
#include "logs/entries/quoted_values.h"
#include "logs/entries/text_arena.h"
#include "logs/formats/format_fields.h"
#include "logs/formats/known_columns.h"

namespace {

using std::string_view;

bool HoldsDates(string_view type) {
  return type == "time" || type.starts_with("date");
}

// A column whose values have a form of their own. Null also for dates and times.
const KnownColumn* FindTypedColumn(string_view heading) {
  const KnownColumn* known = FindKnownColumn(heading);
  return known && string_view(known->type) != "flat" && !HoldsDates(known->type) ? known : nullptr;
}

// How often the separator stands outside quotes.
size_t CountSeparators(string_view line, string_view separator) {
  size_t count = 0;
  bool isQuoted = false;
  for (size_t at = 0; at < line.size() && !separator.empty(); at++) {
    isQuoted = isQuoted != (line[at] == '"');
    if (!isQuoted && line.substr(at).starts_with(separator)) count++;
  }
  return count;
}

// Empty where the column has none.
std::string CleanHeading(string_view heading) {
  std::string cleaned(heading);
  std::erase_if(cleaned, [](char c) { return c == '"' || c == '%' || c == '\''; });
  return cleaned == "-" ? "" : cleaned;
}

using Names = std::set<std::string, std::less<>>;

// Names that come out alike are numbered.
std::string Number(Names& known, const std::string& text, const char* divider) {
  std::string numbered = text;
  for (int copy = 2; !known.insert(numbered).second; copy++) numbered = text + divider + std::to_string(copy);
  return numbered;
}

class TableHeading {
 public:
  TableHeading(FormatFields& fields, string_view heading)
      : ctx(fields.ctx),
        fields(fields),
        format(fields.profile->GetSubnodeByPath("log.format", IfMissing::Create)),
        valuesTell(format->FindSubnode("date_column") && format->FindSubnode("time_column")),
        lacksFirstName(OptionBool(format, "first_column_lacks_name", false)),
        rest(heading.substr(std::min(heading.find_first_not_of(' '), heading.size()))) {
    SetSeparator(heading);
    FindCountingFields();
    // These are for the column that was found to have the date.
    if (valuesTell) names = {"date", "time", "date_time", "day_of_week", "hour_of_day"};
  }

  void Read(bool dateIsKnown) {
    hasDate = dateIsKnown;
    if (hasDate) fields.AddLogField("date", "date", dateLayout);
    int column = 1;
    for (; HasName(); column++) AddColumn(TakeName(), column);
    AddText("", column);  // the last one may have no name
    // Tables often call a date and time "Time".
    if (!valuesTell && timeColumn != 0 && !hasDate) Add("date_time", "date_time", {}, timeColumn);
  }

  void AddColumnsByName() {
    for (int column = 1; HasName(); column++) {
      const string_view heading = TakeName();
      const std::string name = PlainNameOf(heading, column);
      const KnownColumn* known = FindTypedColumn(heading);
      LogFieldLayout layout = known ? known->layout : textLayout;
      layout.index = column;
      fields.AddLogField(known && known->field ? known->field : name, known ? known->type : "flat", layout);
    }
  }

 private:
  // The one of the profile may be anything, and lines such as "#Fields:" leave none; tables of other origin show theirs
  // by its number.
  void SetSeparator(string_view heading) {
    separator = OptionText(format, "field_separator");
    if (separator.empty()) separator = ",";
    for (const char* other : {",", ";", "\t", "|"}) {
      if (CountSeparators(heading, other) > CountSeparators(heading, separator)) separator = other;
    }
    SetNodeString(format, "field_separator", separator);
    SetNodeBool(format, "treat_brackets_as_quotes", false);
    SetNodeBool(format, "common_log_format", false);
  }

  // The filters of the format set these: a column that is called like one gets another name.
  void FindCountingFields() {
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

  // Behind the last separator there is a column, too.
  bool HasName() const { return !rest.empty() || isBehindSeparator; }

  // Cut as the values below it are.
  string_view TakeName() {
    if (std::exchange(lacksFirstName, false)) return "";
    const QuotedValues quotes{separator, false};
    const QuotedValues::Value value = quotes.Read(rest, 0);
    isBehindSeparator = rest.substr(0, value.next).ends_with(separator);
    rest.remove_prefix(value.next);
    texts.Clear();
    name = value.hasEscapes ? quotes.Unescape(value.text, texts) : value.text;
    std::ranges::replace_if(
        name, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    return TrimLeadingWhitespace(TrimTrailingWhitespace(name));
  }

  // The values of the first lines have told what it is when the profile was made; in older profiles its name does.
  void AddColumn(string_view heading, int column) {
    if (const RequestColumn* request = FindRequestColumn(heading)) {
      for (const auto& field : request->fields) Add(field.name, field.type, field.layout, column);
      return;
    }
    const std::string plainName = valuesTell ? PlainNameOf(heading, column) : NameOf(heading);
    if (plainName == OptionText(format, "time_column")) return Add("time", "time", timeLayout, column);
    if (plainName == OptionText(format, "date_column")) return AddDateColumn(column);
    const KnownColumn* known = valuesTell ? FindTypedColumn(heading) : FindKnownColumn(heading);
    const std::string field = known && known->field ? known->field : plainName;
    if (known && (!valuesTell || OptionText(fields.profile, "log.fields." + field + ".type", "flat") != "flat")) {
      return Add(field, known->type, known->layout, column, heading);
    }
    AddText(heading, column);
  }

  void AddDateColumn(int column) {
    if (OptionText(format, "time_column").empty()) {
      Add("date_time", "date_time", {}, column);
    } else {
      Add("date", "date", dateLayout, column);
    }
  }

  void AddText(string_view givenHeading, int column) {
    std::string heading = CleanHeading(givenHeading);
    const bool isKept = valuesTell && fields.profile->HasSubnode("log.fields." + NameOfUnnamed(column));
    if (heading.empty() && isKept) heading = "column " + std::to_string(column);
    if (!heading.empty()) Add(heading, "flat", textLayout, column);
  }

  // Its columns may be called anything.
  void Add(string_view givenName, string_view type, LogFieldLayout layout, int column, string_view heading = {}) {
    if (type == "time") timeColumn = column;
    if (type.starts_with("date")) hasDate = true;
    if (heading.empty()) heading = givenName;
    layout.index = column;
    const std::string plainName = NameOf(givenName);
    if (countingFields.contains(plainName)) {
      names.insert(plainName);
      headings.emplace(heading);
    }
    const std::string own = valuesTell && HoldsDates(type) ? plainName : Number(names, plainName, "_");
    const bool isCopy = own != plainName;
    std::string converted;
    fields.AddLogField(own, isCopy ? "flat" : type, layout,
                       Number(headings, std::string(ToUTF8(heading, converted)), " "));
    TraceMessage(ctx, Debug::Parsing, "$lang_messages.MSG_SET_FIELD",
                 {givenName, std::to_string(column), std::to_string(layout.subindex)});
  }

  // Of a heading in Latin-1 earlier versions took the bytes as they are: profiles that have such a field keep it.
  std::string NameOf(string_view heading) {
    const std::string ofBytes = MakeLogFieldName(heading);
    if (fields.profile->HasSubnode("log.fields." + ofBytes)) return ofBytes;
    std::string converted;
    return MakeLogFieldName(ToUTF8(heading, converted));
  }

  // The name that a column has in the options of the format. Those without a heading had another one in earlier
  // versions.
  std::string PlainNameOf(string_view heading, int column) {
    const std::string plainName = Number(plainNames, NameOf(heading), "_");
    const bool isNoted =
        plainName == OptionText(format, "date_column") || plainName == OptionText(format, "time_column");
    return CleanHeading(heading).empty() && !isNoted ? NameOfUnnamed(column) : plainName;
  }

  RunContext& ctx;
  FormatFields& fields;
  ConfigNode* format;
  const bool valuesTell;
  bool lacksFirstName;  // the line begins with the name of the second column
  std::string separator;
  string_view rest;  // what has not been read yet
  bool isBehindSeparator = false;
  TextArena texts;
  std::string name;      // the last one
  bool hasDate = false;  // a column has it, or a line above the table
  int timeColumn = 0;    // 0: there is none
  Names names, headings;
  Names plainNames;  // that the columns would have if no name were taken
  Names countingFields;
};

}  // namespace

void ReadTableHeading(FormatFields& fields, string_view heading, bool hasDate) {
  TraceMessage(fields.ctx, Debug::Parsing, "$lang_messages.MSG_PARSING_CSV_FORMAT_LINE");
  DebugLine(Debug::Parsing, heading);
  TableHeading(fields, heading).Read(hasDate);
}

void AddColumnsByName(FormatFields& fields, string_view heading) {
  TableHeading(fields, heading).AddColumnsByName();
}

void AddUnnamedColumn(FormatFields& fields, int column) {
  LogFieldLayout layout = textLayout;
  layout.index = column;
  fields.AddLogField(NameOfUnnamed(column), "flat", layout);
}

std::string NameOfUnnamed(int column) {
  return "column_" + std::to_string(column);
}
