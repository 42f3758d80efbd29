#include "logs/sources/new_years.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/dates.h"
#include "base/log_dates.h"
#include "base/sstring.h"

namespace {

constexpr size_t startLength = 15;                // "Dec 31 23:59:59": the time tells that no year follows
constexpr size_t lengthUpToHour = 10;             // "Dec 31 23:", all that ReadDay looks at
constexpr size_t longestStart = startLength + 1;  // "[Dec 31 23:59:59"
constexpr int64_t secondsOfDay = 86'400;

// Days are counted as if each month had so many.
constexpr int daysOfMonth = 31;

int CountDays(int month, int day) {
  return month >= 1 && month <= 12 && day >= 1 && day <= daysOfMonth ? month * daysOfMonth + day : 0;
}

int GetMonth(int day) {
  return (day - 1) / daysOfMonth;
}

int GetDayOfMonth(int day) {
  return day - GetMonth(day) * daysOfMonth;
}

int64_t GetDaysSince1970(int day, int year) {
  return DateToDays(year, GetMonth(day), GetDayOfMonth(day));
}

int ReadNumber(std::string_view text, size_t at) {
  const int tens = text[at] == ' ' ? 0 : text[at] - '0';
  return tens * 10 + text[at + 1] - '0';
}

// 0 where no date without a year stands there.
int ReadDay(std::string_view start) {
  if (start.size() < startLength) return 0;
  const auto hasNumber = [&](size_t at) { return (IsDigit(start[at]) || start[at] == ' ') && IsDigit(start[at + 1]); };
  const auto hasHour = [&](size_t at) { return start[at] == ' ' && hasNumber(at + 1) && start[at + 3] == ':'; };
  if (start[2] == '-' && hasNumber(0) && hasNumber(3) && hasHour(5))
    return CountDays(ReadNumber(start, 0), ReadNumber(start, 3));
  if (start[3] != ' ' || !hasNumber(4) || !hasHour(6)) return 0;
  return CountDays(ParseMonth(start), ReadNumber(start, 4));
}

std::string_view CutStart(std::string_view line) {
  return line.substr(line.starts_with('[') ? 1 : 0, startLength);
}

}  // namespace

bool NewYears::BeginsWithShortDate(std::string_view line) {
  return ReadDay(CutStart(line)) > 0;
}

// The clocks of many devices begin with "Jan  1" until they are set: then the year was none.
void NewYears::AddLineStart(std::string_view start, uint64_t place) {
  const bool isSameHour =
      !lastStart.empty() && start.starts_with(std::string_view(lastStart).substr(0, lengthUpToHour));
  const int day = isSameHour ? lastDay : ReadDay(start);
  if (day == 0) return;
  constexpr int halfYear = 6 * daysOfMonth;
  if (lastDay > 0 && day < lastDay - halfYear) places.push_back(place);
  if (lastDay > 0 && day > lastDay + halfYear && !places.empty()) places.pop_back();
  if (firstDay == 0) firstDay = day;
  lastDay = day;
  lastStart = start;
}

size_t NewYears::Add(std::string_view text) {
  const auto findNextLine = [&](size_t from) {
    const void* end = std::memchr(text.data() + from, '\n', text.size() - from);
    isInLine = !end;
    return end ? static_cast<size_t>(static_cast<const char*>(end) - text.data()) + 1 : text.size();
  };
  size_t at = isInLine ? findNextLine(0) : 0;
  while (text.size() - at >= longestStart) {
    AddLineStart(CutStart(text.substr(at)), length + at);
    at = findNextLine(at);
  }
  length += at;
  return text.size() - at;
}

std::vector<NewYears::Year> NewYears::FindEarlierYears(int64_t latestTime) const {
  if (places.empty() || (places.size() == 1 && firstDay > lastDay)) return {};
  int year = FindYearOfLastLine(latestTime);
  std::vector<Year> years;
  for (auto place = places.rbegin(); place != places.rend(); ++place) {
    const std::string lastDayOfYear = "31/Dec/" + std::to_string(--year) + " 00:00:00";
    years.insert(years.begin(), {*place, ParseDateTimeToEpoch(lastDayOfYear)});
  }
  return years;
}

int NewYears::FindYearOfLastLine(int64_t latestTime) const {
  return ReadMissingYear("thisyear", latestTime).Of(GetMonth(lastDay), GetDayOfMonth(lastDay));
}

// Whether the file was written last when its last line says, but for the time zone. Copies may have any time.
bool NewYears::IsOriginal(int64_t written) const {
  constexpr int64_t largestOffset = 14 * 3600, offsetStep = 900, delay = 10;
  const size_t clock = lastStart.find(':') - 2;
  const auto read = [&](size_t at) { return ReadNumber(lastStart, clock + at); };
  const int64_t lastLine =
      GetDaysSince1970(lastDay, FindYearOfLastLine(written)) * secondsOfDay + read(0) * 3600 + read(3) * 60 + read(6);
  const int64_t difference = written - lastLine;
  return std::abs(difference) <= largestOffset && (difference + largestOffset) % offsetStep <= delay;
}

int64_t NewYears::FindLatestTimeByName(int64_t named, int64_t written) const {
  constexpr int64_t month = 31, longestYear = 366;
  const int64_t namedDay = named / secondsOfDay;
  const int64_t usualLatest = (namedDay + month) * secondsOfDay;
  if (named <= 0) return 0;
  if (firstDay == 0) return usualLatest;
  if (IsOriginal(written)) return 0;

  // How many days the name is off when the last line is of this year. Files are named by their first day, by their last
  // one, or by the one behind it.
  const auto findMiss = [&](int year) {
    const int64_t start = GetDaysSince1970(firstDay, year - static_cast<int>(places.size()));
    const int64_t end = GetDaysSince1970(lastDay, year);
    return std::min({std::abs(namedDay - start), std::abs(namedDay - end), std::abs(namedDay - end - 1)});
  };
  int year = FindYearOfLastLine(written);
  for (int earlier = year - 1; GetDaysSince1970(lastDay, earlier) >= namedDay - longestYear; earlier--) {
    if (findMiss(earlier) <= findMiss(year)) year = earlier;
  }
  if (findMiss(year) > month) return usualLatest;

  // Lines may stand out of order: the rest of the year is shared between its end and its beginning.
  const int64_t end = GetDaysSince1970(lastDay, year);
  int64_t nextBeginning = GetDaysSince1970(firstDay, year);
  if (nextBeginning <= end) nextBeginning = GetDaysSince1970(firstDay, year + 1);
  return (end + (nextBeginning - end) / 2) * secondsOfDay;
}
