/*
 * Rewrites the short form of filters as an expression. ParseFilterExpression decides by the
 * beginning of the text whether it is a short form, splits it at the commas, has ConvertPiece turn
 * each piece into a condition in parentheses and joins these with "and". Names of days are worked
 * out from the given time by the local calendar. Pieces that are badly formed raise an error.
 */
#include "reports/filter_text.h"

#include <algorithm>
#include <charconv>
#include <ctime>
#include <vector>

#include "base/dates.h"
#include "base/errors.h"
#include "base/split_string.h"
#include "base/sstring.h"
#include "script/parser/text_cursor.h"

namespace {

// An expression may hold these words, too, but not at its beginning.
bool IsShortForm(std::string_view text) {
  constexpr std::string_view beginnings[] = {"singlefilter:", "singlelimit:", "multifilter:", "daterange:",
                                             "matches:",      "regexp:",      "recentdays:",  "incremental,"};
  // These two words must be the whole first piece, so an expression that begins with a longer
  // name, such as yesterday_hits, is not taken for a short form.
  return text == "yesterday" || text == "lastmonth" || text.starts_with("yesterday,") ||
         text.starts_with("lastmonth,") ||
         std::ranges::any_of(beginnings, [&](std::string_view beginning) { return text.starts_with(beginning); });
}

[[noreturn]] void RaiseMalformed(std::string_view piece) {
  throw PlainError("Incorrect formatting in page descriptor: " + std::string(piece));
}

std::string Quote(std::string_view value) {
  // The dividers are put back only here, after the splitting, which would otherwise cut the value
  // at them.
  return QuoteInFilter(ReplaceAll(ReplaceAll(value, "_-COMMA-_", ","), "_-SEMI-_", ";"));
}

// Days since 1970 of the day that it is here at a time.
int64_t LocalDay(int64_t time) {
  tm parts{};
  localtime_r(&time, &parts);
  return DateToDays(parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday);
}

std::string DayText(int64_t day) {
  constexpr int64_t secondsPerDay = 86'400;
  // The day is already a local one, so its midnight is formatted without another shift; the first
  // 11 characters are the date.
  return std::string(std::string_view(FormatLogDateTime(day * secondsPerDay)).substr(0, 11));
}

std::string DateRange(std::string_view first, std::string_view last) {
  return "((date_time >= " + Quote(first) + ") and (date_time <= " + Quote(last) + "))";
}

std::string RecentDays(std::string_view number, int64_t now) {
  int64_t days = 0;
  // Text without a number, or with one too large for the type, leaves 0 and so raises the error
  // below.
  std::from_chars(number.data(), number.data() + number.size(), days);
  if (days < 1) throw Error("$lang_messages.ERROR_RECENTDAYS_INVALID");
  int64_t today = LocalDay(now);
  // Today counts as one of the days: 7 on 10 March begins with 4 March. The first day never falls
  // below 1, so a huge number does not reach back before 1970.
  return DateRange(DayText(days >= today ? 1 : today - days + 1), DayText(today));
}

std::string Yesterday(int64_t now) {
  return "(date_time within \"" + DayText(LocalDay(now) - 1) + " __:__:__\")";
}

std::string LastMonth(int64_t now) {
  tm today{};
  localtime_r(&now, &today);
  int64_t firstOfMonth = DateToDays(today.tm_year + 1900, today.tm_mon + 1, 1);
  // The day before the first of this month lies in the last one, also across years: in January
  // 2024 it is 31/Dec/2023, which becomes "__/Dec/2023".
  return "(date_time within \"__" + DayText(firstOfMonth - 1).substr(2) + " __:__:__\")";
}

// "field:value", of which the value may hold more colons.
struct FieldAndValue {
  std::string_view field, value;
};

FieldAndValue SplitFieldAndValue(std::string_view piece, std::string_view rest) {
  size_t colon = rest.find(':');
  std::string_view field = rest.substr(0, colon);
  // The field will stand in the expression without quotes, so it may hold only the characters of
  // names.
  if (colon == rest.npos || field.empty() || !std::ranges::all_of(field, IsNameCharacter)) RaiseMalformed(piece);
  return {field, rest.substr(colon + 1)};
}

std::string Condition(std::string_view field, std::string_view operation, std::string_view value) {
  return "(" + std::string(field) + " " + std::string(operation) + " " + Quote(value) + ")";
}

std::string AnyOf(const FieldAndValue& condition) {
  std::string text;
  // page:/a/;/b/ becomes ((page within "/a/") or (page within "/b/")).
  for (const auto& value : SplitString(condition.value, ";")) {
    text += (text.empty() ? "(" : " or ") + Condition(condition.field, "within", value);
  }
  return text + ")";
}

// Nothing for a piece that says nothing, such as "incremental".
std::string ConvertPiece(std::string_view piece, int64_t now) {
  if (piece == "yesterday") return Yesterday(now);
  if (piece == "lastmonth") return LastMonth(now);
  size_t colon = piece.find(':');
  if (colon == piece.npos) return "";
  std::string_view kind = piece.substr(0, colon);
  std::string_view rest = piece.substr(colon + 1);
  if (kind == "recentdays") return RecentDays(rest, now);
  if (kind == "daterange") {
    size_t divider = rest.find('-');
    // Exactly one "-" may occur, so dates that hold "-" themselves raise an error.
    if (divider == rest.npos || rest.find('-', divider + 1) != rest.npos) RaiseMalformed(piece);
    return DateRange(rest.substr(0, divider), rest.substr(divider + 1));
  }
  if (kind == "multifilter") return AnyOf(SplitFieldAndValue(piece, rest));
  if (kind == "singlefilter" || kind == "singlelimit") {
    auto [field, value] = SplitFieldAndValue(piece, rest);
    return Condition(field, "within", value);
  }
  if (kind == "matches" || kind == "regexp") {
    auto [field, pattern] = SplitFieldAndValue(piece, rest);
    // Unlike the value of a singlefilter, a pattern may hold no colon.
    if (pattern.find(':') != pattern.npos) RaiseMalformed(piece);
    return Condition(field, kind == "matches" ? "matches" : "matches_regexp", pattern);
  }
  return "";
}

}  // namespace

std::string QuoteInFilter(std::string_view value) {
  return '"' + ReplaceAll(ReplaceAll(value, "\\", "\\\\"), "\"", "\\\"") + '"';
}

std::string ParseFilterExpression(std::string_view text, int64_t now) {
  if (text == "allroots" || text == "nofilters") return "true";
  std::string_view pieces = text;
  if (pieces.starts_with('(') && pieces.ends_with(')')) pieces = pieces.substr(1, pieces.size() - 2);
  // Returns the text with its parentheses, as the outer two need not belong together: (a) and (b).
  if (!IsShortForm(pieces)) return std::string(text);

  std::string expression;
  size_t count = 0;
  for (const auto& piece : SplitString(pieces, ",")) {
    std::string condition = ConvertPiece(piece, now);
    if (condition.empty()) continue;
    expression += (expression.empty() ? "" : " and ") + condition;
    count++;
  }
  // A single condition has its own parentheses; several need a pair around the "and".
  return count == 1 ? expression : "(" + expression + ")";
}
