/*
 * Reads filter texts into trees of FilterCondition. MakeFilter collects the conditions of a view
 * under one "all"; each text goes to a FilterReader of its own, which moves one cursor from left
 * to right and raises an error at what it does not understand. Dates become a TimeRange with both
 * ends included, in seconds since 1970 by the local clock, so the current time is shifted by
 * GetTimeByClock before it is compared with them. Field names are resolved to numbers here, while
 * items and patterns stay texts.
 */
#include "reports/filter_condition.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <type_traits>
#include <utility>

#include "base/dates.h"
#include "base/errors.h"
#include "base/regexp.h"
#include "base/split_string.h"
#include "base/sstring.h"
#include "config/database_fields.h"
#include "config/profile.h"
#include "reports/report_view.h"
#include "script/parser/text_cursor.h"

using Kind = FilterCondition::Kind;

namespace {

// --- Dates and numbers

constexpr int secondsPerDay = 86'400;

// Logs have no dates before 1970, but a filter may name one.
int64_t GetSecondsSince1970(std::string_view date) {
  const DateTimeParts parts = ParseDateTimeString(date);
  return DateToDays(parts.year, parts.month, parts.day) * secondsPerDay + parts.hour * 3600 + parts.minute * 60 +
         parts.second;
}

// The item "05/Mar/2024 14:__:__" for "05/Mar/2024 14": a date or time may leave out what is finer, and a month or year
// is also written as reports show it, "Mar/2024". Nothing for what is no date, such as 31/Feb/2024.
std::string FindDateItem(std::string_view text) {
  constexpr std::string_view blanks = "__/___/____ __:__:__";
  constexpr size_t month = 8, year = 4;
  // Puts blanks in front of a short form: "Mar/2024" has 8 characters and gets "__/", "2024" has 4
  // and gets "__/___/". The next step fills up the end, so that all forms have the same 20 places.
  std::string typed(blanks.substr(0, text.size() == month ? 3 : text.size() == year ? 7 : 0));
  typed += text;
  if (typed.size() < blanks.size()) typed += blanks.substr(typed.size());
  // The same time in full, cut at each level from the year down: one of these is the text.
  constexpr std::pair<size_t, size_t> levels[] = {{7, 4}, {3, 3}, {0, 2}, {12, 2}, {15, 2}, {18, 2}};
  // A date that does not exist cannot come back from seconds as itself, so it equals none of the
  // levels below.
  const DateTimeParts parts = SecondsToParts(GetSecondsSince1970(typed));
  char whole[40];
  snprintf(whole, sizeof whole, "%02d/%s/%04d %02d:%02d:%02d", parts.day, GetMonthAbbreviation(parts.month), parts.year,
           parts.hour, parts.minute, parts.second);
  std::string item(blanks);
  for (auto [start, length] : levels) {
    item.replace(start, length, whole + start, length);
    // Case is ignored, but the result has the spelling of the log: "05/mar/2024" gives
    // "05/Mar/2024 __:__:__".
    if (EqualsIgnoreCase(item, typed)) return item;
  }
  return "";
}

TimeRange GetTimeOfItem(const std::string& dateItem) {
  const int64_t first = GetSecondsSince1970(dateItem);
  // The last second still belongs to the period, hence the - 1: the item of the hour 14 ends at
  // 14:59:59.
  return {first, first + GetDateBucketSeconds(dateItem) - 1};
}

// From one to the other, whichever was named first.
TimeRange GetTimeBetween(const TimeRange& a, const TimeRange& b) {
  // Only when b ends before a begins are they swapped. Periods that overlap run from the start of
  // a to the end of b.
  return b.last < a.first ? TimeRange{b.first, a.last} : TimeRange{a.first, b.last};
}

[[noreturn]] void RaiseNoDate(std::string_view text, std::string_view furtherForms = "") {
  throw PlainError("'" + std::string(text) + "' is no date. Write it like 05/Mar/2024 or 05/Mar/2024 14:30:00" +
                   std::string(furtherForms));
}

TimeRange ReadPeriod(std::string_view text) {
  const std::string item = FindDateItem(text);
  if (item.empty()) RaiseNoDate(text);
  return GetTimeOfItem(item);
}

double ReadNumber(std::string_view text) {
  double number = 0;
  // The fixed format has no exponents, so "1e5" stops at the "e" and is refused for its rest.
  // "inf" and "nan" are read as numbers, which is why the result must also be finite.
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, std::chars_format::fixed);
  if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(number)) {
    throw PlainError("'" + std::string(text) + "' is no number. Write it with digits alone, like size > 5000000");
  }
  return number;
}

