/*
 * Finds the time in a line of a log and makes numbers of it, and of the text around it, that can
 * be compared. LineTimes::Find tries a clock with a date in front, then the day of a header, a
 * date elsewhere in the line, seconds since 1970, and at last a column with a date. It remembers
 * the last day and the last header, so one object must get the lines of one log in their order. A
 * day that Find returns without a clock holds seconds since 1970.
 */
#include "logs/sources/line_time.h"

#include <algorithm>
#include <charconv>

#include "base/dates.h"
#include "base/sstring.h"
#include "engine/items/text_hash.h"

namespace {

constexpr std::string_view dividers = "-/.";

bool IsLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

bool AreDigits(std::string_view text, size_t at, size_t count) {
  if (at + count > text.size()) return false;
  for (size_t end = at + count; at < end; at++) {
    if (!IsDigit(text[at])) return false;
  }
  return true;
}

// "9:00:00" or "10:00:00" around its first colon; else empty.
std::string_view ReadClock(std::string_view line, size_t colon) {
  size_t start = colon;
  while (start > 0 && colon - start < 3 && IsDigit(line[start - 1])) start--;
  // Three digits are no hour. In "01/Dec/2026:10:00:00" the first colon has "026" in front and is
  // passed over, so the next one finds the clock.
  if (start == colon || colon - start == 3) return {};
  const std::string_view behind = line.substr(colon);
  const auto isDigit = [&](size_t at) { return at < behind.size() && IsDigit(behind[at]); };
  const bool isClock = isDigit(1) && isDigit(2) && isDigit(4) && isDigit(5) && behind[3] == ':' && !isDigit(6);
  return isClock ? line.substr(start, colon + 6 - start) : std::string_view();
}

// The last words of a text, without what stands between them.
class LastWords {
 public:
  explicit LastWords(std::string_view text) : text(text), end(text.size()) {
    constexpr size_t mostBetween = 3;  // "2026-12-01","10:00:00"
    for (size_t i = 0; i < mostBetween && end > 0 && !IsDigit(text[end - 1]) && !IsLetter(text[end - 1]); i++) end--;
    if (end > 1 && text[end - 1] == 'T' && IsDigit(text[end - 2])) end--;
    start = end;
  }

  // The one before; empty where something else stands there. `divider` is what was between it and the last one.
  std::string_view Next(char& divider) {
    size_t wordEnd = start;
    constexpr size_t mostBlanks = 2;
    // Goes backwards, so `divider` ends as the character next to the earlier word: the comma in
    // "1, 2026". Where nothing divides them it keeps its old value.
    for (size_t i = 0; i < mostBlanks && wordEnd > 0 && Contains("-/. ,", text[wordEnd - 1]); i++) {
      divider = text[--wordEnd];
    }
    size_t at = wordEnd;
    const bool isNumber = at > 0 && IsDigit(text[at - 1]);
    while (at > 0 && (isNumber ? IsDigit(text[at - 1]) : IsLetter(text[at - 1]))) at--;
    // Behind the first call a word must be divided from the last one: "01DEC2026" gives "2026" and
    // then nothing. `start` stays in place then, so further calls fail as well.
    if (at == wordEnd || (wordEnd == start && start != end)) return {};
    start = at;
    return text.substr(at, wordEnd - at);
  }
  std::string_view GetTextFrom(std::string_view word) const {
    const auto at = static_cast<size_t>(word.data() - text.data());
    return text.substr(at, end - at);
  }

