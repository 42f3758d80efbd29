#include "loading/profiles/date_order.h"

#include <algorithm>
#include <array>
#include <climits>
#include <ctime>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/dates.h"
#include "config/config_node.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "loading/line_cutter.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_entry.h"
#include "logs/entries/log_filters.h"
#include "logs/entries/log_options.h"
#include "logs/sources/log_data_reader.h"

namespace {

using Numbers = std::array<int, 3>;  // of a date, as they stand in the log

// Nothing unless the text begins with numbers of one or two digits and a third one, with "/" or "-" between them.
std::optional<Numbers> ReadDateParts(std::string_view text) {
  constexpr size_t mostDigits[] = {2, 2, 4};
  Numbers numbers{};
  for (size_t i = 0; i < numbers.size(); i++) {
    if (i > 0 && (text.empty() || !Contains("/-", text[0]))) return std::nullopt;
    if (i > 0) text.remove_prefix(1);
    size_t digits = 0;
    for (; digits < text.size() && digits <= mostDigits[i] && IsDigit(text[digits]); digits++)
      numbers[i] = numbers[i] * 10 + (text[digits] - '0');
    if (digits == 0 || digits > mostDigits[i]) return std::nullopt;
    text.remove_prefix(digits);
  }
  return numbers;
}

struct Order {
  size_t year, month, day;  // their places among the numbers
};
constexpr Order monthFirst = {2, 0, 1}, dayFirst = {2, 1, 0}, yearFirst = {0, 1, 2};
constexpr const Order* orders[] = {&monthFirst, &dayFirst, &yearFirst};

// Days since 1970, or nothing when there is no such date.
std::optional<int64_t> GetDay(const Numbers& date, const Order& order) {
  const int year = date[order.year] < 100 ? 2000 + date[order.year] : date[order.year];
  const int month = date[order.month], day = date[order.day];
  if (month < 1 || month > 12 || day < 1 || day > 31 || day > GetDaysInMonth(month, year)) return std::nullopt;
  return DateToDays(year, month, day);
}

// The different dates of a log.
class DateSearch {
 public:
  explicit DateSearch(Profile& profile)
      : entries(profile), entry(entries.GetFreeLogEntry()), options(profile.Prepared<LogOptions>()) {
    const LogFieldNumbers& numbers = profile.GetLogFields().Numbers();
    field = numbers.date == -1 ? numbers.dateTime : numbers.date;
  }

  void Read(std::string_view line) {
    entry->StartLine(line);
    if (entry->IsRejectedByFormat() || ApplyParsingFilters(*entry) == FilterResult::Reject) return;
    if (const auto date = ReadDateParts(entry->GetLineValue(field))) dates.insert(*date);
  }
  // Until a second date comes.
  void ReadFiles(LogSource& source);

  std::set<Numbers> dates;

 private:
  void ReadFile(LogDataReader& reader);

  LogEntries entries;
  LogEntry* entry;
  const LogOptions& options;
  int field;
};

void DateSearch::ReadFile(LogDataReader& reader) {
  constexpr size_t blockSize = 256 << 10;
  LineCutter cutter(options.format);
  std::string text;
  for (size_t n = 1; n > 0;) {
    const size_t rest = text.size();
    text.resize(rest + blockSize);
    n = reader.Read(text.data() + rest, blockSize);
    text.resize(RemoveHoles(text.data(), rest + n));
    char* at = text.data();
    std::string_view line;
    while (cutter.Next(at, text.data() + text.size(), n == 0, line)) {
      Read(line);
      if (dates.size() > 1) return;
    }
    text.erase(0, static_cast<size_t>(at - text.data()));
  }
}

void DateSearch::ReadFiles(LogSource& source) {
  LogDataReader reader(source);
  while (dates.size() < 2 && reader.NextFile()) {
    // What is no file, such as a command, may go on for ever.
    if (source.GetFileSize() > 0) ReadFile(reader);
  }
}

// The order that makes dates of the most numbers, and with them the shortest log.
const Order* FindOrderOfShortestLog(const std::set<Numbers>& dates) {
  const Order* best = nullptr;
  std::pair<int64_t, int64_t> fewest;  // of numbers that are no date, then of days
  for (const Order* order : orders) {
    int64_t wrong = 0, first = INT64_MAX, last = INT64_MIN;
    for (const Numbers& date : dates) {
      const std::optional<int64_t> day = GetDay(date, *order);
      if (!day) wrong++;
      first = std::min(first, day.value_or(first));
      last = std::max(last, day.value_or(last));
    }
    if (first > last) continue;
    const std::pair cost(wrong, last - first);
    if (best && cost >= fewest) continue;
    best = order;
    fewest = cost;
  }
  return best;
}

// For a log of one day, which was written at `time` at the latest: the order that makes it this day, else the latest
// year before.
const Order* FindOrderByTime(const Numbers& date, time_t time) {
  tm local;
  localtime_r(&time, &local);
  const int64_t today = DateToDays(local.tm_year + 1900, local.tm_mon + 1, local.tm_mday);
  const Order* best = nullptr;
  std::pair<bool, int> highest;
  for (const Order* order : orders) {
    const std::optional<int64_t> day = GetDay(date, *order);
    if (!day) continue;
    const std::pair value(*day == today, *day > today ? 0 : date[order->year]);
    if (best && value <= highest) continue;
    best = order;
    highest = value;
  }
  return best;
}

}  // namespace

void ChooseDateOrder(ConfigNode* profile, ConfigNode* answers, const LogSample& sample) {
  const std::string format(OptionText(profile, "log.format.date_format", "auto"));
  if (format != "auto" && !format.starts_with("m/d/")) return;
  DateSearch search(GetProfile(profile));
  for (const LogSample::File& file : sample.files) {
    for (const std::string& line : file.lines) search.Read(line);
  }
  if (search.dates.size() == 1) {
    auto source = CreateLogSourcesFromNode(nullptr, answers->FindSubnode("log_source"), ReadMode::Sample);
    search.ReadFiles(*source);
  }
  if (search.dates.empty()) return;
  const int64_t latestTime = sample.files[0].latestTime;
  const Order* order = search.dates.size() > 1
                           ? FindOrderOfShortestLog(search.dates)
                           : FindOrderByTime(*search.dates.begin(), latestTime > 0 ? latestTime : time(nullptr));
  if (order == &yearFirst) SetNodeString(profile, "log.format.date_format", "y/m/d");
  if (order == &dayFirst) {
    SetNodeString(profile, "log.format.date_format", "d/m/" + (format == "auto" ? "yyyy" : format.substr(4)));
  }
}