// What the clock shows here at a time, in seconds since 1970: logs have such times.
int64_t GetTimeByClock(int64_t time) {
  tm parts{};
  localtime_r(&time, &parts);
  // Adds the offset from UTC, 7200 where clocks are two hours ahead. Dividing the sum by the
  // seconds of a day then gives the local day.
  return time + parts.tm_gmtoff;
}

std::string GetItemOfMonth(int64_t day) {
  return FindDateItem(std::string_view(FormatLogDateTime(day * secondsPerDay)).substr(3, 8));
}

// --- Days

TimeRange GetTimeOfDays(int64_t first, int64_t last) {
  // Days are counted from 1970 and both belong to the time: day 0 alone is 0 to 86399.
  return {first * secondsPerDay, (last + 1) * secondsPerDay - 1};
}

// The days of "2026", "2026-05" or "2026-05-31".
std::optional<TimeRange> FindPeriod(std::string_view text) {
  constexpr std::string_view year = "2026", month = "2026-05", day = "2026-05-31";
  // The three lengths are the only ones allowed, which also keeps the index into `day` below
  // within its text.
  if (text.size() != year.size() && text.size() != month.size() && text.size() != day.size()) return {};
  for (size_t i = 0; i < text.size(); i++) {
    // The sample serves as the pattern: a digit where it has a digit, otherwise the same
    // character.
    if (IsDigit(day[i]) ? !IsDigit(text[i]) : text[i] != day[i]) return {};
  }
  std::string date(text.substr(0, year.size()));
  if (text.size() >= month.size()) {
    const int number = (text[5] - '0') * 10 + text[6] - '0';
    // Checked before the month's name is looked up, so that only 1 to 12 get there.
    if (number < 1 || number > 12) return {};
    date = std::string(GetMonthAbbreviation(number)) + '/' + date;
  }
  // "2026-05-31" has become "May/2026" and now gets its day in front: "31/May/2026". FindDateItem
  // then refuses days that the month does not have.
  if (text.size() == day.size()) date = std::string(text.substr(month.size() + 1)) + '/' + date;
  const std::string item = FindDateItem(date);
  return item.empty() ? std::nullopt : std::optional(GetTimeOfItem(item));
}

// `now` is the time by the clock here.
std::optional<TimeRange> FindDaysAt(std::string_view text, int64_t now) {
  const int64_t today = now / secondsPerDay;
  // On the 15th this goes back 14 days.
  const int64_t firstOfMonth = today - SecondsToParts(now).day + 1;
  if (text == "today") return GetTimeOfDays(today, today);
  if (text == "yesterday") return GetTimeOfDays(today - 1, today - 1);
  // Whole days before today, without today itself; "recentdays:7" counts today as one of its
  // seven.
  if (text == "last7") return GetTimeOfDays(today - 7, today - 1);
  if (text == "last30") return GetTimeOfDays(today - 30, today - 1);
  if (text == "month") return GetTimeOfItem(GetItemOfMonth(firstOfMonth));
  // The day before the first of this month lies in the last month, however long that is.
  if (text == "lastmonth") return GetTimeOfItem(GetItemOfMonth(firstOfMonth - 1));
  const size_t divider = text.find('~');
  const std::optional<TimeRange> first = FindPeriod(text.substr(0, divider));
  // Without a "~" the whole text was one period, and it is the answer, found or not.
  if (!first || divider == text.npos) return first;
  const std::string_view end = text.substr(divider + 1);
  std::optional<TimeRange> last = FindPeriod(end);
  // "2026-02-31" is no date, so it is read as "2026-02", whose end is the last second of February.
  // GetTimeBetween takes only that end when the first period does not lie later.
  if (!last && end.ends_with("-31")) last = FindPeriod(end.substr(0, end.size() - 3));  // whatever the last day is
  return last ? std::optional(GetTimeBetween(*first, *last)) : std::nullopt;
}