 private:
  std::string_view text;
  size_t end, start;
};

bool IsMonth(std::string_view word) {
  return !word.empty() && IsLetter(word[0]) && ParseMonth(word) > 0;
}

bool IsNumber(std::string_view word, size_t mostDigits) {
  return !word.empty() && IsDigit(word[0]) && word.size() <= mostDigits;
}

// Behind "Thu Dec  1 10:00:00": " 2026", ".123456 2026", " CET 2026".
bool HasYearBehind(std::string_view text) {
  size_t at = 0;
  while (at < text.size() && (IsDigit(text[at]) || text[at] == '.')) at++;
  for (int words = 0; words < 2 && at < text.size() && text[at] == ' '; words++) {
    at++;
    if (AreDigits(text, at, 4) && !AreDigits(text, at + 4, 1)) return text.substr(at, 2) == "20";
    while (at < text.size() && text[at] >= 'A' && text[at] <= 'Z') at++;
  }
  return false;
}

// The date at the end of a text. A month and a day are enough: "Dec  1", "12-01".
LineTime ReadDayAtEnd(std::string_view text) {
  constexpr size_t year = 4, longestDay = 8;
  LastWords words(text);
  char firstDivider = 0, divider = 0;
  const std::string_view last = words.Next(divider);
  if (last.size() == longestDay && IsDigit(last[0])) return {last, {}};  // "20261201"
  if (last.size() == longestDay - 2 && IsDigit(last[0])) return {last, {}};
  // "2026-12-01" gives last "01", middle "12" and first "2026". `firstDivider` stands between
  // middle and last, `divider` between first and middle.
  const std::string_view middle = words.Next(firstDivider);
  const std::string_view first = words.Next(divider);
  const bool hasName = IsMonth(last) || IsMonth(middle) || IsMonth(first);
  const bool isDivided = Contains(dividers, firstDivider);
  const bool areNumbers = IsNumber(last, year) && IsNumber(middle, 2);
  if (IsMonth(first) && areNumbers) return {words.GetTextFrom(first), {}};  // "Dec 01 2026"
  if (!IsNumber(last, year) && !IsMonth(last)) return {};
  if (!IsNumber(middle, 2) && !IsMonth(middle)) return {};
  // Two bare numbers such as "12 01" may be anything.
  if (!hasName && !isDivided) return {};
  // The first word may not belong to the date. In "7 12-01" the dividers differ, and in "5 Dec 1"
  // there are only blanks and no year of four digits: both go on as a month and a day.
  const bool isWhole = IsNumber(first, year) &&
                       (hasName ? last.size() == year || first.size() == year || isDivided : divider == firstDivider);
  if (isWhole) return {words.GetTextFrom(first), {}};
  // "Dec 2026" ends with a year and has no day, so it gives nothing.
  return last.size() <= 3 ? LineTime{words.GetTextFrom(middle), {}, false} : LineTime();
}

// A whole date anywhere: "2026-12-01", "01.12.2026", "01/Dec/2026".
std::string_view FindDay(std::string_view line) {
  constexpr size_t length = 10;
  for (size_t at = 0; at + length <= line.size(); at++) {
    if (!IsDigit(line[at]) || (at > 0 && IsDigit(line[at - 1]))) continue;
    const auto isDivided = [&](size_t first, size_t second) {
      return Contains(dividers, line[at + first]) && line[at + first] == line[at + second];
    };
    if (AreDigits(line, at, 4) && isDivided(4, 7) && AreDigits(line, at + 5, 2) && AreDigits(line, at + 8, 2))
      return line.substr(at, length);
    if (!AreDigits(line, at, 2)) continue;
    if (isDivided(2, 5) && AreDigits(line, at + 3, 2) && AreDigits(line, at + 6, 4)) return line.substr(at, length);
    if (at + length < line.size() && isDivided(2, 6) && AreDigits(line, at + 7, 4) && ParseMonth(line.substr(at + 3)))
      return line.substr(at, length + 1);
  }
  return {};
}

// "2026-12-01", "1-Dec-26", "01DEC2026", "Tue, Dec 1, 2026", all perhaps with a time, which has no seconds: "12/1/26
// 8:03 AM". Nothing where the value of a column is more than that.
LineTime ReadDayOfColumn(std::string_view value) {
  constexpr size_t shortest = 6, longest = 30, longestClock = 8;
  if (value.size() < shortest || value.size() > longest) return {};
  if (!IsDigit(value[0]) && ParseMonth(value) == 0) value.remove_prefix(value.find(' ') + 1);  // the day of the week
  constexpr size_t lengthOfNumber = 8;  // "20261201"; others may count anything
  if (IsAllDigits(value) && (value.size() != lengthOfNumber || !value.starts_with("20"))) return {};
  if (value.empty() || (!IsDigit(value[0]) && ParseMonth(value) == 0)) return {};
  // A date alone gets midnight, since GetHour and GetSecond would read it as seconds since 1970 if
  // the clock were empty.
  std::string_view day = value, clock = "00:00:00";
  if (const size_t colon = value.find(':'); colon != value.npos) {
    // "12/1/26 8:03 AM" has its colon at 9, so `start` is 7, the blank before the 8. The clock
    // becomes "8:03 AM" and the day "12/1/26".
    const size_t start = value.find_last_not_of("0123456789", colon - 1);
    if (start == value.npos || !AreDigits(value, colon + 1, 2)) return {};
    clock = value.substr(start + 1);
    day = value.substr(0, value.find_last_not_of(" ,T", start) + 1);
    if (clock.size() > longestClock) return {};
  }
  const size_t month = std::min(day.find_first_not_of("0123456789"), day.size());
  // ReadDayAtEnd needs divided words, so "01DEC2026" is checked here: the name begins at 2, and
  // only digits follow from 5 on.
  const bool isOneWord = ParseMonth(day.substr(month)) > 0 && AreDigits(day, month + 3, day.size() - month - 3);
  const LineTime time = ReadDayAtEnd(day);
  // The date must fill the value: "3 x 2026-12-01" ends with one, but is turned away.
  return isOneWord || (time.hasYear && time.day == day) ? LineTime{day, clock} : LineTime();
}

// "2026-12-01", "01.12.26": earlier versions know no other days, and have noted rows by these.
bool IsPlainDay(std::string_view value) {
  constexpr size_t shortest = 8, longest = 10;
  return value.size() >= shortest && value.size() <= longest &&
         value.find_first_not_of("0123456789-/.") == value.npos && !IsAllDigits(value);
}

// In the row of a table. A comma with a blank behind it stands within a value.
LineTime FindColumnOfDay(std::string_view row) {
  LineTime first;
  for (size_t at = 0; at < row.size();) {
    size_t end = row.find_first_of(",;\t|\"", at);
    while (end < row.size() && row.substr(end, 2) == ", ") end = row.find_first_of(",;\t|\"", end + 1);
    end = std::min(end, row.size());
    const std::string_view value = row.substr(at, end - at);
    const LineTime time = ReadDayOfColumn(value);
    // Wins over a day in another form further in front: "01DEC2026;2026-12-02" gives the second
    // column.
    if (time && IsPlainDay(value)) return time;
    if (!first) first = time;
    at = end + 1;
  }
  return first;
}

// Seconds or milliseconds since 1970.
std::string_view FindSeconds(std::string_view line) {
  constexpr size_t seconds = 10, milliseconds = 13;
  for (size_t at = line.find('1'); at != line.npos; at = line.find('1', at + 1)) {
    if (at > 0 && (IsDigit(line[at - 1]) || IsLetter(line[at - 1]) || line[at - 1] == '.')) continue;
    size_t end = at;
    while (end < line.size() && IsDigit(line[end])) end++;
    // Of milliseconds the first ten digits are the seconds, so both units give the same.
    if (end - at == seconds || end - at == milliseconds) return line.substr(at, seconds);
    at = end - 1;
  }
  return {};
}

// Reads only the digits in front: "10:00:00" gives 10. Without any, or where the number is too
// large, from_chars leaves the 0.
uint64_t ReadNumber(std::string_view text) {
  uint64_t number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

}  // namespace

uint64_t LineTime::GetHour() const {
  constexpr uint64_t hour = 3600;
  // A key and not a time: "10:00:00" adds 10 to a hundredfold hash of the day, so an hour of two
  // digits never reaches the next hundred. Such keys do not follow the order of the days.
  return clock.empty() ? ReadNumber(day) / hour : HashText(day) * uint64_t{100} + ReadNumber(clock);
}

// With a clock this goes by its text: "9:00:00" and "09:00:00" differ here, while GetHour reads 9
// from both.
uint64_t LineTime::GetSecond() const {
  return clock.empty() ? ReadNumber(day) : uint64_t{HashText(day)} << 32 | HashText(clock);
}

uint64_t LineTime::HashTextAround(std::string_view line) const {
  size_t start = line.size(), end = 0;
  for (std::string_view part : {day, clock}) {
    // The day may come from a header, and the clock may be the midnight of ReadDayOfColumn;
    // neither stands in this line. If no part does, `start` stays at the end, and the upper half
    // of the result covers the whole line.
    if (part.empty() || part.data() < line.data() || part.data() >= line.data() + line.size()) continue;
    const auto at = static_cast<size_t>(part.data() - line.data());
    start = std::min(start, at);
    end = std::max(end, at + part.size());
  }
  // This also passes the last three digits of milliseconds since 1970, which FindSeconds leaves
  // behind its result.
  size_t fraction = end;  // "10:00:00,123 INFO", but not "10:00:00,123,paid"
  if (fraction < line.size() && (line[fraction] == '.' || line[fraction] == ',')) fraction++;
  while (fraction < line.size() && IsDigit(line[fraction])) fraction++;
  if (fraction == line.size() || line[fraction] != ',') end = fraction;
  return uint64_t{HashText(line.substr(0, start))} << 32 | HashText(line.substr(end));
}

LineTime LineTimes::Find(std::string_view line) {
  constexpr std::string_view dateHeader = "#Date: ";
  constexpr size_t dateLength = 10;
  if (line.starts_with(dateHeader)) dayOfLog = line.substr(dateHeader.size(), dateLength);
  if (line.starts_with('#')) return {};
  std::string_view firstClock;
  for (size_t colon = line.find(':'); colon != line.npos; colon = line.find(':', colon + 1)) {
    const std::string_view clock = ReadClock(line, colon);
    if (clock.empty()) continue;
    const std::string_view before = line.substr(0, static_cast<size_t>(clock.data() - line.data()));
    // `lastDay` holds the day and all that stood between it and the clock, as "01/Dec/2026:",
    // while `lastDayLength` is 11, without the colon. Where the same text comes again,
    // ReadDayAtEnd is not needed. The result must point into this line and not into `lastDay`,
    // because HashTextAround finds it by its address.
    if (!lastDay.empty() && before.ends_with(lastDay))
      return {before.substr(before.size() - lastDay.size(), lastDayLength), clock, lastHasYear};
    if (LineTime time = ReadDayAtEnd(before)) {
      time.clock = clock;
      time.hasYear = time.hasYear || HasYearBehind(line.substr(before.size() + clock.size()));
      lastDay = before.substr(static_cast<size_t>(time.day.data() - line.data()));
      lastDayLength = time.day.size();
      lastHasYear = time.hasYear;
      return time;
    }
    if (!dayOfLog.empty()) return {dayOfLog, clock};  // dates behind it may be those of pages
    // The search goes on, as a later clock may have a date in front.
    if (firstClock.empty()) firstClock = clock;
    // Moves to the second colon of this clock, behind which the loop looks for the next one.
    colon += 3;
  }
  if (!firstClock.empty()) return {FindDay(line), firstClock};
  if (const std::string_view seconds = FindSeconds(line); !seconds.empty()) return {seconds, {}};
  // Once a day with a clock or a header with a date was seen, a line without a clock is not given
  // the date of a column.
  const bool hasClocks = !lastDay.empty() || !dayOfLog.empty();
  return hasClocks ? LineTime() : FindColumnOfDay(line);
}

// The first line with a time decides for the whole text. Without one the result is empty, and
// LeaveOutKnownOutput leaves out nothing.
std::optional<bool> HaveYears(std::string_view log) {
  LineTimes times;
  // Removes the line and its line break; std::min keeps a last line without one from going beyond
  // the end.
  for (size_t end; !log.empty(); log.remove_prefix(std::min(end + 1, log.size()))) {
    end = std::min(log.find('\n'), log.size());
    if (const LineTime time = times.Find(log.substr(0, end))) return time.hasYear;
  }
  return {};
}
