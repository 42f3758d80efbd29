#include "loading/profiles/column_values.h"

#include <algorithm>

#include "base/regexp.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_entry.h"

namespace {

bool AllMatch(const ColumnValues& column, const Regexp& expression) {
  return !column.values.empty() &&
         std::ranges::all_of(column.values, [&](const std::string& value) { return expression.Matches(value); });
}

const ColumnValues* FindColumn(const std::vector<ColumnValues>& columns, const Regexp& expression) {
  const auto found = std::ranges::find_if(columns, [&](const ColumnValues& c) { return AllMatch(c, expression); });
  return found == columns.end() ? nullptr : &*found;
}

// The column gets its place among the fields anew, as one with dates or times.
void NoteColumn(ConfigNode* profile, const char* option, const ColumnValues& column) {
  SetNodeString(profile, option, column.field);
  for (const char* group : {"log.fields", "database.fields"}) {
    ConfigNode* fields = profile->GetSubnodeByPath(group, IfMissing::Create);
    if (ConfigNode* field = fields->FindSubnode(column.field)) fields->DeleteSubnode(field);
  }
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
      if (fields.GetField(i).HasColumn() && !value.empty() && value != "-") columns[i].values.emplace_back(value);
    }
  }
  for (size_t i = 0; i < columns.size(); i++) columns[i].field = fields.GetField(i).GetName();
  return columns;
}

bool FindDateColumns(ConfigNode* profile, const std::vector<ColumnValues>& columns, bool hasDates) {
  const std::string date =
      "^([A-Z][a-z][a-z],? +)?([12][0-9][0-9][0-9][-/.][0-9A-Za-z]+[-/.][0-9]+|"
      "[0-9]+[-/.][0-9A-Za-z]+[-/.][12][0-9][0-9][0-9]|[0-9]+/[0-9]+/[0-9][0-9]|"
      "[0-9]+[- ][A-Z][a-z][a-z][- ][0-9]+|[A-Z][a-z][a-z] [0-9]+,? [12][0-9][0-9][0-9])";
  // Seconds or milliseconds since 1970, from 2008 on: shorter numbers may count anything.
  const std::string epoch = "^1[2-9][0-9]{8}([0-9]{3}|[.][0-9]+)?$";
  const std::string time = "[0-9]+:[0-9]+(:[0-9]+)?([.,][0-9]+)?";
  const LogFieldNumbers& numbers = GetProfile(profile).GetLogFields().Numbers();

  bool lacksTime = hasDates && numbers.date != -1 && numbers.time == -1;
  if (!hasDates) {
    // One that also has the time tells more than the birthday beside it.
    const ColumnValues* column = FindColumn(columns, CompileRegexp(date + "[T, :]+" + time));
    if (!column) {
      column = FindColumn(columns, CompileRegexp(date + "$"));
      lacksTime = column;
    }
    if (!column) column = FindColumn(columns, CompileRegexp(epoch));
    if (!column) return false;
    NoteColumn(profile, "log.format.date_column", *column);
  }
  const ColumnValues* times = lacksTime ? FindColumn(columns, CompileRegexp("^" + time + "$")) : nullptr;
  if (times) NoteColumn(profile, "log.format.time_column", *times);
  return !hasDates || times;
}

void OfferNumbers(ConfigNode* profile, const std::vector<ColumnValues>& columns, bool ofAnyName) {
  const Regexp whole = CompileRegexp("^[-+]?[0-9]+$");
  const Regexp decimal = CompileRegexp("^[-+]?[0-9]*[.]?[0-9]+$");
  const Regexp withComma = CompileRegexp("^[-+]?([0-9]+|[0-9]{1,3}([.][0-9]{3})+)(,[0-9]+)?$");
  // One column with "0,5" says what a dot means in all of them.
  const bool usesCommas =
      OptionText(profile, "log.format.field_separator") == ";" &&
      std::ranges::any_of(columns, [&](auto& c) { return AllMatch(c, withComma) && !AllMatch(c, decimal); });
  for (const ColumnValues& column : columns) {
    if (profile->HasSubnode("database.numerical_fields." + column.field)) continue;
    const std::string_view type = OptionText(profile, "log.fields." + column.field + ".type");
    if (type == "size") {
      OfferNumber(profile, column.field, "bandwidth", true);
    } else if (ofAnyName && type == "flat") {
      const bool hasComma = usesCommas && AllMatch(column, withComma);
      if (!hasComma && !AllMatch(column, decimal)) continue;
      OfferNumber(profile, column.field, AllMatch(column, whole) ? "integer" : "two_digit_fixed", false);
      if (hasComma) SetNodeBool(profile, "database.numerical_fields." + column.field + ".decimal_comma", true);
    }
  }
}

void ChooseUnitOfTime(ConfigNode* profile, const std::vector<ColumnValues>& columns) {
  ConfigNode* filters = profile->GetSubnodeByPath("log.filters", IfMissing::Create);
  ConfigNode* filter = filters->FindSubnode("seconds_to_milliseconds");
  if (!filter) return;
  const auto isFraction = [](const std::string& value) { return Contains(value, '.'); };
  const bool hasSeconds = std::ranges::any_of(columns, [&](const ColumnValues& column) {
    return column.field == "time_taken" && std::ranges::any_of(column.values, isFraction);
  });
  if (hasSeconds) {
    SetNodeBool(filter, "disabled", false);
  } else {
    filters->DeleteSubnode(filter);
  }
}