// --- The text as a whole

FilterCondition Combine(Kind kind, std::vector<FilterCondition> parts) {
  // A single part needs no node around it. No parts give the default condition, the same that
  // "true" is read as, so an empty filter text is no error.
  if (parts.size() == 1) return std::move(parts[0]);
  if (parts.empty()) return {};
  return {.kind = kind, .parts = std::move(parts)};
}

// Reads a filter by recursive descent. Filters come from addresses, so from anybody: they have no words for anything
// but conditions, and one that is not understood to its end is an error.
//
//   list       = [any] { "," [any] }                                  all must hold
//   any        = all { "or" all }
//   all        = condition { "and" condition }
//   condition  = "(" list ")" | ("not" | "!") condition | field comparison | word | short form
//   comparison = "within" text { "or" text } | ("matches" | "matches_regexp") text | ("<" | "<=" | ">" | ">=") value
//   word       = true | false | allroots | nofilters | incremental | days, see FindDays | session contains text |
//                session start value
//   short form = recentdays:N | daterange:DATE-DATE | singlefilter:FIELD:ITEM | singlelimit:FIELD:ITEM |
//                multifilter:FIELD:ITEM;ITEM | matches:FIELD:PATTERN | regexp:FIELD:EXPRESSION
//   value      = text | numbers and now() with + - * / and parentheses
//   text       = in quotes, or digits
class FilterReader {
 public:
  FilterReader(const DatabaseFieldSet& fields, std::string_view text, int64_t now, ItemNames names)
      : fields(fields), cursor(text, 0), now(GetTimeByClock(now)), names(names) {}

  FilterCondition Read() {
    FilterCondition condition = ReadList();
    // ReadList stops at what it cannot continue with, such as a ")" too many. Without this check
    // the rest of the text would be ignored.
    if (!cursor.AtEnd()) Raise();
    return condition;
  }

  // The text names days, and nothing else.
  FilterCondition ReadDays() const {
    if (const std::optional<TimeRange> days = FindDaysAt(cursor.text, now)) return MakeDuring(*days);
    throw Error("$lang_messages.ERROR_UNKNOWN_PERIOD", {cursor.text});
  }

 private:
  // --- Conditions

  FilterCondition ReadList() {
    std::vector<FilterCondition> parts;
    do {
      SkipBlanks();
      // Empty places are passed over, so "a,,b" is "a,b" and "()" reads like "true".
      if (!cursor.AtEnd() && *cursor != ',' && *cursor != ')') parts.push_back(ReadAny());
    } while (Take(","));
    return Combine(Kind::All, std::move(parts));
  }

  // "and" binds more tightly than "or", because each part is read by ReadAll: "a or b and c" is a
  // or (b and c).
  FilterCondition ReadAny() {
    std::vector<FilterCondition> parts;
    do parts.push_back(ReadAll());
    while (TakeWord("or"));
    return Combine(Kind::Any, std::move(parts));
  }

  FilterCondition ReadAll() {
    std::vector<FilterCondition> parts;
    do parts.push_back(ReadCondition());
    while (TakeWord("and"));
    return Combine(Kind::All, std::move(parts));
  }

