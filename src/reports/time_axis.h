#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "reports/element_answer.h"
#include "reports/filter_condition.h"

class DatabaseFieldSet;
class ReportFields;

constexpr int64_t secondsPerHour = 3600;
constexpr int64_t secondsPerDay = 86'400;

// The times of a graph: each hour, day, month or year from the first to the last, also where there is nothing to show.
class TimeAxis {
 public:
  enum Period { Year = 1, Month, Day, Hour };  // the level of its item

  // All hours of up to three days, days for up to a year, then months, as far as the field with date and time tells
  // them apart. The range is not empty. Nothing follows its last time: hours that are still to come would look as if
  // nobody had come.
  TimeAxis(const DatabaseFieldSet& fields, TimeRange time);
  TimeAxis(TimeRange time, Period period);

  Period GetPeriod() const { return period; }
  const std::vector<int64_t>& GetTimes() const { return times; }  // the beginnings
  // The place of the period in which a time lies; that of the nearest one for times outside.
  size_t FindPlace(int64_t time) const;

  // The item of a period: "05/Mar/2024 __:__:__".
  static std::string GetItemText(int64_t time, Period period);

  // Writes a number for each of the times:
  //
  //   graph = { number = "hits"  period = "day"  highest = 310  lowest = 0
  //     points = { 0 = { item = "05/Mar/2024 __:__:__" label = "05/Mar/2024" number = 310 } ... } }
  //
  // Nothing where only one hour has data: a log of some minutes, or of dates alone, would be a single peak.
  void WriteGraph(ConfigNode* result, ReportFields& fields, std::string_view numberName,
                  const std::vector<ReportCell>& numbers) const;

 private:
  Period period;
  std::vector<int64_t> times;
};

// The dates that a filter, as it was read, leaves over at most.
TimeRange GetFilteredTime(const FilterCondition& condition, int dateTimeField);
