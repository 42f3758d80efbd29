/*
 * Puts a filter into words for the heading of a report. The filter is cut into the conditions that
 * all must hold, and GetDescribedField sorts these: one that asks something simple of a single
 * field goes to DescribeFieldFilter, where FieldDescriber writes it with labels; one that gets -1
 * goes to DescribeOtherFilters, where FilterWriter writes it as an expression. Both must keep
 * using this same test, or a condition would be told twice or not at all.
 */
#include "reports/filter_description.h"

#include <algorithm>

#include "base/dates.h"
#include "base/sstring.h"
#include "config/database_fields.h"
#include "config/labels.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "reports/item_labels.h"
#include "reports/time_axis.h"
#include "script/interp/evaluate.h"

using Kind = FilterCondition::Kind;

namespace {

// The text of lang_stats.filters, in which the name of the field and a pattern may stand.
std::string GetText(RunContext& ctx, const char* key, std::string_view fieldLabel, std::string_view pattern = "") {
  // Both names get the pattern, or an empty text, so either may stand in the message. They must be
  // set before ExpandText puts them in.
  for (const char* name : {"PATTERN", "REGEXP"}) SetMessageParameter(ctx, name, pattern);
  SetMessageParameter(ctx, "FIELDNAME", fieldLabel);
  return ExpandText(ctx, "$lang_stats.filters." + std::string(key));
}

// The conditions that all must hold.
void CollectConditions(const FilterCondition& condition, std::vector<const FilterCondition*>& found) {
  // Nested groups come out flat: a and (b and c) gives three entries. These point into the filter,
  // which must outlive the list.
  if (condition.kind == Kind::All) {
    for (const FilterCondition& part : condition.parts) CollectConditions(part, found);
  } else if (condition.kind != Kind::Everything) {
    found.push_back(&condition);
  }
}

bool IsPattern(const FilterCondition& condition) {
  return condition.kind == Kind::Matches || condition.kind == Kind::MatchesRegexp;
}

// The field of a condition that its name and values describe: "Page: /docs/ or /shop/", "Host: not 10.0.0.1". Others
// have -1.
int GetDescribedField(const FilterCondition& condition) {
  // The first part sets the field, and the others must agree: page within "/a/" or page within
  // "/b/" gives the page field, page or host gives -1. Patterns count only when they stand alone,
  // as they have a label of their own. Groups may nest only as "or" in "or", so a "not" around an
  // "or" gives -1, too.
  if (condition.parts.empty()) return condition.field;
  const int field = GetDescribedField(condition.parts[0]);
  auto isValue = [&](const FilterCondition& part) {
    return (part.parts.empty() || (part.kind == Kind::Any && condition.kind == Kind::Any)) && !IsPattern(part) &&
           GetDescribedField(part) == field;
  };
  return condition.kind != Kind::All && std::ranges::all_of(condition.parts, isValue) ? field : -1;
}

void CollectValues(const FilterCondition& condition, std::vector<const FilterCondition*>& values) {
  // Gathers the single values of nested "or" groups. A "not" would lose its meaning here, but
  // GetDescribedField lets none into such a group.
  if (condition.parts.empty()) values.push_back(&condition);
  for (const FilterCondition& part : condition.parts) CollectValues(part, values);
}

std::string DescribeNumber(double number) {
  // to_string writes six decimals, and the point stops the removal of zeros: 2.500000 becomes 2.5,
  // and 100.000000 becomes "100." and then 100.
  std::string text = std::to_string(number);
  text.erase(text.find_last_not_of('0') + 1);
  return text.ends_with('.') ? text.substr(0, text.size() - 1) : text;
}

// Whole days have no times.
std::string DescribeBegin(int64_t time) {
  std::string text = FormatLogDateTime(time).c_str();
  return text.ends_with(" 00:00:00") ? text.substr(0, 11) : text;
}
// An end at 23:59:59 shows as the day alone, but one at 00:00:00 keeps its time, as it takes in
// just the first second of that day.
std::string DescribeEnd(int64_t time) {
  std::string text = FormatLogDateTime(time).c_str();
  return text.ends_with(" 23:59:59") ? text.substr(0, 11) : text;
}

// Expects at least one end to be set. A whole day has the same text for both ends and is written
// once; from midnight to 14:30:00 it is "05/Mar/2024 - 05/Mar/2024 14:30:00".
std::string DescribeTime(TimeRange time) {
  if (time.first == INT64_MIN) return "until " + DescribeEnd(time.last);
  if (time.last == INT64_MAX) return "since " + DescribeBegin(time.first);
  std::string first = DescribeBegin(time.first);
  std::string last = DescribeEnd(time.last);
  return first == last ? first : first + " - " + last;
}

const char* GetOperator(Kind comparison) {
  return comparison == Kind::Above     ? "> "
         : comparison == Kind::AtLeast ? ">= "
         : comparison == Kind::Below   ? "< "
                                       : "<= ";
}

std::string QuoteInFilter(std::string_view value) {
  // Backslashes go first; otherwise those put before the quotes would be doubled, and the quotes
  // would end the text early.
  return '"' + ReplaceAll(ReplaceAll(value, "\\", "\\\\"), "\"", "\\\"") + '"';
}

// A condition in the language of filters.
class FilterWriter {
 public:
  explicit FilterWriter(const DatabaseFieldSet& fields) : fields(fields) {}