  FilterCondition ReadCondition() {
    if (Take("(")) {
      // Counts only parentheses around lists, not those in arithmetic: ReadShortValue needs to
      // know whether a ")" can end its value.
      openLists++;
      FilterCondition condition = Nested([&] { return ReadList(); });
      openLists--;
      Expect(")");
      return condition;
    }
    // A field may be called like a word.
    if (const int field = TakeComparedField(); field >= 0) return ReadComparison(field);
    // Takes just the one condition that follows: "not a and b" is (not a) and b.
    if (Take("!") || TakeWord("not")) {
      FilterCondition condition{.kind = Kind::Not};
      condition.parts.push_back(Nested([&] { return ReadCondition(); }));
      return condition;
    }
    const size_t start = cursor.position;
    // Days come before names, since ReadName would stop at the first "-" of 2026-05-31.
    if (const std::optional<TimeRange> days = TakeDays()) return MakeDuring(*days);
    const std::string_view word = ReadName();
    // The ":" must follow directly: this is the cursor's own Take, which is called without passing
    // blanks first.
    if (cursor.Take(":")) return ReadShortForm(word, start);
    if (word == "true" || word == "allroots" || word == "nofilters" || word == "incremental") return {};
    if (word == "false") return {.kind = Kind::Nothing};
    if (word == "session" && TakeWord("contains")) {
      return {.kind = Kind::SessionContains, .text = ReadText(), .names = names};
    }
    if (word == "session" && TakeWord("start")) return {.kind = Kind::SessionStart, .time = ReadTime()};
    if (!word.empty() && fields.FindField(word) < 0) RaiseUnknown(word);
    // Back to the start of the word, so that the error shows it too. A known field without a
    // comparison ends up here.
    cursor.position = start;
    if (AtQuote())
      throw PlainError("In a filter the name of a database field stands to the left of what it is compared with");
    Raise();
  }

  std::optional<TimeRange> TakeDays() {
    const size_t start = cursor.position;
    const std::string_view text = TakeWhile([](char c) { return IsNameCharacter(c) || c == '-' || c == '~'; });
    std::optional<TimeRange> days = FindDaysAt(text, now);
    // What begins with a digit and has no comparison behind it is meant as days, so 2026-13 gets
    // an error about periods. Other words are given back to be read as names.
    if (!days && !text.empty() && IsDigit(text[0])) throw Error("$lang_messages.ERROR_UNKNOWN_PERIOD", {text});
    if (!days) cursor.position = start;
    return days;
  }

  // --- Comparisons

  // The field whose name stands here with a comparison behind it; -1, and nothing is passed, when there is none.
  int TakeComparedField() {
    SkipBlanks();
    const size_t start = cursor.position;
    const int field = fields.FindField(ReadName());
    SkipBlanks();
    const size_t comparison = cursor.position;
    const bool isCompared = field >= 0 && (*cursor == '<' || *cursor == '>' || TakeWord("within") ||
                                           TakeWord("matches") || TakeWord("matches_regexp"));
    // TakeWord has moved past the word in the test above. The cursor goes back in front of the
    // comparison, where ReadComparison reads it again, or to the start when there is none.
    cursor.position = isCompared ? comparison : start;
    return isCompared ? field : -1;
  }

  FilterCondition ReadComparison(int field) {
    RequireOfEntries(field);
    if (TakeWord("within")) return ReadItems(field);
    if (TakeWord("matches")) return MakePattern(Kind::Matches, field, ReadText());
    if (TakeWord("matches_regexp")) return MakePattern(Kind::MatchesRegexp, field, ReadText());
    // TakeComparedField found a comparison here, and the words are ruled out, so this is "<" or
    // ">".
    const bool isAbove = *cursor == '>';
    cursor.Advance(1);
    const bool isWithEnd = cursor.Take("=");
    if (field == fields.Numbers().dateTime) {
      const TimeRange period = ReadTime();
      TimeRange time;
      // The typed time may be a whole period. For '05/Mar/2024', ">" starts at 06/Mar 00:00:00 and
      // ">=" at 05/Mar 00:00:00, while "<" ends at 04/Mar 23:59:59 and "<=" at 05/Mar 23:59:59.
      // The other end keeps its default.
      if (isAbove) {
        time.first = isWithEnd ? period.first : period.last + 1;
      } else {
        time.last = isWithEnd ? period.last : period.first - 1;
      }
      return {.kind = Kind::During, .field = field, .time = time};
    }
    if (fields.GetField(field).HasItemNums()) {
      throw PlainError(
          "Error in statistics filter: numerical comparisons are supported only for date/time field, and "
          "numerical database fields");
    }
    const Kind kind = isAbove ? (isWithEnd ? Kind::AtLeast : Kind::Above) : isWithEnd ? Kind::AtMost : Kind::Below;
    // Text in quotes must be one plain number; only without quotes is arithmetic possible, so
    // '5*2' is refused and 5*2 is 10.
    return {.kind = kind, .field = field, .number = AtQuote() ? ReadNumber(ReadText()) : ReadValue()};
  }

