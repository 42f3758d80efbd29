#include "loading/entry_plan.h"

#include <algorithm>

#include "config/database_fields.h"
#include "config/profile.h"
#include "logs/entries/filter_effects.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_options.h"

namespace {

// What all scripts that run on the entries do together.
FilterEffects FindEffects(RunContext& ctx, Profile& profile, const LineLayout& layout) {
  FilterEffects all;
  auto add = [&](ConfigNode* script) {
    FilterEffects effects = FindFilterEffects(ctx, profile, script);
    all.areKnown = all.areKnown && effects.areKnown;
    all.readsLine = all.readsLine || effects.readsLine;
    all.fieldsRead.insert(all.fieldsRead.end(), effects.fieldsRead.begin(), effects.fieldsRead.end());
    all.fieldsSet.insert(all.fieldsSet.end(), effects.fieldsSet.begin(), effects.fieldsSet.end());
  };
  if (ConfigNode* preprocessor = layout.preprocessor.Get()) add(preprocessor);
  for (const auto* filters : {&layout.parsingFilters, &layout.filters}) {
    for (const LineLayout::Filter& filter : *filters) {
      ConfigNode* node = filter.node.Get();
      if (node && !filter.disabled) add(node);
    }
  }
  return all;
}

// The characters of "dd/Mmm/yyyy hh:mm:ss" that decide about the items of these fields.
size_t GetUsedLengthOfDate(const DatabaseFieldSet& fields, const std::vector<int>& used) {
  constexpr size_t upToMinute = 17;
  size_t length = EntryPlan::lengthUpToHour;
  for (int field : used) {
    if (field != fields.Numbers().dateTime) continue;
    int levels = fields.GetField(field).GetSuppressBottom();
    if (levels > 4) length = levels == 5 ? upToMinute : std::string_view::npos;
  }
  return length;
}

NumberKind GetNumberKind(const DatabaseFieldDef& field) {
  if (field.CountsValues()) return NumberKind::ValueCount;
  return field.GetType() == DatabaseFieldType::Float ? NumberKind::Real : NumberKind::Integer;
}

}  // namespace

EntryPlan::EntryPlan(RunContext& ctx, Profile& profile, const LineLayout& layout)
    : filters(FindEffects(ctx, profile, layout)) {
  const DatabaseFieldSet& fields = profile.GetDatabaseFields(ctx);
  // The log field that decides about another one, which may be itself.
  auto findSource = [&](int logField) {
    if (logField == -1 || !filters.areKnown) return logField;
    int source = layout.fields[logField].onlySource;
    bool isSet = std::ranges::find(filters.fieldsSet, logField) != filters.fieldsSet.end();
    return source == -1 || isSet ? logField : source;
  };

  for (int i = 0; i < static_cast<int>(fields.GetNumFields()); i++) {
    if (fields.IsSessionField(i)) continue;
    DatabaseFieldType type = fields.GetField(i).GetType();
    if (type == DatabaseFieldType::Int || type == DatabaseFieldType::Float) {
      numbers.push_back({i, GetNumberKind(fields.GetField(i))});
      continue;
    }
    int source = findSource(layout.logFieldOfDatabaseField[i]);
    auto text = std::ranges::find(texts, source, &Text::logField);
    if (text == texts.end()) text = texts.insert(texts.end(), {source, std::string_view::npos, {}});
    text->fields.push_back(i);
  }
  for (Text& text : texts) {
    if (text.logField != -1 && text.logField == layout.numbers.dateTime)
      text.length = GetUsedLengthOfDate(fields, text.fields);
  }
  linesAreIndependent = filters.areKnown && !profile.Prepared<LogOptions>(ctx).network.lookUpIpNumbers;
}
