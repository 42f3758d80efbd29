/*
 * Cuts a range of time into periods, writes numbers over them as a graph, and works out which
 * times a filter leaves over. The constructor rounds the first time down to a beginning and steps
 * on with GetNextTime(), which gives an ascending list. FindPlace() searches that list, and
 * WriteGraph() pairs it with the numbers by position. GetItemText() serves both for the rounding
 * and for naming the points.
 */
#include "reports/time_axis.h"

#include <algorithm>

#include "base/dates.h"
#include "config/config_node.h"
#include "config/database_fields.h"
#include "reports/element_nodes.h"
#include "reports/report_fields.h"

using Kind = FilterCondition::Kind;

namespace {

TimeAxis::Period ChoosePeriod(const DatabaseFieldSet& fields, TimeRange time) {
  // Held between Year and Day because hours are not taken from this field but from hourOfDay,
  // which may be missing.
  const int finest =
      std::clamp<int>(fields.GetField(fields.Numbers().dateTime).GetSuppressBottom(), TimeAxis::Year, TimeAxis::Day);
  // Counts the calendar days touched, not spans of 24 hours: from 23:00 to 01:00 makes 2.
  const int64_t days = time.last / secondsPerDay - time.first / secondsPerDay + 1;
  if (days <= 3 && finest == TimeAxis::Day && fields.Numbers().hourOfDay != -1) return TimeAxis::Hour;
  // Coarser periods have smaller numbers, so min() takes the coarser: 400 days with finest at Day
  // give Month.
  return static_cast<TimeAxis::Period>(std::min<int>(finest, days <= 366 ? TimeAxis::Day : TimeAxis::Month));
}

int64_t GetNextTime(int64_t time, TimeAxis::Period period) {
  // Also rounds, so a time within a period leads to the next beginning: with hours, 5400 - 1800 +
  // 3600 = 7200.
  if (period == TimeAxis::Hour) return time - time % secondsPerHour + secondsPerHour;
  if (period == TimeAxis::Day) return time - time % secondsPerDay + secondsPerDay;
  DateTimeParts parts = SecondsToParts(time);
  bool isNextYear = period == TimeAxis::Year || parts.month == 12;
  return DateToDays(parts.year + isNextYear, isNextYear ? 1 : parts.month + 1, 1) * secondsPerDay;
}

}  // namespace

TimeAxis::TimeAxis(const DatabaseFieldSet& fields, TimeRange time) : TimeAxis(time, ChoosePeriod(fields, time)) {}

TimeAxis::TimeAxis(TimeRange time, Period period) : period(period) {
  // The blanks in the item's text make it parse as the beginning of its period. For hours min()
  // asks for the day, so they start at midnight of the first day.
  for (int64_t at = ParseDateTimeToEpoch(GetItemText(time.first, std::min(period, Day))); at <= time.last;
       at = GetNextTime(at, period)) {
    times.push_back(at);
  }
}

size_t TimeAxis::FindPlace(int64_t time) const {
  // Finds the first beginning after the time and goes back one. With 0, 3600 and 7200, the time
  // 3600 gives place 1, and 9000 gives 2.
  auto next = std::upper_bound(times.begin(), times.end(), time);
  return next == times.begin() ? 0 : next - times.begin() - 1;
}

std::string TimeAxis::GetItemText(int64_t time, Period period) {
  std::string text(FormatLogDateTime(time));
  constexpr std::string_view blanks = "__/___/____ __:__:__";
  // The first 11 characters are the date, the first 14 also have the hour. A month becomes
  // "__/Mar/2024 __:__:__".
  const size_t known = period == Hour ? 14 : 11;
  text.replace(known, text.npos, blanks.substr(known));
  if (period <= Month) text.replace(0, 2, "__");
  if (period == Year) text.replace(3, 3, "___");
  return text;
}

void TimeAxis::WriteGraph(ConfigNode* result, ReportFields& fields, std::string_view numberName,
                          const std::vector<ReportCell>& numbers) const {
  constexpr const char* periodNames[] = {"", "year", "month", "day", "hour"};
  auto hasData = [](const ReportCell& number) { return number.AsFloat() != 0; };
  if (period == Hour && std::ranges::count_if(numbers, hasData) < 2) return;
  std::vector<ReportCell> known;  // averages and the like may have gaps
  auto isKnown = [](const ReportCell& number) { return number.kind != ReportCell::Nothing; };
  std::ranges::copy_if(numbers, std::back_inserter(known), isKnown);
  if (known.empty()) return;
  result = AddSubnode(result, "graph");
  AddSubnode(result, "number", numberName);
  AddSubnode(result, "period", periodNames[period]);
  auto isLess = [](const ReportCell& a, const ReportCell& b) { return a.AsFloat() < b.AsFloat(); };
  auto [lowest, highest] = std::minmax_element(known.begin(), known.end(), isLess);
  WriteNumberNode(result, "highest", *highest);
  WriteNumberNode(result, "lowest", *lowest);
  ConfigNode* points = AddSubnode(result, "points");
  const ItemLabels& labels = fields.GetLabels(fields.fields.Numbers().dateTime);
  // There must be a cell in numbers for each time, in the same order. Gaps, left out of highest
  // and lowest, still get their point.
  for (size_t i = 0; i < times.size(); i++) {
    ConfigNode* point = AddSubnode(points, std::to_string(i));
    std::string item = GetItemText(times[i], period);
    AddSubnode(point, "item", item);
    AddSubnode(point, "label", labels.GetLabel(item));
    WriteNumberNode(point, "number", numbers[i]);
  }
}

TimeRange GetFilteredTime(const FilterCondition& condition, int dateTimeField) {
  if (condition.kind == Kind::During) return condition.time;
  if (condition.kind == Kind::Within && condition.field == dateTimeField) {
    int64_t first = ParseDateTimeToEpoch(condition.text);
    if (first > 0) return {first, first + GetDateBucketSeconds(condition.text) - 1};
  }
  if (condition.kind == Kind::Any) {
    // Starts from nothing and spans all parts: 1 to 10 March or 5 to 20 March gives 1 to 20.
    TimeRange all = noTime;
    for (const FilterCondition& part : condition.parts) all.Include(GetFilteredTime(part, dateTimeField));
    return all;
  }
  // The default range is also the answer for conditions that do not limit the time here. Parts of
  // All can only narrow it: 1 to 10 and 5 to 20 March leave 5 to 10.
  TimeRange common;
  if (condition.kind != Kind::All) return common;
  for (const FilterCondition& part : condition.parts) {
    TimeRange time = GetFilteredTime(part, dateTimeField);
    common = {std::max(common.first, time.first), std::min(common.last, time.last)};
  }
  return common;
}
