/*
 * Works out from sample lines what the columns of a table hold, and adjusts a profile to that.
 * ReadColumnValues parses the lines with the format of the profile and collects their values by
 * log field. The other functions take this result and find the nodes that they change by the names
 * of the fields. They share no state but the profile: the types that DecideColumns checks against
 * the values are read again by OfferNumbers.
 */
#include "loading/profiles/column_values.h"

#include <algorithm>

#include "base/regexp.h"
#include "config/config_node.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "loading/profiles/number_notation.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_entry.h"
#include "logs/formats/table_heading.h"

namespace {

size_t CountMatches(const ColumnValues& column, const Regexp& expression) {
  const auto matches = [&](const std::string& value) { return expression.Matches(value); };
  return static_cast<size_t>(std::ranges::count_if(column.values, matches));
}

// More than half is needed: 3 of 5 are enough (6 > 5), 2 of 4 are not (4 > 4).
bool MostMatch(const ColumnValues& column, const Regexp& expression) {
  return 2 * CountMatches(column, expression) > column.values.size();
}

// One value that is no whole number is enough: "1", "2", "x" hold texts, as 2 < 3. "1.5" counts as
// a text here, and a column without values holds none.
bool HoldsTexts(const ColumnValues& column) {
  return CountMatches(column, CompileRegexp("^[-+]?[0-9]+$")) < column.values.size();
}

// Whether the values may be what the name of the column says. Nothing speaks against it where there are none.
bool FitsType(const ColumnValues& column, std::string_view type) {
  constexpr std::pair<std::string_view, const char*> forms[] = {{"agent", "/[0-9]"},
                                                                {"page", "^(/|[a-zA-Z][-+.a-zA-Z0-9]*://)"},
                                                                {"url", "://"},
                                                                {"host", "^[^ ]+$"},
                                                                {"size", "^[0-9]+$"}};
  // A single such value rules the type out, even where the majority asked for below would be plain
  // digits.
  if (type == "size" && CountMatches(column, CompileRegexp("[0-9][^0-9]|[^0-9][0-9]")) > 0) return false;  // "5 KB"
  const auto* form = std::ranges::find(forms, type, &std::pair<std::string_view, const char*>::first);
  // A type without a form fits whatever the values are. Empty columns need their own test, as
  // MostMatch is false for them (0 > 0).
  return form == std::end(forms) || column.values.empty() || MostMatch(column, CompileRegexp(form->second));
}

// A number that is offered. The column stays one of texts until somebody chooses it.
void OfferNumber(ConfigNode* profile, const std::string& name, const char* format, bool isChosen) {
  const std::string path = "database.numerical_fields." + name;
  SetNodeString(profile, path + ".type", "float");
  SetNodeString(profile, path + ".display_format_type", format);
  SetNodeBool(profile, path + ".default", isChosen);
  SetNodeString(profile, path + ".label", OptionText(profile, "log.fields." + name + ".label"), TextKind::Template);
}

}  // namespace

// The result has an element for each log field, at the same index, also for those without a
// column, whose values stay empty. Missing values are left out, so that the same position in two
// columns may belong to different lines.
std::vector<ColumnValues> ReadColumnValues(ConfigNode* node, const std::vector<std::string>& lines) {
  Profile& profile = GetProfile(node);
  const LogFieldSet& fields = profile.GetLogFields();
  LogEntries entries(profile);
  LogEntry* entry = entries.GetFreeLogEntry();
  std::vector<ColumnValues> columns(fields.GetNumFields());
  for (const std::string& line : lines) {
    entry->StartLine(line);
    if (entry->IsRejectedByFormat()) continue;
    for (size_t i = 0; i < columns.size(); i++) {
      const std::string_view value = entry->GetLineValue(static_cast<int>(i));
      const bool isMissing = value.find_first_not_of("- ") == value.npos;  // spreadsheets write " -   " for 0
      if (fields.GetField(i).HasColumn() && !isMissing) columns[i].values.emplace_back(value);
    }
  }
  for (size_t i = 0; i < columns.size(); i++) columns[i].field = fields.GetField(i).GetName();
  return columns;
}

