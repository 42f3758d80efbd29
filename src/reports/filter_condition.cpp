#include "reports/filter_condition.h"

#include <algorithm>

#include "base/dates.h"
#include "base/errors.h"
#include "base/sstring.h"
#include "config/database_fields.h"
#include "config/messages.h"
#include "reports/filter_text.h"
#include "reports/report_view.h"
#include "script/interp/interpreter.h"
#include "script/parser/parser.h"

using Kind = FilterCondition::Kind;

namespace {

// A date or time may leave out what is finer: "05/Mar/2024" is the whole day.
std::string CompleteDate(std::string_view text) {
  constexpr std::string_view blanks = "__/___/____ __:__:__";
  std::string complete(text);
  if (text.size() < blanks.size()) complete += blanks.substr(text.size());
  return complete;
}

TimeRange ReadPeriod(std::string_view text) {
  const std::string complete = CompleteDate(text);
  int64_t first = ParseDateTimeToEpoch(complete);
  if (first <= 0)
    throw PlainError("'" + std::string(text) + "' is no date. Write it like 05/Mar/2024 or 05/Mar/2024 14:30:00");
  return {first, first + GetDateBucketSeconds(complete) - 1};
}

class ConditionReader {
 public:
  ConditionReader(Profile& profile, ItemNames names)
      : ctx(profile.GetContext()), fields(profile.GetDatabaseFields()), names(names) {}

  FilterCondition Read(const ParseNode& node) {
    if (node.IsConstant()) return ReadConstant(node);
    std::string_view kind = node.KindName();
    if (kind == "and" || kind == "or") {
      return {.kind = kind == "and" ? Kind::All : Kind::Any,
              .parts = {Read(*node.arguments[0]), Read(*node.arguments[1])}};
    }
    if (kind == "not") return {.kind = Kind::Not, .parts = {Read(*node.arguments[0])}};
    if (kind == "within") return ReadFieldCondition(Kind::Within, node);
    if (kind == "matches") return ReadFieldCondition(Kind::Matches, node);
    if (kind == "matches_regexp") return ReadFieldCondition(Kind::MatchesRegexp, node);
    if (kind == "numerical_greater_than") return ReadComparison(Kind::Above, node);
    if (kind == "numerical_greater_than_or_equal") return ReadComparison(Kind::AtLeast, node);
    if (kind == "numerical_less_than") return ReadComparison(Kind::Below, node);
    if (kind == "numerical_less_than_or_equal") return ReadComparison(Kind::AtMost, node);
    if (kind == "session_contains") return {.kind = Kind::SessionContains, .text = ReadText(*node.arguments[0])};
    if (kind == "session_start") return {.kind = Kind::SessionStart, .time = ReadTime(*node.arguments[0])};
    throw PlainError("Unknown statistics filter type " + std::string(kind) +
                     ". Write filters like page within '/docs/', page matches '*.zip' or size > 1000");
  }

 private:
  FilterCondition ReadConstant(const ParseNode& node) {
    std::string_view text = node.constant.Text(ctx);
    if (text == "true" || text.empty()) return {};
    if (text == "false") return {.kind = Kind::Nothing};
    throw PlainError("'" + std::string(text) + "' is no condition for a filter");
  }

  std::string ReadText(const ParseNode& node) { return std::string(Evaluate(ctx, node).Text(ctx)); }

  TimeRange ReadTime(const ParseNode& node) {
    Value value = Evaluate(ctx, node);
    if (!value.IsText()) return {static_cast<int64_t>(value.Float()), static_cast<int64_t>(value.Float())};
    return ReadPeriod(value.Text(ctx));
  }

  int ReadField(const ParseNode& node) {
    if (node.IsConstant() || node.KindName() != "database_field_value") {
      throw PlainError("In a filter the name of a database field stands to the left of what it is compared with");
    }
    std::string_view name = node.arguments[0]->constant.Text(ctx);
    int field = fields.FindField(name);
    if (field < 0) throw PlainError("Unknown database field '" + std::string(name) + "' in a filter");
    return field;
  }

