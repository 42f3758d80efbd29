#include "reports/filter_description.h"

#include <algorithm>

#include "base/dates.h"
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
  for (const char* name : {"PATTERN", "REGEXP"}) SetMessageParameter(ctx, name, pattern);
  SetMessageParameter(ctx, "FIELDNAME", fieldLabel);
  return ExpandText(ctx, "$lang_stats.filters." + std::string(key));
}

// The conditions that a condition consists of, if all of them must hold.
void CollectConditions(const FilterCondition& condition, int field, std::vector<const FilterCondition*>& found) {
  if (condition.kind == Kind::All) {
    for (const FilterCondition& part : condition.parts) CollectConditions(part, field, found);
    return;
  }
  const FilterCondition* first = &condition;
  while (!first->parts.empty()) first = &first->parts[0];
  if (first->field == field) found.push_back(&condition);
}

class FieldDescriber {
 public:
  FieldDescriber(RunContext& ctx, Profile& profile, int field)
      : ctx(ctx),
        numbers(profile.GetDatabaseFields(ctx).Numbers()),
        field(field),
        definition(profile.GetDatabaseFields(ctx).GetField(field)),
        labels(ctx, definition, profile.GetLogFields(ctx).GetField(definition.GetLogFieldNum(ctx))),
        fieldLabel(GetNodeLabel(ctx, definition.GetNode())) {}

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
  std::string DescribeValues(const FilterCondition& condition) const {
    switch (condition.kind) {
      case Kind::Within:
        return labels.GetLabel(condition.text);
      case Kind::During:
        return DescribeTime(condition.time);
      case Kind::Not:
        return "not " + DescribeValues(condition.parts[0]);
      case Kind::Any: {
        std::string all;
        for (const FilterCondition& part : condition.parts) all += (all.empty() ? "" : " or ") + DescribeValues(part);
        return all;
      }
      case Kind::Above:
        return "> " + DescribeNumber(condition);
      case Kind::AtLeast:
        return ">= " + DescribeNumber(condition);
      case Kind::Below:
        return "< " + DescribeNumber(condition);
      case Kind::AtMost:
        return "<= " + DescribeNumber(condition);
      default:
        return condition.text;
    }
  }

  static std::string DescribeNumber(const FilterCondition& condition) {
    std::string text = std::to_string(condition.number);
    text.erase(text.find_last_not_of('0') + 1);
    return text.ends_with('.') ? text.substr(0, text.size() - 1) : text;
  }

  // Whole days without their times.
  static std::string DescribeTime(TimeRange time) {
    auto describe = [](int64_t at, std::string_view wholeDay) {
      std::string text = FormatLogDateTime(at).c_str();
      return text.ends_with(wholeDay) ? text.substr(0, 11) : text;
    };
    std::string first = time.first == INT64_MIN ? "" : describe(time.first, " 00:00:00");
    std::string last = time.last == INT64_MAX ? "" : describe(time.last, " 23:59:59");
    return first == last ? first : first + " - " + last;
  }

  RunContext& ctx;
  const DatabaseFieldNumbers& numbers;
  const int field;
  const DatabaseFieldDef& definition;
  const ItemLabels labels;
  const std::string fieldLabel;
};

}  // namespace

std::string DescribeFieldFilter(RunContext& ctx, Profile& profile, const FilterCondition& condition, int field) {
  std::vector<const FilterCondition*> conditions;
  CollectConditions(condition, field, conditions);
  if (conditions.empty()) return GetText(ctx, "no_filter", "");
  const FieldDescriber describer(ctx, profile, field);
  if (std::ranges::all_of(conditions, [](auto* part) { return part->kind == Kind::During; })) {
    // The first and the last day are two conditions.
    return describer.Describe({.kind = Kind::During, .time = GetFilteredTime(condition, field)});
  }
  std::string text;
  for (const FilterCondition* part : conditions) text += (text.empty() ? "" : ", ") + describer.Describe(*part);
  return text;
}
