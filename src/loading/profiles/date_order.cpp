#include "loading/profiles/date_order.h"

#include <optional>
#include <string>
#include <vector>

#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "loading/line_cutter.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_entry.h"
#include "logs/entries/log_options.h"
#include "logs/sources/log_data_reader.h"

namespace {

enum class Order { None, Open, DayFirst, MonthFirst };  // None: it is no date of this kind

// Takes a number of one or two digits and the character behind it. 0 when there is none.
int TakeNumber(std::string_view& text) {
  int number = 0;
  size_t digits = 0;
  for (; digits < text.size() && IsDigit(text[digits]); digits++) number = number * 10 + (text[digits] - '0');
  const bool fits = digits >= 1 && digits <= 2 && digits < text.size() && Contains("/-", text[digits]);
  text.remove_prefix(fits ? digits + 1 : 0);
  return fits ? number : 0;
}

Order FindOrder(std::string_view date) {
  constexpr int mostMonths = 12;
  const int first = TakeNumber(date);
  const int second = first == 0 ? 0 : TakeNumber(date);
  if (second == 0 || date.empty() || !IsDigit(date[0])) return Order::None;
  if (first > mostMonths) return Order::DayFirst;
  return second > mostMonths ? Order::MonthFirst : Order::Open;
}

// Reads dates until one of them says which number is the day.
class OrderSearch {
 public:
  explicit OrderSearch(Profile& profile)
      : entries(profile), entry(entries.GetFreeLogEntry()), options(profile.Prepared<LogOptions>()) {
    const LogFieldNumbers& numbers = profile.GetLogFields().Numbers();
    field = numbers.date == -1 ? numbers.dateTime : numbers.date;
  }

  // False when it is found.
  bool GoesOnBehind(std::string_view line) {
    entry->StartLine(line);
    const Order order = entry->IsRejectedByFormat() ? Order::None : FindOrder(entry->GetLineValue(field));
    if (order != Order::None) found = order;
    return order == Order::None || order == Order::Open;
  }
  bool GoesOnBehind(const LogSample& sample) {
    for (const LogSample::File& file : sample.files) {
      for (const std::string& line : file.lines) {
        if (!GoesOnBehind(line)) return false;
      }
    }
    return true;
  }
  void SearchFiles(LogSource& source);

  Order found = Order::None;

 private:
  bool GoesOnBehindFile(LogDataReader& reader);

  LogEntries entries;
  LogEntry* entry;
  const LogOptions& options;
  int field;
};

bool OrderSearch::GoesOnBehindFile(LogDataReader& reader) {
  constexpr size_t blockSize = 256 << 10;
  LineCutter cutter(options.format);
  std::string text;
  for (size_t n = 1; n > 0;) {
    const size_t rest = text.size();
    text.resize(rest + blockSize);
    n = reader.Read(text.data() + rest, blockSize);
    text.resize(rest + n);
    char* at = text.data();
    std::string_view line;
    while (cutter.Next(at, text.data() + text.size(), n == 0, line)) {
      if (!GoesOnBehind(line)) return false;
    }
    text.erase(0, static_cast<size_t>(at - text.data()));
  }
  return true;
}

void OrderSearch::SearchFiles(LogSource& source) {
  LogDataReader reader(source);
  while (reader.NextFile()) {
    // What is no file, such as a command, may go on for ever.
    if (source.GetFileSize() > 0 && !GoesOnBehindFile(reader)) return;
  }
}

}  // namespace

void ChooseDateOrder(ConfigNode* profile, ConfigNode* answers, const LogSample& sample) {
  const std::string format(OptionText(profile, "log.format.date_format", "auto"));
  const bool isMonthFirst = format == "auto" || format.starts_with("m/d/");
  OrderSearch search(GetProfile(profile));
  if (!isMonthFirst || (search.GoesOnBehind(sample) && search.found == Order::None)) return;
  if (search.found == Order::Open) {
    auto source = CreateLogSourcesFromNode(nullptr, answers->FindSubnode("log_source"), ReadMode::Sample);
    search.SearchFiles(*source);
  }
  if (search.found != Order::DayFirst) return;
  SetNodeString(profile, "log.format.date_format", format == "auto" ? "d/m/yyyy" : "d/m/" + format.substr(4));
}
