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
#include "loading/profiles/file_lines.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_entry.h"
#include "logs/entries/log_filters.h"
#include "logs/entries/log_options.h"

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
      : options(profile.Prepared<LogOptions>()), entries(profile), entry(entries.GetFreeLogEntry()) {
    const LogFieldNumbers& numbers = profile.GetLogFields().Numbers();
    field = numbers.date == -1 ? numbers.dateTime : numbers.date;
  }

  // Whether the line has another date than those before it.
  bool Read(std::string_view line) {
    entry->StartLine(line);
    if (entry->IsRejectedByFormat() || ApplyParsingFilters(*entry) == FilterResult::Reject) return false;
    const auto date = ReadDateParts(entry->GetLineValue(field));
    return date && dates.insert(*date).second;
  }

  const LogOptions& options;
  std::set<Numbers> dates;

 private:
  LogEntries entries;
  LogEntry* entry;
  int field;
};

// What the dates of a log are in an order of their numbers.
struct DatedLog {
  const Order* order;
  int64_t wrong = 0;  // numbers that are no date
  int64_t first = INT64_MAX, last = INT64_MIN;
  std::set<int> daysOfMonth{};

  int64_t CountDays() const { return last - first + 1; }
};

// Of the orders that make dates of the most numbers, the one with the shortest log, and those that come near it: the
// log may go on so that they are the better ones.
std::vector<DatedLog> FindLikelyOrders(const std::set<Numbers>& dates) {
  std::vector<DatedLog> found;
  for (const Order* order : orders) {
    DatedLog log{order};
    for (const Numbers& date : dates) {
      const std::optional<int64_t> day = GetDay(date, *order);
      if (!day) {
        log.wrong++;
        continue;
      }
      log.first = std::min(log.first, *day);
      log.last = std::max(log.last, *day);
      log.daysOfMonth.insert(date[order->day]);
    }
    if (!log.daysOfMonth.empty()) found.push_back(std::move(log));
  }
  const auto cost = [](const DatedLog& log) { return std::pair(log.wrong, log.CountDays()); };
  std::ranges::stable_sort(found, {}, cost);
  if (found.empty()) return found;
  constexpr int64_t near = 4;
  std::erase_if(found, [best = cost(found[0])](const DatedLog& log) {
    return log.wrong > best.first || log.CountDays() >= near * best.second;
  });
  return found;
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
  std::vector<DatedLog> likely = FindLikelyOrders(search.dates);
  if (likely.size() > 1) {
    ReadFilesAgain(answers, search.options.format, [&](const std::string&, std::string_view line) {
      if (search.Read(line)) likely = FindLikelyOrders(search.dates);
      return likely.size() > 1 ? AfterLine::GoOn : AfterLine::Enough;
    });
  }
  if (likely.empty()) return;
  const int64_t latestTime = sample.files[0].latestTime;
  // Of dates that are near each other in several orders: tables of months have the first day of each.
  const auto countDaysOfMonth = [](const DatedLog& log) { return log.daysOfMonth.size(); };
  const Order* order = search.dates.size() > 1
                           ? std::ranges::min_element(likely, {}, countDaysOfMonth)->order
                           : FindOrderByTime(*search.dates.begin(), latestTime > 0 ? latestTime : time(nullptr));
  if (order == &yearFirst) SetNodeString(profile, "log.format.date_format", "y/m/d");
  if (order == &dayFirst) {
    SetNodeString(profile, "log.format.date_format", "d/m/" + (format == "auto" ? "yyyy" : format.substr(4)));
  }
}
