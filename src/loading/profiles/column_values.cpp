#include "loading/profiles/column_values.h"

#include <algorithm>

#include "base/regexp.h"
#include "config/config_node.h"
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

bool MostMatch(const ColumnValues& column, const Regexp& expression) {
  const auto matches = [&](const std::string& value) { return expression.Matches(value); };
  return 2 * std::ranges::count_if(column.values, matches) > std::ssize(column.values);
}

// Whether the values may be what the name of the column says. Nothing speaks against it where there are none.
bool FitsType(const ColumnValues& column, std::string_view type) {
  constexpr std::pair<std::string_view, const char*> forms[] = {{"agent", "/[0-9]"},
                                                                {"page", "^(/|[a-zA-Z][-+.a-zA-Z0-9]*://)"},
                                                                {"url", "://"},
                                                                {"host", "^[^ ]+$"},
                                                                {"size", "^[0-9]+$"}};
  const auto* form = std::ranges::find(forms, type, &std::pair<std::string_view, const char*>::first);
  return form == std::end(forms) || column.values.empty() || MostMatch(column, CompileRegexp(form->second));
}

// What the dates of a table look like, the best first.
struct DateForm {
  Regexp expression;
  bool hasTime;
  const char* layout;  // of date and time
};

std::vector<DateForm> GetDateForms(bool isNamed) {
  const std::string date =
      "([A-Z][a-z]+,? +)?([12][0-9][0-9][0-9][-/.][0-9A-Za-z]+[-/.][0-9]+|"
      "[0-9]+[-/.][0-9A-Za-z]+[-/.][12][0-9][0-9][0-9]|[0-9]+/[0-9]+/[0-9][0-9]|"
      "[0-3][0-9][.][01][0-9][.][0-9][0-9]|[0-3][0-9]-[0-3][0-9]-[0-9][0-9]|"
      "[0-9]+[- ][A-Z][a-z]+[- ][0-9]+|[A-Z][a-z]+ [0-9]+,? [12][0-9][0-9][0-9])";
  const std::string withoutYear = "(Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec) +[0-9]+";
  const std::string packed = "[12][0-9][0-9][0-9](0[1-9]|1[0-2])(0[1-9]|[12][0-9]|3[01])";
  const DateForm full = {
      CompileRegexp("^[[]?(" + date + "|" + withoutYear + "|[0-9]+[-/][0-9]+|" + packed + ")[T, :@]+[0-9]+:[0-9]+"),
      true, "auto"};
  const DateForm day = {CompileRegexp("^(" + date + "|" + withoutYear + ")$"), false, "auto"};
  // Seconds or milliseconds since 1970, from 2008 on: shorter numbers may count anything.
  const DateForm epoch = {CompileRegexp("^1[2-9][0-9]{8}([0-9]{3}|[.][0-9]+)?$"), true, "seconds_since_jan1_1970"};
  const DateForm packedTime = {CompileRegexp("^" + packed + "([01][0-9]|2[0-3])[0-5][0-9]([0-5][0-9])?$"), true,
                               "yyyymmddhhmmss"};
  const DateForm packedDay = {CompileRegexp("^" + packed + "$"), false, "auto"};
  // Where nothing but the number speaks for it, another column with a date is the better one.
  if (!isNamed) return {full, day, epoch, packedTime, packedDay};
  return {full, epoch, day, packedTime, packedDay};
}

// Entries are of the time of logs. Birthdays reach further back: their column is one of texts.
bool HoldsOldDates(const ColumnValues& column) {
  constexpr ptrdiff_t fewest = 20;  // one in so many
  const Regexp old =
      CompileRegexp("^([^:]*[^0-9:])?1([0-8][0-9]|9[0-6])[0-9]([^0-9]|$)|^[0-9]+[-/.][0-9]+[-/.](3[2-9]|[4-6][0-9])$");
  return fewest * std::ranges::count_if(column.values, [&](const std::string& v) { return old.Matches(v); }) >
         std::ssize(column.values);
}

const ColumnValues* FindColumn(const std::vector<ColumnValues>& columns, const Regexp& expression, bool isNamed) {
  const auto found = std::ranges::find_if(columns, [&](const ColumnValues& column) {
    const bool hasName = column.field.starts_with("date") || column.field.starts_with("time");
    return hasName == isNamed && MostMatch(column, expression);
  });
  return found == columns.end() ? nullptr : &*found;
}

struct DateColumn {
  std::string field;  // empty: there is none
  DateForm form = {Regexp(), true, "auto"};
};

// Of several, one whose name says so comes first.
DateColumn FindDates(std::vector<ColumnValues> columns) {
  std::erase_if(columns, HoldsOldDates);
  for (const bool isNamed : {true, false}) {
    for (const DateForm& form : GetDateForms(isNamed)) {
      if (const ColumnValues* column = FindColumn(columns, form.expression, isNamed)) return {column->field, form};
    }
  }
  return {};
}

std::string FindTimes(const std::vector<ColumnValues>& columns) {
  const Regexp time =
      CompileRegexp("^([01]?[0-9]|2[0-3]):[0-5][0-9](:[0-5][0-9]([.,][0-9]+)?)?( ?[AaPp][.]?[Mm][.]?)?$");
  for (const bool isNamed : {true, false}) {
    if (const ColumnValues* column = FindColumn(columns, time, isNamed)) return column->field;
  }
  return "";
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

void DecideColumns(ConfigNode* profile, const std::vector<ColumnValues>& columns) {
  ConfigNode* fields = profile->GetSubnodeByPath("log.fields", IfMissing::Create);
  std::vector<ColumnValues> texts;
  for (const ColumnValues& column : columns) {
    ConfigNode* field = fields->FindSubnode(column.field);
    const std::string_view type = OptionText(field, "type", "flat");
    if (OptionInt(field, "index", 0) == 0 || (type != "flat" && FitsType(column, type))) continue;
    texts.push_back(column);
    fields->DeleteSubnode(field);
  }
  const DateColumn dates = FindDates(texts);
  SetNodeString(profile, "log.format.date_column", dates.field);
  SetNodeString(profile, "log.format.time_column", dates.form.hasTime ? "" : FindTimes(texts));
  SetNodeString(profile, "log.format.date_format", dates.form.layout);
  SetNodeString(profile, "log.format.time_format", dates.form.layout);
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
