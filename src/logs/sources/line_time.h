#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// When a log line was written, as far as it tells that in one of the usual ways. A time without a date is none: it
// comes again each day. Nor are dates without a time, except in tables that have no others.
struct LineTime {
  std::string_view day;    // "01/Dec/2026", "Dec  1", the seconds since 1970; empty: the line has no time
  std::string_view clock;  // "10:00:00", perhaps without a day; empty behind seconds
  bool hasYear = true;

  explicit operator bool() const { return !day.empty(); }
  // The same for the same one.
  uint64_t GetHour() const;
  uint64_t GetSecond() const;
  // The same for lines that differ in their times alone; this one is of this line.
  uint64_t HashTextAround(std::string_view line) const;
};

// Finds the times of the lines of a log, one after another.
class LineTimes {
 public:
  LineTime Find(std::string_view line);

 private:
  std::string dayOfLog;  // as a header says, for lines that have a time alone
  // Most lines are of the same day as the one before: what stands there from the date to the clock.
  std::string lastDay;
  size_t lastDayLength = 0;  // without what stands behind it
  bool lastHasYear = false;
};

// Whether the times of a log have years, as its first one tells. Nothing where the lines have none.
std::optional<bool> HaveYears(std::string_view log);
