#include "logs/formats/date_columns.h"

#include <algorithm>
#include <string_view>
#include <tuple>
#include <utility>

#include "base/log_dates.h"
#include "base/regexp.h"
#include "base/sstring.h"

namespace {

// A way to write dates.
struct DateForm {
  Regexp expression;
  bool isNumber;
  bool hasTime;  // always; else some may have one
  const char* layout;
  Regexp old = {};  // before the time of logs
};

std::vector<DateForm> MakeDateForms() {
  const std::string month =
      "(Jan(uary)?|Feb(ruary)?|Mar(ch)?|Apr(il)?|May|June?|July?|Aug(ust)?|Sep(t|tember)?|Oct(ober)?|Nov(ember)?|"
      "Dec(ember)?)[.]?";
  const std::string middle = "[-/.]([0-9]{1,2}|" + month + ")[-/.]";
  const std::string date = "([12][0-9]{3}" + middle + "[0-9]{1,2}|[0-9]{1,2}" + middle +
                           "[12][0-9]{3}|[0-9]+/[0-9]+/[0-9]{2}|[0-3]?[0-9][.][01]?[0-9][.][0-9]{2}|"
                           "[0-3][0-9]-[0-3][0-9]-[0-9]{2}|[0-9]{1,2}[.]?[-/ ]?" +
                           month + "[-/ ]?[0-9]+|" + month + " +[0-9]{1,2}(,? +[12][0-9]{3})?)";
  const std::string packed = "[12][0-9]{3}(0[1-9]|1[0-2])(0[1-9]|[12][0-9]|3[01])";
  const std::string time = "[T, :@]+([^0-9 ]+ )?[0-9]+:[0-9]+.*";
  const std::string weekday = "([a-z]{2,9}[.]?,? +)?";
  const std::string oldYear = "1([0-8][0-9]{2}|9[0-6][0-9]|970)";
  const Regexp old =
      CompileRegexp("^([^:]*[^0-9:])?" + oldYear + "([^0-9]|$)|^[0-9]+[-/.][0-9]+[-/.](3[2-9]|[4-6][0-9]|70)$");
  const Regexp oldNumber = CompileRegexp("^" + oldYear);
  return {
      {CompileRegexp("[[]?" + weekday + "(" + date + "(" + time + ")?|([0-9]+[-/][0-9]+|" + packed + ")" + time + ")",
                     true),
       false, false, "auto", old},
      // Seconds or milliseconds since 1970, from 2008 on: shorter numbers may count anything.
      {CompileRegexp("1[2-9][0-9]{8}([0-9]{3}|[.][0-9]+)?"), true, true, "seconds_since_jan1_1970"},
      {CompileRegexp(packed + "([01][0-9]|2[0-3])[0-5][0-9]([0-5][0-9])?"), true, true, "yyyymmddhhmmss", oldNumber},
      {CompileRegexp(packed), true, false, "auto", oldNumber}};
}

// Whether it is a date in one order of day, month and year at least. In which, all dates of the log will tell.
bool IsReadable(std::string_view value, const char* layout) {
  const auto isDate = [&](const char* name) {
    constexpr MissingYear anyYear = {2024};
    return !IsCorrupt(ParseLogDate(value, ParseDateFormatName(name), anyYear));
  };
  return isDate(layout) || isDate("d/m/yyyy");
}

// A column with dates, as the date of the rows.
struct Candidate {
  const ColumnValues* column;
  const DateForm* form;
  size_t dates = 0;
  bool hasTime = false;
  std::string timeColumn = "";
};

Candidate CountDates(const ColumnValues& column, const DateForm& form) {
  Candidate found{&column, &form};
  size_t old = 0, times = 0;
  for (const std::string& value : column.values) {
    if (!form.expression.MatchesWhole(value)) continue;
    if (form.old.Matches(value)) {
      old++;
    } else if (IsReadable(value, form.layout)) {
      found.dates++;
      times += form.hasTime || Contains(value, ':');
    }
  }
  // Entries are of the time of logs. Birthdays reach further back: their column is one of texts.
  if (!AreFew(old, found.dates + old)) found.dates = 0;
  found.hasTime = 2 * times > found.dates;
  return found;
}

std::string GetPlainName(const ColumnValues& column) {
  std::string name = ToLowerASCII(column.field);
  std::erase_if(name, [](char c) { return Contains("_-/ ", c); });
  return name;
}

// In these columns nobody expects anything else.
bool IsCalledDate(const ColumnValues& column) {
  constexpr std::string_view names[] = {"date", "time", "datetime", "timestamp"};
  return std::ranges::count(names, GetPlainName(column)) > 0;
}

// Whether hardly a row would be no entry.
bool CoversRows(const Candidate& found, size_t rowCount) {
  return found.dates > 0 && AreFew(rowCount - std::min(found.dates, rowCount), rowCount);
}

// In a short table there may be a line with sums.
bool CoversAllButOne(const Candidate& found, size_t rowCount) {
  return 2 * found.dates > rowCount && found.dates + 1 == rowCount;
}

// How long something took looks like a time of the day, too.
bool HoldsTimes(const ColumnValues& column, bool mayBeDuration) {
  static const Regexp time =
      CompileRegexp("([01]?[0-9]|2[0-3]):[0-5][0-9](:[0-5][0-9]([.,][0-9]+)?)?( ?[AaPp][.]?[Mm][.]?)?");
  size_t times = 0, belowOneHour = 0;
  for (const std::string& value : column.values) {
    if (!time.MatchesWhole(value)) continue;
    times++;
    belowOneHour += value.starts_with("0:") || value.starts_with("00:");
  }
  return 2 * times > column.values.size() && !(mayBeDuration && 2 * belowOneHour > times);
}

// For dates without one: a column called "time", or one beside them.
std::string FindTimes(const std::vector<ColumnValues>& columns, size_t dates) {
  for (const ColumnValues& column : columns) {
    if (GetPlainName(column) == "time" && HoldsTimes(column, false)) return column.field;
  }
  for (size_t beside : {dates + 1, dates - 1}) {
    if (beside < columns.size() && HoldsTimes(columns[beside], true)) return columns[beside].field;
  }
  return "";
}

}  // namespace

DateColumns FindDateColumns(const std::vector<ColumnValues>& columns, size_t rowCount) {
  static const std::vector<DateForm> forms = MakeDateForms();
  std::vector<Candidate> named, others;
  for (size_t i = 0; i < columns.size(); i++) {
    for (const DateForm& form : forms) {
      Candidate found = CountDates(columns[i], form);
      const bool isNamed = IsCalledDate(columns[i]) && found.dates > 0 && 2 * found.dates >= rowCount;
      if (!isNamed && !CoversRows(found, rowCount) && !CoversAllButOne(found, rowCount)) continue;
      if (!found.hasTime) found.timeColumn = FindTimes(columns, i);
      found.hasTime = found.hasTime || !found.timeColumn.empty();
      (isNamed ? named : others).push_back(found);
    }
  }
  if (named.empty() && others.empty()) return {};
  // The first one with a time. Where nothing but the number speaks for a date, another column is the better one.
  const auto byTime = [](const Candidate& c) { return std::pair(!c.hasTime, c.form->isNumber); };
  const auto byForm = [&](const Candidate& c) {
    return std::tuple(c.form->isNumber, !CoversRows(c, rowCount), !c.hasTime);
  };
  const Candidate& best =
      named.empty() ? *std::ranges::min_element(others, {}, byForm) : *std::ranges::min_element(named, {}, byTime);
  return {best.column->field, best.timeColumn, best.form->layout};
}