  std::string Write(const FilterCondition& condition) const {
    switch (condition.kind) {
      case Kind::Nothing:
        return "false";
      case Kind::All:
        return Join(condition, " and ");
      case Kind::Any:
        return Join(condition, " or ");
      case Kind::Not:
        return "not (" + Write(condition.parts[0]) + ")";
      case Kind::Within:
        return GetName(condition) + " within " + QuoteInFilter(condition.text);
      case Kind::Matches:
        return GetName(condition) + " matches " + QuoteInFilter(condition.text);
      case Kind::MatchesRegexp:
        return GetName(condition) + " matches_regexp " + QuoteInFilter(condition.text);
      case Kind::During:
        return WriteTime(condition);
      case Kind::SessionContains:
        return "session contains " + QuoteInFilter(condition.text);
      case Kind::SessionStart:
        return "session start " + QuoteInFilter(DescribeTime(condition.time));
      case Kind::Above:
      case Kind::AtLeast:
      case Kind::Below:
      case Kind::AtMost:
        return GetName(condition) + " " + GetOperator(condition.kind) + DescribeNumber(condition.number);
      // Everything gets here from inside an "or" or a "not", as CollectConditions drops it only
      // from the outer level.
      default:
        return "true";
    }
  }

 private:
  std::string GetName(const FilterCondition& condition) const { return fields.GetField(condition.field).GetName(); }

  std::string Join(const FilterCondition& condition, const char* word) const {
    std::string text;
    for (const FilterCondition& part : condition.parts) {
      // Only a group of the other kind needs parentheses: a and (b or c), but a or b or c for an
      // "or" within an "or".
      const bool isGroup = part.kind != condition.kind && (part.kind == Kind::All || part.kind == Kind::Any);
      text += (text.empty() ? "" : word) + (isGroup ? "(" + Write(part) + ")" : Write(part));
    }
    return text;
  }

  std::string WriteTime(const FilterCondition& condition) const {
    const std::string name = GetName(condition);
    const std::string since = name + " >= " + QuoteInFilter(DescribeBegin(condition.time.first));
    const std::string until = name + " <= " + QuoteInFilter(DescribeEnd(condition.time.last));
    if (condition.time.last == INT64_MAX) return since;
    // The parentheses keep both limits together when this stands beside an "or".
    return condition.time.first == INT64_MIN ? until : "(" + since + " and " + until + ")";
  }

  const DatabaseFieldSet& fields;
};

class FieldDescriber {
 public:
  FieldDescriber(Profile& profile, int field)
      : ctx(profile.GetContext()),
        numbers(profile.GetDatabaseFields().Numbers()),
        field(field),
        definition(profile.GetDatabaseFields().GetField(field)),
        labels(definition, profile.GetLogFields().GetField(definition.GetLogFieldNum())),
        fieldLabel(GetNodeLabel(definition.GetNode())) {}

  std::string Describe(const FilterCondition& condition) const {
    if (condition.kind == Kind::Matches) return GetText(ctx, "summary_matching_label", fieldLabel, condition.text);
    if (condition.kind == Kind::MatchesRegexp) return GetText(ctx, "summary_regexp_label", fieldLabel, condition.text);
    const char* label = field == numbers.dateTime ? "summary_datetime_label"
                        : field == numbers.page   ? "summary_page_label"
                        : field == numbers.host   ? "summary_host_label"
                                                  : "summary_generic_label";
    return GetText(ctx, label, fieldLabel) + " " + DescribeValues(condition);
  }