  // "x within a or b" is "x within a or x within b".
  FilterCondition ReadItems(int field) {
    std::vector<FilterCondition> items;
    size_t end;
    do {
      items.push_back(MakeWithin(field, ReadText()));
      // Remembers the place in front of a possible "or". In "x within 'a' or y within 'b'" that
      // word belongs to ReadAny, and the cursor returns to it. An "or" between items is used up
      // here, so it binds more tightly than a following "and".
      end = cursor.position;
    } while (TakeWord("or") && (AtQuote() || (IsDigit(*cursor) && TakeComparedField() < 0)));
    cursor.position = end;
    return Combine(Kind::Any, std::move(items));
  }

  void RequireOfEntries(int field) const {
    const DatabaseFieldDef& definition = fields.GetField(field);
    if (!fields.IsSessionField(field) && definition.GetType() != DatabaseFieldType::Unique) return;
    throw PlainError(std::string(definition.GetName()) + " is counted by reports: log entries do not have it");
  }

  void RequireItems(int field) const {
    if (fields.GetField(field).HasItemNums()) return;
    throw PlainError(std::string("The field ") + fields.GetField(field).GetName() +
                     " holds numbers: compare it with <, <=, > or >=");
  }

  FilterCondition MakePattern(Kind kind, int field, std::string pattern) const {
    RequireItems(field);
    // The result is dropped: compiling serves as the check, so that a wrong expression fails while
    // the filter is read.
    if (kind == Kind::MatchesRegexp) CompileRegexp(pattern, false);  // raises when it is none
    return {.kind = kind, .field = field, .text = std::move(pattern), .names = names};
  }

  FilterCondition MakeWithin(int field, std::string item) const {
    RequireItems(field);
    const bool isEveryDate = item.empty() || item == "/";
    if (field == fields.Numbers().dateTime && !isEveryDate && item != "(empty)") {
      // Hours and finer, and anything from one time to another, become a time: "05/Mar/2024 14" is
      // 14:00:00 to 14:59:59. Days, months and years alone are not found here and stay items.
      if (const std::optional<TimeRange> time = FindTimeOfDay(item)) {
        return {.kind = Kind::During, .field = field, .time = *time};
      }
      std::string date = FindDateItem(item);
      // Only what is no date in the log's form is tried as "today" or "2026-05"; the error comes
      // when that fails too.
      if (date.empty()) {
        if (const std::optional<TimeRange> days = FindDaysAt(item, now)) return MakeDuring(*days);
        RaiseNoDate(item, ", or a period like 05/Mar/2024 14:05 - 05/Mar/2024 14:20");
      }
      item = std::move(date);
    }
    return {.kind = Kind::Within, .field = field, .text = std::move(item), .names = names};
  }

  // --- Short forms

  FilterCondition ReadShortForm(std::string_view word, size_t start) {
    if (word == "recentdays") return ReadRecentDays();
    if (word == "daterange") return ReadDateRange(start);
    const bool isItem = word == "singlefilter" || word == "singlelimit";
    if (!isItem && word != "multifilter" && word != "matches" && word != "regexp") Raise(start);
    const std::string_view name = ReadName();
    if (name.empty() || !cursor.Take(":")) RaiseMalformed(start);
    const int field = fields.FindField(name);
    if (field < 0) RaiseUnknown(name);
    RequireOfEntries(field);
    // Takes blanks and words such as "and" as well, so another condition can follow only behind a
    // "," or the closing ")".
    const std::string_view value = ReadShortValue();
    if (isItem) return MakeWithin(field, Decode(value));
    if (word != "multifilter") {
      return MakePattern(word == "matches" ? Kind::Matches : Kind::MatchesRegexp, field, Decode(value));
    }
    std::vector<FilterCondition> items;
    // Split first and decoded afterwards, so that a coded semicolon stays within its item:
    // "a_-SEMI-_b;c" gives "a;b" and "c".
    for (const std::string& item : SplitString(value, ";")) items.push_back(MakeWithin(field, Decode(item)));
    return Combine(Kind::Any, std::move(items));
  }

