/*
 * Decides which log field each text column of a database row follows from, and which columns are
 * numbers. The constructor gathers what the scripts may change, then lists the numbers one by one
 * and groups the text columns by their source, so that columns with the same source share one
 * text. Where the effects of scripts are unknown, no column is traced back to another log field.
 */
#include "loading/entry_plan.h"

#include <algorithm>

#include "config/database_fields.h"
#include "config/profile.h"
#include "logs/entries/filter_effects.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_options.h"

namespace {

FilterEffects FindEffects(Profile& profile, const std::vector<LineLayout::Filter>& filters) {
  FilterEffects all;
  for (const LineLayout::Filter& filter : filters) {
    ConfigNode* node = filter.node.Get();
    if (node && !filter.disabled) all += FindFilterEffects(profile, node);
  }
  return all;
}

// The characters of "dd/Mmm/yyyy hh:mm:ss" that decide about the items of these fields.
size_t GetUsedLengthOfDate(const DatabaseFieldSet& fields, const std::vector<int>& used) {
  // As in "03/Jan/2024 10:15".
  constexpr size_t upToMinute = 17;
  size_t length = EntryPlan::lengthUpToHour;
  for (int field : used) {
    if (field != fields.Numbers().dateTime) continue;
    int levels = fields.GetField(field).GetSuppressBottom();
    // Up to 4 levels the hour is enough, 5 need the minute, and more need the whole text. A cut
    // too early would give different times the same item.
    if (levels > 4) length = levels == 5 ? upToMinute : std::string_view::npos;
  }
  return length;
}

NumberKind GetNumberKind(const DatabaseFieldDef& field) {
  // This is asked before the type, so a field that counts values is never packed as an integer or
  // a real.
  if (field.CountsValues()) return NumberKind::ValueCount;
  if (field.GetType() != DatabaseFieldType::Float) return NumberKind::Integer;
  return field.HasDecimalComma() ? NumberKind::RealWithComma : NumberKind::Real;
}

// For these a missing value must not become 0: of -5 and nothing, 0 would be the highest.
bool IsLowestOrHighest(Aggregation aggregation) {
  return aggregation == Aggregation::IntMin || aggregation == Aggregation::IntMax || aggregation == Aggregation::Min ||
         aggregation == Aggregation::Max;
}

}  // namespace

EntryPlan::EntryPlan(Profile& profile, const LineLayout& layout)
    : parsing(FindEffects(profile, layout.parsingFilters)), filters(FindEffects(profile, layout.filters)) {
  if (ConfigNode* preprocessor = layout.preprocessor.Get()) parsing += FindFilterEffects(profile, preprocessor);
  const DatabaseFieldSet& fields = profile.GetDatabaseFields();
  // Where a filter gives visitors names, their places do not follow from these.
  if (const int host = layout.numbers.host; filters.Sets(host)) {
    // Dependents marked as set here are kept as their own source by findSource, so this has to
    // come before the grouping.
    for (int field : layout.logFieldOfDatabaseField) {
      if (field != -1 && std::ranges::count(layout.fields[host].dependents, field) > 0)
        filters.fieldsSet.push_back(field);
    }
  }
  const bool isTable = profile.Prepared<LogOptions>().format.isTable;
  // The log field that decides about another one, which may be itself.
  const bool areKnown = parsing.areKnown && filters.areKnown;
  // A field that a script sets stands for itself, even if the layout derives it from another one.
  // Database fields without a log field keep -1 and so share one text.
  auto findSource = [&](int logField) {
    if (logField == -1 || !areKnown) return logField;
    int source = layout.fields[logField].onlySource;
    return source == -1 || parsing.Sets(logField) || filters.Sets(logField) ? logField : source;
  };

  for (int i = 0; i < static_cast<int>(fields.GetNumFields()); i++) {
    if (fields.IsSessionField(i)) continue;
    DatabaseFieldType type = fields.GetField(i).GetType();
    if (type == DatabaseFieldType::Int || type == DatabaseFieldType::Float) {
      const DatabaseFieldDef& field = fields.GetField(i);
      numbers.push_back({i, GetNumberKind(field), IsLowestOrHighest(field.GetAggregation()), isTable});
      continue;
    }
    int source = findSource(layout.logFieldOfDatabaseField[i]);
    // The order of first appearance becomes the order of texts, by which the blocks store their
    // text numbers.
    auto text = std::ranges::find(texts, source, &Text::logField);
    if (text == texts.end()) text = texts.insert(texts.end(), {source, std::string_view::npos, {}});
    text->fields.push_back(i);
  }
  // This waits until the groups are complete, because the length depends on all fields that share
  // the date. The test for -1 keeps fields without a log field from passing for the date.
  for (Text& text : texts) {
    if (text.logField != -1 && text.logField == layout.numbers.dateTime)
      text.length = GetUsedLengthOfDate(fields, text.fields);
  }
  // The result of a lookup does not stand in the line, so the line alone would not decide about
  // its entry.
  linesAreIndependent = areKnown && !profile.Prepared<LogOptions>().network.lookUpIpNumbers;
}
