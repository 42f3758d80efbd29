/*
 * Checks how the years that are missing in the dates of a log are worked out: from the places
 * where the log passes into a new year, and from a date in the name of its file. Both tests feed
 * text to `Add` and ask for a result only when all of it is in. The first looks at the years that
 * were found, the second hands the latest time on to `ReadMissingYear` and compares the year of
 * each line.
 */
#include "logs/sources/new_years.h"

#include <gtest/gtest.h>

#include "base/dates.h"
#include "base/log_dates.h"

// The last time of each year of the log but the last, with the line that begins the next one.
static std::string FindYears(const std::string& log, size_t blockSize) {
  NewYears search;
  std::string rest;
  for (size_t at = 0; at < log.size(); at += blockSize) {
    rest += log.substr(at, blockSize);
    // Add() returns how many bytes at the end are to be kept, such as a line cut by the block;
    // they stand before the next block.
    rest.erase(0, rest.size() - search.Add(rest));
  }
  std::string found;
  // This is an hour after the last line of `end`, so that line belongs to 2026 and the years count
  // back from there.
  for (const auto& year : search.FindEarlierYears(ParseDateTimeToEpoch("05/Mar/2026 12:00:00")))
    found +=
        std::string(FormatLogDateTime(year.latestTime).c_str()).substr(0, 11) + " " + log.substr(year.end, 6) + "; ";
  return found;
}

TEST(NewYears, AreFoundInLogsThatGoOnForLongerThanAYear) {
  const std::string start = "Feb  1 10:00:00 host a\nJul 15 10:00:00 host a\n", end = "Mar  5 11:00:00 host z\n";
  const std::string newYear = "Dec 31 23:59:59 host b\n\nJan  1 00:00:01 host c\n";
  // A clock that falls back to January for one line and then returns to October. This is not a new
  // year, so even twice in a log it adds nothing to the expected years.
  const std::string unset = "Oct  5 10:00:00 host d\nJan  1 00:00:05 host e\nOct  5 10:01:00 host f\n";
  const std::pair<std::string, std::string> cases[] = {
      {start + end, ""},
      {"Nov  1 10:00:00 host a\n" + newYear + end, ""},
      {start + newYear + end, "31/Dec/2025 Jan  1; "},
      {start + newYear + start + newYear + end, "31/Dec/2024 Jan  1; 31/Dec/2025 Jan  1; "},
      {start + unset + unset + newYear + end, "31/Dec/2025 Jan  1; "},
      {"02-01 10:00:00 a\n12-31 10:00:00 b\n01-02 10:00:00 c\n03-05 10:00:00 d\n", "31/Dec/2025 01-02 ; "},
      {"[Feb  1 10:00:00] a\n[Dec 31 10:00:00] b\n[Jan  2 10:00:00] c\n[Mar  5 10:00:00] d\n", "31/Dec/2025 [Jan  ; "},
  };
  for (const auto& [log, years] : cases) {
    // Blocks of 1 and 7 bytes cut the lines anywhere, 1000 holds each of these logs whole; the
    // result must be the same.
    for (size_t blockSize : {1, 7, 1000}) EXPECT_EQ(FindYears(log, blockSize), years) << log;
  }
}

// Files are named by their first day, or by the day on which they were rotated, and copies may have any time.
TEST(NewYears, TheNameOfAFileTellsItsYear) {
  struct Case {
    const char* name;
    const char* written;
    std::vector<const char*> lines;  // with the year that they must get
  };
  const char* copied = "05/Nov/2028 10:00:00";
  const Case cases[] = {
      {"01/Jan/2026", "31/Dec/2026 09:00:02", {"Jan  1 2026", "Jun  3 2026", "Dec 31 2026"}},
      {"01/Jan/2026", "03/Jun/2026 11:30:00", {"Jan  1 2026", "Jun  3 2026"}},
      {"01/Jan/2026", copied, {"Jan  1 2026", "Jun  3 2026"}},
      {"01/Jan/2026", "01/Jan/2026 00:00:10", {"Jan  1 2025", "Jun  3 2025", "Dec 31 2025"}},
      {"01/Jan/2026", copied, {"Jan  1 2025", "Jun  3 2025", "Dec 31 2025"}},
      {"01/Jan/2026", "31/Dec/2026 09:00:02", {"Nov  5 2026", "Dec 31 2026"}},  // begun within the year
      {"01/Apr/2025", "31/Mar/2026 10:00:00", {"Apr  1 2025", "Dec 31 2025", "Jan  1 2026", "Mar 31 2026"}},
      {"01/Apr/2026", copied, {"Apr  1 2025", "Dec 31 2025", "Jan  1 2026", "Mar 31 2026"}},
      {"01/Jun/2026", copied, {"Jun  1 2026", "Jun 30 2026"}},
      {"01/Jun/2026", copied, {"May  1 2026", "May 31 2026"}},
      {"01/Jan/2026", copied, {"Dec  1 2025", "Dec 31 2025"}},
      {"01/Dec/2025", copied, {"Dec  1 2025", "Dec 31 2025"}},
      {"04/Jan/2026", copied, {"Dec 28 2025", "Jan  4 2026"}},
      {"28/Dec/2025", copied, {"Dec 28 2025", "Jan  3 2026"}},
      {"01/Jan/2026", copied, {"Dec 31 2025", "Jan  1 2026"}},
      {"13/Jun/2023", "13/Jun/2027 06:07:31", {"Jun 12 2023", "Jun 13 2023"}},
      // Sorted by host; and a device whose clock was not yet set
      {"01/Jan/2026", copied, {"Jan  1 2026", "Jul  9 2026", "Jan  9 2026", "Jun  3 2026"}},
      {"05/Oct/2026", "05/Oct/2026 10:00:00", {"Sep  1 2026", "Oct  5 2026", "Jan  1 2026"}},
  };
  for (const Case& c : cases) {
    NewYears search;
    // In "Jan  1 2026" the first six characters are the date that the log shows; the year from
    // position 7 on is only for the comparison below.
    for (const std::string line : c.lines) search.Add(line.substr(0, 6) + " 10:00:00 host a\n");
    const int64_t written = ParseDateTimeToEpoch(c.written);
    const int64_t latest =
        search.FindLatestTimeByName(ParseDateTimeToEpoch(c.name + std::string(" 00:00:00")), written);
    // A latest time of 0 or less counts as none, and then the time of writing decides alone.
    // Otherwise the earlier one wins, so a copy made in 2028 does not move the lines to that year.
    const MissingYear year = ReadMissingYear("thisyear", latest > 0 ? std::min(latest, written) : written);
    for (const std::string line : c.lines) {
      EXPECT_EQ(year.Of(ParseMonth(line), std::stoi(line.substr(4, 2))), std::stoi(line.substr(7)))
          << c.name << " " << c.written << ": " << line;
    }
  }
}