  FilterCondition ReadRecentDays() {
    const std::string_view digits = TakeWhile(IsDigit);
    // Stays 0 when there are no digits or too many for the type, and the check below then refuses
    // it.
    int64_t days = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), days);
    if (days < 1) throw Error("$lang_messages.ERROR_RECENTDAYS_INVALID");
    const int64_t today = now / secondsPerDay;
    // Today counts, so recentdays:1 is today alone. The lower bound of 0 keeps a huge number of
    // days from overflowing when it is multiplied into seconds.
    return MakeDuring(GetTimeOfDays(std::max<int64_t>(today - days + 1, 0), today));
  }

  FilterCondition ReadDateRange(size_t start) {
    const TimeRange first = ReadPeriod(ReadDate());
    if (!Take("-")) RaiseMalformed(start);
    SkipBlanks();
    // Either date may come first, since GetTimeBetween puts them in order.
    return MakeDuring(GetTimeBetween(first, ReadPeriod(ReadDate())));
  }

  // A time follows its date behind one blank.
  std::string_view ReadDate() {
    auto isPartOfDate = [](char c) { return IsNameCharacter(c) || c == '/' || c == ':'; };
    const size_t start = cursor.position;
    TakeWhile(isPartOfDate);
    // The blank is passed only when a time seems to follow; in front of "and" or "or" the date
    // ends.
    if (*cursor == ' ' && (IsDigit(cursor[1]) || cursor[1] == '_')) {
      cursor.Advance(1);
      TakeWhile(isPartOfDate);
    }
    return cursor.text.substr(start, cursor.position - start);
  }

  // Up to the next "," or the ")" of a "(" in front of the short form.
  std::string_view ReadShortValue() {
    int open = 0;
    return TakeWhile([&](char c) {
      if (c == '(') open++;
      // A ")" is part of the value while a "(" of the value itself is open, or when no list is
      // open at all. In "(singlefilter:page:/a(1).html)" the first ")" matches the one before the
      // 1 and stays, the second ends the value.
      return c != ',' && (c != ')' || openLists == 0 || open-- > 0);
    });
  }

  static std::string Decode(std::string_view value) {
    // A plain comma would end the value and a plain semicolon would split a multifilter, so items
    // have these codes in their place.
    return ReplaceAll(ReplaceAll(value, "_-COMMA-_", ","), "_-SEMI-_", ";");
  }

  FilterCondition MakeDuring(TimeRange time) const {
    const int field = fields.Numbers().dateTime;
    if (field < 0) throw PlainError("This database has no dates to filter by");
    return {.kind = Kind::During, .field = field, .time = time};
  }

  // --- Values

  std::string ReadText() {
    SkipBlanks();
    const size_t start = cursor.position;
    if (AtQuote()) {
      if (std::optional<std::string> text = cursor.TakeQuotedText()) return std::move(*text);
      RaiseSyntaxError(std::string("Missing closing ") + *cursor);
    }
    const std::string_view digits = TakeWhile([](char c) { return IsDigit(c) || c == '.'; });
    // Text with letters needs quotes: "5abc" is an error and not 5 with something left over.
    if (digits.empty() || IsNameCharacter(*cursor)) Raise(start);
    return std::string(digits);
  }

  TimeRange ReadTime() {
    if (AtQuote()) {
      const std::string text = ReadText();
      // Words such as today are tried first, then dates as the log writes them.
      const std::optional<TimeRange> days = FindDaysAt(text, now);
      return days ? *days : ReadPeriod(text);
    }
    const size_t start = cursor.position;
    const double value = ReadValue();
    const std::string_view typed = cursor.text.substr(start, cursor.position - start);
    // 2026, 20260531, 2026-05-31 and 31/5/2026 would be seconds of the year 1970, which no log is about.
    constexpr double firstYear = 1000, firstTime = 1e8;
    // As arithmetic 2026-05-31 comes to 1990 and 31/5/2026 to about 0.003, so the first is caught
    // by its range and the second by its fraction.
    const bool isDate = value < firstTime && (value >= firstYear || value != std::trunc(value));
    if (isDate && typed.find("now") == typed.npos) {
      throw PlainError("Dates stand in quotes: '2026' or '05/Mar/2026', not " + std::string(typed));
    }
    constexpr double farFromNow = 1e15;
    // Converting a double beyond the range of int64_t is undefined. The bound also leaves room for
    // the second that ReadComparison adds or takes away.
    const auto time = static_cast<int64_t>(std::clamp(value, -farFromNow, farFromNow));
    return {time, time};
  }

  double ReadValue() {
    SkipBlanks();
    const size_t start = cursor.position;
    const double value = ReadSum();
    // Catches division by zero, which gives infinity or no number instead of an error.
    if (!std::isfinite(value)) Raise(start);
    return value;
  }

  double ReadSum() {
    // Works from left to right, so 10 - 3 - 2 is 5; products are finished first because each term
    // is read by ReadProduct.
    double sum = ReadProduct();
    for (;;) {
      if (Take("+")) {
        sum += ReadProduct();
      } else if (Take("-")) {
        sum -= ReadProduct();
      } else {
        return sum;
      }
    }
  }

  double ReadProduct() {
    double product = ReadFactor();
    for (;;) {
      if (Take("*")) {
        product *= ReadFactor();
      } else if (Take("/")) {
        product /= ReadFactor();
      } else {
        return product;
      }
    }
  }

  double ReadFactor() {
    // The sign belongs to the next factor alone, and several signs may follow each other, each one
    // level deeper.
    if (Take("-")) return -Nested([&] { return ReadFactor(); });
    if (Take("(")) {
      const double sum = Nested([&] { return ReadSum(); });
      Expect(")");
      return sum;
    }
    if (TakeWord("now")) {
      Expect("(");
      Expect(")");
      return static_cast<double>(now);
    }
    if (!IsDigit(*cursor) && *cursor != '.') Raise();
    // Takes letters along, so that ReadNumber sees "5x" as a whole and refuses it.
    return ReadNumber(TakeWhile([](char c) { return IsNameCharacter(c) || c == '.'; }));
  }

  // --- Characters

  void SkipBlanks() {
    TakeWhile([](char c) { return c == ' ' || (c >= '\t' && c <= '\r'); });
  }

  template <class Belongs>
  std::string_view TakeWhile(Belongs belongs) {
    const size_t start = cursor.position;
    while (!cursor.AtEnd() && belongs(*cursor)) cursor.Advance(1);
    return cursor.text.substr(start, cursor.position - start);
  }

  std::string_view ReadName() { return TakeWhile(IsNameCharacter); }

  // These pass blanks first.
  bool Take(std::string_view sign) {
    // Blanks stay passed even when the sign is not there.
    SkipBlanks();
    return cursor.Take(sign);
  }
  bool TakeWord(std::string_view word) {
    SkipBlanks();
    // Only whole words count: "or" is not taken from "order", nor "matches" from "matches_regexp".
    return !IsNameCharacter(cursor[word.size()]) && cursor.Take(word);
  }
  bool AtQuote() {
    SkipBlanks();
    return *cursor == '\'' || *cursor == '"' || *cursor == '`';
  }
  void Expect(std::string_view sign) {
    if (!Take(sign)) Raise();
  }

  template <class Read>
  std::invoke_result_t<Read> Nested(Read read) {
    constexpr int deepest = 200;
    // Each "(", "not" and "-" goes one level deeper into recursion. The limit turns a text with
    // thousands of them into an error before the stack runs out. An error leaves the depth as it
    // is, which ends the reading anyway.
    if (++depth > deepest) Raise();
    auto result = read();
    depth--;
    return result;
  }

  // --- Errors

  [[noreturn]] void Raise() {
    SkipBlanks();
    // Blanks are passed first, so that trailing ones count as the end of the text.
    Raise(cursor.position);
  }
  [[noreturn]] void Raise(size_t position) {
    if (position == cursor.text.size()) RaiseSyntaxError("Something is missing at its end");
    RaiseSyntaxError("It makes no sense from here on: " + std::string(cursor.text.substr(position)));
  }
  [[noreturn]] void RaiseUnknown(std::string_view name) {
    RaiseSyntaxError("unknown field '" + std::string(name) + "'");
  }
  [[noreturn]] void RaiseSyntaxError(const std::string& reason) {
    throw Error("$lang_messages.ERROR_WRONG_FILTER", {cursor.text, "Syntax error: " + reason});
  }
  [[noreturn]] void RaiseMalformed(size_t start) {
    const std::string_view rest = cursor.text.substr(start);
    // Shows the short form from its first word to the next comma, not the whole filter.
    throw PlainError("Incorrect formatting in page descriptor: " + std::string(rest.substr(0, rest.find(','))));
  }

  const DatabaseFieldSet& fields;
  TextCursor cursor;
  const int64_t now;  // by the clock here
  const ItemNames names;
  int openLists = 0;  // "(" whose ")" is still to come
  int depth = 0;
};

}  // namespace

