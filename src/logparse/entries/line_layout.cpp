/*
 * Turns the profile's log format, fields and filters into tables that the parser and the filters
 * read for each line, so that they need not search the profile. One layout lives in LogParseState
 * and is refilled in place when the profile or its modification stamp differs. Load first makes
 * the log fields known, since the tables are indexed by field number, then chooses between
 * scripts, columns and a pattern, and notes the stamp at the end.
 */
#include "logparse/entries/line_layout.h"

#include <algorithm>

#include "config/node_access.h"
#include "config/process_state.h"
#include "fields/database_fields.h"
#include "logparse/entries/log_options.h"
#include "logparse/entries/log_parse_state.h"

// No log has more columns than this; a larger number in a profile is a slip of the pen.
constexpr int maxColumn = 10000;

const LineLayout& GetLineLayout(RunContext& ctx) {
  LineLayout& layout = ctx.State<LogParseState>().layout;
  ConfigNode* profile = ctx.processState.profile;
  bool upToDate = layout.profile == profile && profile && layout.profileStamp == profile->GetModificationStamp();
  // Refills the object that earlier callers hold a reference to. A profile must be set, as Load
  // reads through it.
  if (!upToDate) layout.Load(ctx);
  return layout;
}

// Database fields may be fed by log fields that only scripts set: asking for their numbers makes them known.
static void AddMissingLogFields(RunContext& ctx) {
  const DatabaseFieldSet& set = GetDatabaseFieldSet(ctx);
  for (size_t i = 0; i < set.GetNumFields(); i++) {
    if (!set.IsSessionField(static_cast<int>(i))) set.GetField(i).GetLogFieldNum(ctx);
  }
}

void LineLayout::Load(RunContext& ctx) {
  AddMissingLogFields(ctx);
  const LogFieldSet& set = GetLogFieldSet(ctx);
  const LogFormatOptions& options = GetLogFormatOptions(ctx);
  LoadFields(set);
  LoadDatabaseFields(ctx);
  LoadFilters(ctx);

  std::string_view expression = options.parsingRegularExpression;
  if (options.parseOnlyWithFilters) {
    method = Method::Script;
  } else if (expression.empty() || expression == ".*") {
    method = Method::Columns;
    LoadColumns(ctx, set);
  } else {
    method = Method::Pattern;
    // The pattern is built again only when its text has changed, as Load runs after any change of
    // the profile.
    if (pattern.Text() != expression) pattern = LinePattern(ctx, expression);
    fieldOfGroup.clear();
    for (size_t i = 0; i < set.GetNumFields(); i++) {
      // Group i belongs to field i, and a derived field uses up its place: with the second of
      // three fields derived this gives 0, -1, 2, and the parser skips the group at -1.
      fieldOfGroup.push_back(set.GetField(i).IsDerived() ? -1 : static_cast<int>(i));
    }
  }
  dateFormat = options.dateFormat;
  timeFormat = options.timeFormat;
  missingYear = GetLogProcessingOptions(ctx).defaultLogDateYear;
  dateOffset = GetLogProcessingOptions(ctx).dateOffset * 3600;

  // Taken last: making log fields known can change the profile, and an older stamp would cause
  // another load at the next call.
  profile = ctx.processState.profile;
  profileStamp = profile->GetModificationStamp();
}

void LineLayout::LoadFields(const LogFieldSet& set) {
  numbers = set.Numbers();
  fields.assign(set.GetNumFields(), {});
  for (int i = 0; i < static_cast<int>(fields.size()); i++) {
    const LogFieldDef& def = set.GetField(i);
    if (!def.IsDerived()) continue;
    fields[i].derived = true;
    fields[i].compute = FindFieldComputation(numbers, i);
    // Links run from source to result: a date_time derived from date and time is listed as a
    // dependent of both.
    for (int source : {def.GetFirstSource(), def.GetSecondSource()}) {
      if (source != -1) fields[source].dependents.push_back(i);
    }
  }
}