void DecideColumns(ConfigNode* profile, const std::vector<ColumnValues>& columns, size_t rowCount) {
  ConfigNode* fields = profile->GetSubnodeByPath("log.fields", IfMissing::Create);
  const auto fitsType = [&](const ColumnValues& column) {
    const std::string_view type = OptionText(fields, column.field + ".type", "flat");
    // A field called "date_time" gets this type by itself.
    return type != "flat" && type != "date_time" && FitsType(column, type);
  };
  std::vector<ColumnValues> texts = columns;  // where something else stands there are none
  for (ColumnValues& column : texts) {
    // The emptied column keeps its place and name, but gives the search for dates no values to
    // find.
    if (fitsType(column)) column.values.clear();
  }
  const DateColumns dates = FindDateColumns(texts, rowCount);
  for (const ColumnValues& column : columns) {
    ConfigNode* field = fields->FindSubnode(column.field);
    const int index = OptionInt(field, "index", 0);
    const bool isDate = column.field == dates.date || column.field == dates.time;
    // Whole numbers in a column without a name count the rows.
    const bool isKept = column.field == NameOfUnnamed(index) && !isDate && HoldsTexts(column);
    // Fields with index 0 have no column and stay. Of the others, those with a fitting type stay,
    // and columns without a name that hold texts: "red", "blue" stays, "1", "2", "3" goes. A
    // nameless column with the date goes, too; its name is noted below.
    if (index != 0 && !fitsType(column) && !isKept) fields->DeleteSubnode(field);
  }
  SetNodeString(profile, "log.format.date_column", dates.date);
  SetNodeString(profile, "log.format.time_column", dates.time);
  SetNodeString(profile, "log.format.date_format", dates.layout);
  SetNodeString(profile, "log.format.time_format", dates.layout);
}

void OfferNumbers(ConfigNode* profile, const std::vector<ColumnValues>& columns, bool ofAnyName) {
  // Needs all columns before the first is judged, since one may settle how another is to be read.
  const NumberNotation numbers(columns, OptionText(profile, "log.format.field_separator"));
  for (const ColumnValues& column : columns) {
    const std::string path = "database.numerical_fields." + column.field;
    if (profile->HasSubnode(path)) continue;
    const std::string_view type = OptionText(profile, "log.fields." + column.field + ".type");
    if (type == "size") {
      OfferNumber(profile, column.field, "bandwidth", true);
    } else if (ofAnyName && type == "flat") {
      const std::optional<DecimalSign> sign = numbers.FindDecimalSign(column);
      if (!sign) continue;
      // The sign decides what is whole: with a comma, "1.234" is and "1.234,5" is not. "5e-3" has
      // decimals without any sign.
      const auto hasDecimals = [&](const std::string& value) {
        return Contains(value, static_cast<char>(*sign)) || Contains(value, "e-");
      };
      OfferNumber(profile, column.field,
                  std::ranges::any_of(column.values, hasDecimals) ? "two_digit_fixed" : "integer", false);
      if (sign == DecimalSign::Comma) SetNodeBool(profile, path + ".decimal_comma", true);
    }
  }
}

void ChooseFiltersOfTime(ConfigNode* profile, const std::vector<ColumnValues>& columns) {
  ConfigNode* filters = profile->GetSubnodeByPath("log.filters", IfMissing::Create);
  const auto time = std::ranges::find(columns, "time_taken", &ColumnValues::field);
  const bool hasTime = time != columns.end();
  const auto isFraction = [](const std::string& value) { return Contains(value, '.'); };
  // One value such as "0.25" makes the column one of seconds; "15" and "250" alone do not.
  const bool hasSeconds = hasTime && std::ranges::any_of(time->values, isFraction);
  for (const auto& [name, isWanted] :
       {std::pair("leave_out_connections", hasTime), {"seconds_to_milliseconds", hasSeconds}}) {
    ConfigNode* filter = filters->FindSubnode(name);
    // Filters are switched on or deleted here, but none is added where the format has not brought
    // it.
    if (filter && isWanted) SetNodeBool(filter, "disabled", false);
    if (filter && !isWanted) filters->DeleteSubnode(filter);
  }
}
