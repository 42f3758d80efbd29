/*
 * Brings the date and time of a log entry into one normalized form and into seconds, whatever
 * fields and layouts the log uses. GetNormalizedDateTime joins the results of GetNormalizedDate
 * and GetNormalizedTime, FinishDateTime shifts them, and GetDateTimeSeconds turns the field into a
 * number. Each result is kept in the entry, so ForgetDateTime must run before the entry serves
 * another line. A part that cannot be read sets dateTimeCorrupt, which spoils the whole.
 */
#include "base/dates.h"
#include "base/log_dates.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_entry.h"

constexpr std::string_view beginOfDay = "00:00:00";

static bool SaysNothing(std::string_view text) {
  return text.empty() || text[0] == '(' || text[0] == '{';
}

void LogEntry::ForgetDateTime() {
  // Empty views and unset seconds mean "not worked out yet"; one left over would give the next
  // line the date of this one.
  dateTimeCorrupt = false;
  normalizedDate = {};
  normalizedTime = {};
  normalizedDateTime = {};
  dateTimeSeconds.reset();
}

void LogEntry::Reset() {
  ForgetDateTime();
  ClearField(layout->numbers.dateTime);
}

// The date comes from the line's date field, its date_time field, or the date that is in force for the whole file.
std::string_view LogEntry::GetNormalizedDate() {
  if (!normalizedDate.empty()) return normalizedDate;
  const LogFieldNumbers& numbers = layout->numbers;
  auto parse = [this](std::string_view text) {
    return ParseLogDate(text, layout->dateFormat, entries.GetMissingYear());
  };
  std::string_view globalDate = entries.GetGlobalDate();
  std::string_view own = RawValue(numbers.date == -1 ? numbers.dateTime : numbers.date);
  // The file's date steps in at once where the line's own field says nothing, and again below when
  // neither the date field nor date_time can be read.
  auto date = parse(SaysNothing(own) && !globalDate.empty() ? globalDate : own);
  if (IsCorrupt(date) && numbers.date != -1) date = parse(RawValue(numbers.dateTime));
  if (IsCorrupt(date) && !globalDate.empty()) date = parse(globalDate);
  if (IsCorrupt(date)) dateTimeCorrupt = true;
  return normalizedDate = texts.Copy(date);
}

std::string_view LogEntry::GetNormalizedTime() {
  if (!normalizedTime.empty()) return normalizedTime;
  const LogFieldNumbers& numbers = layout->numbers;
  // A derived date_time is itself made from date and time, so it cannot be a source for the time.
  bool hasOnlyDate = numbers.time == -1 && (numbers.dateTime == -1 || layout->fields[numbers.dateTime].derived);
  if (hasOnlyDate) {
    // Some logs write the time into the same field.
    std::string_view date = RawValue(numbers.date);
    auto time = ParseLogTime(HoldsOnlyDate(date) ? "" : date, layout->timeFormat);
    // A missing time is no fault here: the entry counts from midnight and is not marked corrupt.
    return normalizedTime = IsCorrupt(time) ? beginOfDay : texts.Copy(time);
  }
  std::string_view text = RawValue(numbers.time == -1 ? numbers.dateTime : numbers.time);
  if (numbers.time == -1 && HoldsOnlyDate(text)) return normalizedTime = beginOfDay;
  auto time = ParseLogTime(text, layout->timeFormat);
  if (IsCorrupt(time) && numbers.time != -1) time = ParseLogTime(RawValue(numbers.dateTime), layout->timeFormat);
  if (IsCorrupt(time) && layout->isTable) return normalizedTime = beginOfDay;  // "all day"
  if (IsCorrupt(time)) dateTimeCorrupt = true;
  return normalizedTime = texts.Copy(time);
}

std::string_view LogEntry::GetNormalizedDateTime() {
  if (!normalizedDateTime.empty()) return normalizedDateTime;
  // Both parts must be worked out before the flag is tested, because either may set it.
  std::string_view date = GetNormalizedDate();
  std::string_view time = GetNormalizedTime();
  if (dateTimeCorrupt) return normalizedDateTime = corruptDateTime;
  char* text = texts.Take(date.size() + 1 + time.size());
  date.copy(text, date.size());
  text[date.size()] = ' ';
  time.copy(text + date.size() + 1, time.size());
  return normalizedDateTime = {text, date.size() + 1 + time.size()};
}

// The date and time as reports show it: shifted by the option "date_offset".
std::string_view LogEntry::FinishDateTime() {
  std::string_view dateTime = GetNormalizedDateTime();
  if (dateTimeCorrupt || layout->dateOffset == 0) return dateTime;
  int64_t seconds = ParseDateTimeToEpoch(dateTime);
  // A shift that would end at 0 or below is left out: 3600 seconds with an offset of -3600 stay
  // 3600.
  if (seconds + layout->dateOffset > 0) seconds += layout->dateOffset;
  dateTimeSeconds = seconds;
  return texts.Copy(FormatLogDateTime(seconds));
}

// What a script has put into date_time when that was finished already, in whatever layout.
std::string_view LogEntry::NormalizeDateTime(std::string_view text) {
  // The view comes back uncopied and lives only as long as the given text.
  if (IsNormalizedDateTime(text)) return text;
  auto date = ParseLogDate(text, layout->dateFormat, entries.GetMissingYear());
  auto time = ParseLogTime(text, layout->timeFormat);
  // Date and time fall back to automatic recognition separately, so one that fits the profile's
  // format keeps that reading.
  if (IsCorrupt(date)) date = ParseLogDate(text, ParseDateFormatName("auto"), entries.GetMissingYear());
  if (IsCorrupt(time)) time = ParseLogTime(text, ParseTimeFormatName("auto"));
  const std::string_view clock = HoldsOnlyDate(text) ? beginOfDay : std::string_view(time);
  if (IsCorrupt(date) || clock == corruptDateTime) return corruptDateTime;
  return texts.Copy(std::string(date).append(" ").append(clock));
}

int64_t LogEntry::GetDateTimeSeconds() {
  std::string_view dateTime = GetFieldValue(layout->numbers.dateTime);
  // FinishDateTime may have set the seconds already, with the shift included; they are not worked
  // out twice.
  if (!dateTimeSeconds) dateTimeSeconds = ParseDateTimeToEpoch(dateTime);
  return *dateTimeSeconds;
}