void LineLayout::LoadColumns(RunContext& ctx, const LogFieldSet& set) {
  columns.clear();
  for (int i = 0; i < static_cast<int>(set.GetNumFields()); i++) {
    const LogFieldDef& def = set.GetField(i);
    int index = def.GetIndex();
    int word = def.GetSubindex();
    if (!def.HasColumn() || def.IsDerived() || index > maxColumn || word < 0 || word > maxColumn) continue;
    if (static_cast<size_t>(index) >= columns.size()) columns.resize(index + 1);
    LineColumn& column = columns[index];
    if (word == 0) {
      column.field = i;
      continue;
    }
    // Words without a field stay -1, which the parser passes over: a first field with subindex 3
    // gives -1, -1, i.
    if (static_cast<size_t>(word) > column.words.size()) column.words.resize(word, -1);
    column.words[word - 1] = i;
  }
  for (LineColumn& column : columns) {
    column.pageWord =
        static_cast<size_t>(std::find(column.words.begin(), column.words.end(), numbers.page) - column.words.begin());
  }

  const LogFormatOptions& options = GetLogFormatOptions(ctx);
  separator = options.fieldSeparator;
  // Indexed by the opening character; 0 means that it opens no quote.
  closingQuote.fill(0);
  if (!options.ignoreQuotes) {
    closingQuote['"'] = '"';
    if (options.treatBracketsAsQuotes) closingQuote['['] = ']';
    if (options.treatApostrophesAsQuotes) closingQuote['\''] = '\'';
  }
  backslashEscapes = options.commonLogFormat;
  bool hasUserColumn = options.commonLogFormat && numbers.dateTime != -1;
  // The column before the date may hold blanks: with the date in column 4 the user is in 3. The
  // parser counts from 1, so -1 matches none.
  userColumn = hasUserColumn ? set.GetField(numbers.dateTime).GetIndex() - 1 : -1;
  virtualHost = set.FindField("virtual_host");
  mayNameSite = hasUserColumn && (virtualHost == -1 || !set.GetField(virtualHost).HasColumn());
}

void LineLayout::LoadDatabaseFields(RunContext& ctx) {
  logFieldOfDatabaseField.clear();
  hierarchyFields.clear();
  const DatabaseFieldSet& set = GetDatabaseFieldSet(ctx);
  databaseHasDateTime = set.Numbers().dateTime != -1;
  for (size_t i = 0; i < set.GetNumFields(); i++) {
    const DatabaseFieldDef& def = set.GetField(i);
    int field = FindLogField(ctx, def.GetLogFieldName());
    // Pushed even when it is -1, so that the position stays the database field's number.
    logFieldOfDatabaseField.push_back(field);
    if (field == -1 || def.GetType() != DatabaseFieldType::String) continue;
    const LogFieldDef& logField = *GetLogFieldDef(ctx, field);
    bool known = std::any_of(hierarchyFields.begin(), hierarchyFields.end(),
                             [field](const HierarchyField& other) { return other.field == field; });
    if (known || logField.GetType() == LogFieldType::Flat || !*logField.GetHierarchyDividers()) continue;
    hierarchyFields.push_back({field, logField.GetHierarchyDividers(), logField.IsLeftToRight()});
  }
}

static std::vector<LineLayout::Filter> ReadFilters(RunContext& ctx, const char* path) {
  std::vector<LineLayout::Filter> filters;
  ConfigNode* group = ctx.processState.profile->GetSubnodeByPath(ctx, path);
  if (!group) return filters;
  // Disabled filters stay in the list, so the numbers in trace messages are those of the profile.
  for (ConfigNode* node : group->Subnodes(ctx)) filters.push_back({node, OptionBool(ctx, node, "disabled", false)});
  return filters;
}

void LineLayout::LoadFilters(RunContext& ctx) {
  preprocessor = ctx.processState.profile->GetSubnodeByPath(ctx, "log.filter_preprocessor");
  parsingFilters = ReadFilters(ctx, "log.parsing_filters");
  filters = ReadFilters(ctx, "log.filters");
}
