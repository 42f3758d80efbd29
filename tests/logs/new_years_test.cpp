#include "logs/sources/new_years.h"

#include <gtest/gtest.h>

#include "base/dates.h"

// The last time of each year of the log but the last, with the line that begins the next one.
static std::string FindYears(const std::string& log, size_t blockSize) {
  NewYears search;
  std::string rest;
  for (size_t at = 0; at < log.size(); at += blockSize) {
    rest += log.substr(at, blockSize);
    rest.erase(0, rest.size() - search.Add(rest));
  }
  std::string found;
  for (const auto& year : search.FindEarlierYears(ParseDateTimeToEpoch("05/Mar/2026 12:00:00")))
    found +=
        std::string(FormatLogDateTime(year.latestTime).c_str()).substr(0, 11) + " " + log.substr(year.end, 6) + "; ";
  return found;
}

TEST(NewYears, AreFoundInLogsThatGoOnForLongerThanAYear) {
  const std::string start = "Feb  1 10:00:00 host a\nJul 15 10:00:00 host a\n", end = "Mar  5 11:00:00 host z\n";
  const std::string newYear = "Dec 31 23:59:59 host b\n\nJan  1 00:00:01 host c\n";
  const std::string unset = "Oct  5 10:00:00 host d\nJan  1 00:00:05 host e\nOct  5 10:01:00 host f\n";
  const std::pair<std::string, std::string> cases[] = {
      {start + end, ""},
      {"Nov  1 10:00:00 host a\n" + newYear + end, ""},
      {start + newYear + end, "31/Dec/2025 Jan  1; "},
      {start + newYear + start + newYear + end, "31/Dec/2024 Jan  1; 31/Dec/2025 Jan  1; "},
      {start + unset + unset + newYear + end, "31/Dec/2025 Jan  1; "},
      {"02-01 10:00:00 a\n12-31 10:00:00 b\n01-02 10:00:00 c\n03-05 10:00:00 d\n", "31/Dec/2025 01-02 ; "},
  };
  for (const auto& [log, years] : cases) {
    for (size_t blockSize : {1, 7, 1000}) EXPECT_EQ(FindYears(log, blockSize), years) << log;
  }
}