 private:
  // Gets only what GetDescribedField accepts, without patterns, which Describe has dealt with. So
  // the default can take the rest for comparisons with a number, and the part of a "not" is a
  // single value.
  std::string DescribeValues(const FilterCondition& condition) const {
    switch (condition.kind) {
      case Kind::Within:
        return labels.GetShownLabel(condition.text);
      case Kind::During:
        return DescribeTime(condition.time);
      case Kind::Not:
        return "not " + DescribeValues(condition.parts[0]);
      case Kind::Any:
        return field == numbers.dateTime ? DescribePeriods(condition) : DescribeAlternatives(condition);
      default:
        return GetOperator(condition.kind) + DescribeNumber(condition.number);
    }
  }

  std::string DescribeAlternatives(const FilterCondition& condition) const {
    std::vector<const FilterCondition*> values;
    CollectValues(condition, values);
    std::string all;
    for (const FilterCondition* value : values) all += (all.empty() ? "" : " or ") + DescribeValues(*value);
    return all;
  }

  // Days in a row as "01/Mar/2024 - 03/Mar/2024".
  std::string DescribePeriods(const FilterCondition& condition) const {
    std::vector<const FilterCondition*> periods;
    CollectValues(condition, periods);
    auto getTime = [&](const FilterCondition* period) { return GetFilteredTime(*period, field); };
    // Only neighbors are compared below, so the periods must be in order of their beginnings.
    std::ranges::stable_sort(periods, {}, [&](auto* period) { return getTime(period).first; });
    std::string all;
    for (size_t i = 0; i < periods.size(); i++) {
      // A run goes on while the next period begins one second after the last one ends. The days 1,
      // 2, 3 and 5 March take i from 0 to 2, which gives "01/Mar/2024 - 03/Mar/2024", and then ",
      // 05/Mar/2024" follows alone.
      const size_t first = i;
      while (i + 1 < periods.size() && getTime(periods[i + 1]).first == getTime(periods[i]).last + 1) i++;
      all += (all.empty() ? "" : ", ") + DescribeValues(*periods[first]);
      if (i > first) all += " - " + DescribeValues(*periods[i]);
    }
    return all;
  }

  RunContext& ctx;
  const DatabaseFieldNumbers& numbers;
  const int field;
  // Must stay above labels and fieldLabel: members are initialized in the order of their
  // declaration, and both are made from it.
  const DatabaseFieldDef& definition;
  const ItemLabels labels;
  const std::string fieldLabel;
};

}  // namespace

std::string DescribeFieldFilter(Profile& profile, const FilterCondition& condition, int field) {
  std::vector<const FilterCondition*> conditions;
  CollectConditions(condition, conditions);
  std::erase_if(conditions, [&](auto* part) { return GetDescribedField(*part) != field; });
  // Has to come before the test for times, since all_of is true for an empty list.
  if (conditions.empty()) return GetText(profile.GetContext(), "no_filter", "");
  const FieldDescriber describer(profile, field);
  // Limits of time are told as one period, found from the whole filter: "01/Mar/2024 -
  // 03/Mar/2024" rather than "since" one day and "until" another, each with its own label.
  if (std::ranges::all_of(conditions, [](auto* part) { return part->kind == Kind::During; })) {
    // The first and the last day are two conditions.
    return describer.Describe({.kind = Kind::During, .time = GetFilteredTime(condition, field)});
  }
  std::string text;
  for (const FilterCondition* part : conditions) text += (text.empty() ? "" : ", ") + describer.Describe(*part);
  return text;
}

std::string DescribeOtherFilters(Profile& profile, const FilterCondition& condition) {
  std::vector<const FilterCondition*> conditions;
  CollectConditions(condition, conditions);
  std::string text;
  for (const FilterCondition* part : conditions) {
    // A condition of a single field is left to DescribeFieldFilter, called for that field.
    if (GetDescribedField(*part) != -1) continue;
    text += (text.empty() ? "" : ", ") + FilterWriter(profile.GetDatabaseFields()).Write(*part);
  }
  return text.empty() ? GetText(profile.GetContext(), "no_filter", "") : text;
}