  FilterCondition ReadFieldCondition(Kind kind, const ParseNode& node) {
    int field = ReadField(*node.arguments[0]);
    if (!fields.GetField(field).HasItemNums()) {
      throw PlainError(std::string("The field ") + fields.GetField(field).GetName() +
                       " holds numbers: compare it with <, <=, > or >=");
    }
    std::string text = ReadText(*node.arguments[1]);
    if (kind == Kind::Within && field == fields.Numbers().dateTime) {
      if (const std::optional<TimeRange> time = FindTimeOfDay(text)) {
        return {.kind = Kind::During, .field = field, .time = *time};
      }
      std::string date = CompleteDate(text);
      if (ParseDateTimeToEpoch(date) > 0) text = std::move(date);
    }
    return {.kind = kind, .field = field, .text = std::move(text), .names = names};
  }

  FilterCondition ReadComparison(Kind kind, const ParseNode& node) {
    int field = ReadField(*node.arguments[0]);
    if (field == fields.Numbers().dateTime) {
      TimeRange period = ReadTime(*node.arguments[1]);
      TimeRange time;
      if (kind == Kind::Above) time.first = period.last + 1;
      if (kind == Kind::AtLeast) time.first = period.first;
      if (kind == Kind::Below) time.last = period.first - 1;
      if (kind == Kind::AtMost) time.last = period.last;
      return {.kind = Kind::During, .field = field, .time = time};
    }
    if (fields.GetField(field).HasItemNums()) {
      throw PlainError(
          "Error in statistics filter: numerical comparisons are supported only for date/time field, and "
          "numerical database fields");
    }
    return {.kind = kind, .field = field, .number = Evaluate(ctx, *node.arguments[1]).Float()};
  }

  RunContext& ctx;
  const DatabaseFieldSet& fields;
  const ItemNames names;
};

}  // namespace

std::optional<TimeRange> FindTimeOfDay(std::string_view text) {
  auto read = [](std::string_view part) -> std::optional<TimeRange> {
    const std::string time = CompleteDate(TrimTrailingWhitespace(TrimLeadingWhitespace(part)));
    const int64_t first = ParseDateTimeToEpoch(time);
    if (first <= 0) return {};
    return TimeRange{first, first + GetDateBucketSeconds(time) - 1};
  };
  const std::string typed = ReplaceAll(text, "\u2013", "-");  // as pages write it between two days
  const size_t dash = typed.find('-');
  std::optional<TimeRange> time = read(std::string_view(typed).substr(0, dash));
  if (!time) return {};
  constexpr int secondsPerHour = 3600;
  if (dash == typed.npos) return time->last - time->first < secondsPerHour ? time : std::nullopt;
  const std::optional<TimeRange> other = read(std::string_view(typed).substr(dash + 1));
  if (other) time->Include(*other);
  return other ? time : std::nullopt;
}

FilterCondition ParseStatisticsFilter(Profile& profile, std::string_view text, int64_t now, ItemNames names) {
  std::string expression = ParseFilterExpression(text, now);
  if (expression.find_first_not_of(" \n\t()") == expression.npos) return {};
  std::shared_ptr<const ParseTree> tree;
  try {
    tree = ParseInfixStatements(profile.GetContext(), expression, nullptr, FieldNames::Database);
  } catch (const Error& error) {
    const std::string reason =
        GetErrorText(profile.GetContext(), error);  // behind its first line stands an excerpt of the filter
    throw Error("$lang_messages.ERROR_WRONG_FILTER", {text, reason.substr(0, reason.find('\n'))});
  }
  return ConditionReader(profile, names).Read(*tree->root);
}

FilterCondition MakeFilter(Profile& profile, const ReportView& view, const std::vector<std::string>& otherFilters) {
  std::vector<FilterCondition> conditions = {ParseStatisticsFilter(profile, view.filters, view.now, view.names)};
  for (const std::string& text : otherFilters) conditions.push_back(ParseStatisticsFilter(profile, text, view.now));
  for (auto& [name, item] : view.inside) {
    int field = profile.GetDatabaseFields().FindField(name);
    if (field != -1) conditions.push_back({.kind = Kind::Within, .field = field, .text = item});
  }
  return {.kind = Kind::All, .parts = std::move(conditions)};
}