std::optional<TimeRange> FindTimeOfDay(std::string_view text) {
  const std::string typed = ReplaceAll(text, "\u2013", "-");  // as pages write it between two days
  const size_t dash = typed.find('-');
  auto find = [](std::string_view part) { return FindDateItem(TrimTrailingWhitespace(TrimLeadingWhitespace(part))); };
  const std::string first = find(std::string_view(typed).substr(0, dash));
  if (first.empty()) return {};
  const TimeRange time = GetTimeOfItem(first);
  constexpr int secondsPerHour = 3600;
  // Without a dash only an hour or less is a time of day; a longer period gives nothing, so that
  // MakeWithin can keep it as an item. With a dash any length will do, also "Mar/2024 - Apr/2024".
  if (dash == typed.npos) return time.last - time.first < secondsPerHour ? std::optional(time) : std::nullopt;
  const std::string last = find(std::string_view(typed).substr(dash + 1));
  if (last.empty()) return {};
  return GetTimeBetween(time, GetTimeOfItem(last));
}

std::optional<TimeRange> FindDays(std::string_view text, int64_t now) {
  // `now` comes in as plain seconds since 1970 and is shifted just once, here or in the
  // constructor of FilterReader.
  return FindDaysAt(text, GetTimeByClock(now));
}

FilterCondition ParseStatisticsFilter(Profile& profile, std::string_view text, int64_t now, ItemNames names) {
  return FilterReader(profile.GetDatabaseFields(), text, now, names).Read();
}

FilterCondition MakeFilter(Profile& profile, const ReportView& view, const std::vector<std::string>& otherFilters) {
  std::vector<FilterCondition> conditions = {ParseStatisticsFilter(profile, view.filters, view.now, view.names)};
  if (!view.days.empty()) {
    conditions.push_back(FilterReader(profile.GetDatabaseFields(), view.days, view.now, view.names).ReadDays());
  }
  // Each text is read on its own, so an "or" in one cannot reach into another. These go without
  // the view's names.
  for (const std::string& text : otherFilters) conditions.push_back(ParseStatisticsFilter(profile, text, view.now));
  for (auto& [name, item] : view.inside) {
    int field = profile.GetDatabaseFields().FindField(name);
    // Fields that the database does not have are passed over here, while in a filter text they
    // raise an error. The item is used as it is, without MakeWithin, so a short date is not
    // completed.
    if (field != -1) conditions.push_back({.kind = Kind::Within, .field = field, .text = item});
  }
  return {.kind = Kind::All, .parts = std::move(conditions)};
}
