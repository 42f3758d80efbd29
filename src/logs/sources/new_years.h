#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Finds the places in a log at which a new year begins, where its lines begin with dates without one, such as
// "Dec 31 23:59:59" or "12-31 23:59:59".
class NewYears {
 public:
  static bool BeginsWithShortDate(std::string_view line);

  // The next text of the log, which may end anywhere. Returns how many of its last bytes must come again in front of
  // the next text.
  size_t Add(std::string_view text);

  struct Year {
    uint64_t end;        // in bytes from the start of the text
    int64_t latestTime;  // that its lines can have, in seconds since 1970
  };
  // All years but the last one. None where the text is shorter than a year: then the time of its last line, which is
  // given, tells the year of each.
  std::vector<Year> FindEarlierYears(int64_t latestTime) const;
  // The latest time that the last line can have, as the date in the name of the file tells: copies of files keep their
  // names, and lose the time of writing. Without any text it is a guess. 0 where the name tells nothing.
  int64_t FindLatestTimeByName(int64_t named, int64_t written) const;

 private:
  void AddLineStart(std::string_view start, uint64_t place);
  int FindYearOfLastLine(int64_t latestTime) const;
  bool IsOriginal(int64_t written) const;

  std::vector<uint64_t> places;
  uint64_t length = 0;    // of the text so far
  bool isInLine = false;  // it ends within a line
  std::string lastStart;  // date and time of the last line that has them
  int firstDay = 0, lastDay = 0;
};
