/*
 * Turns the settings of a profile into the tables by which the lines of its log are cut and
 * stored. The constructor depends on its order: database fields first make log fields known, then
 * LoadFields sizes the shared list of fields and copies their numbers, and only then can
 * LoadColumns or the pattern branch mark what a line may deliver. The tables refer to fields by
 * index, with -1 for none. Callers get the finished layout through GetLineLayout.
 */
#include "logs/entries/line_layout.h"

#include <algorithm>

#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/entries/log_options.h"

// No log has more columns than this; a larger number in a profile is a slip of the pen.
constexpr int maxColumn = 10000;

namespace {

struct CurrentLayout {
  // A new object takes the place of the old one, which is not changed, so that whoever still holds
  // a pointer to the old layout can go on with it.
  void Load(Profile& profile) { layout = std::make_shared<const LineLayout>(profile); }
  std::shared_ptr<const LineLayout> layout;
};

// Database fields may be fed by log fields that only scripts set: asking for their numbers makes them known.
void AddMissingLogFields(Profile& profile) {
  const DatabaseFieldSet& set = profile.GetDatabaseFields();
  for (size_t i = 0; i < set.GetNumFields(); i++) {
    if (!set.IsSessionField(static_cast<int>(i))) set.GetField(i).GetLogFieldNum();
  }
}

std::vector<LineLayout::Filter> ReadFilters(ConfigNode* group) {
  std::vector<LineLayout::Filter> filters;
  if (!group) return filters;
  for (ConfigNode* node : group->Subnodes()) {
    filters.push_back({WeakNode(node), OptionBool(node, "disabled", false)});
  }
  return filters;
}

}  // namespace

// This refers to the stored pointer itself: copy it to keep a layout beyond the next Load.
const std::shared_ptr<const LineLayout>& GetLineLayout(Profile& profile) {
  return profile.Prepared<CurrentLayout>().layout;
}

LineLayout::LineLayout(Profile& profile) {
  AddMissingLogFields(profile);
  const LogFieldSet& set = profile.GetLogFields();
  const LogOptions& options = profile.Prepared<LogOptions>();
  LoadFields(set);
  LoadDatabaseFields(set, profile.GetDatabaseFields());
  LoadFilters(profile.GetNode());

  format = GetLineFormat(profile);
  if (format == LineFormat::Columns) LoadColumns(set, options.format);
  if (format == LineFormat::Pattern) {
    pattern = CompileRegexp(options.format.parsingRegularExpression);
    for (size_t i = 0; i < set.GetNumFields(); i++) {
      // Group i + 1 belongs to field i, so derived fields keep their place with -1. With field 1
      // derived the list begins 0, -1, 2, and group 3 still goes to field 2.
      fieldOfGroup.push_back(fields[i].derived ? -1 : static_cast<int>(i));
      fields[i].inLine = !fields[i].derived;
    }
  }
  isTable = options.format.isTable;
  dateFormat = options.format.dateFormat;
  timeFormat = options.format.timeFormat;
  // From hours to seconds: 2 becomes 7200.
  dateOffset = options.processing.dateOffset * 3600;
  looksUpLocations = options.processing.lookUpLocationWithGeoip;
}

void LineLayout::LoadFields(const LogFieldSet& set) {
  numbers = set.Numbers();
  forwardedFor = set.FindField("x_forwarded_for");
  virtualHost = set.FindField("virtual_host");
  // All entries must exist before the loop, as AddDependent also writes into those that the loop
  // has not reached.
  fields.resize(set.GetNumFields());
  for (int i = 0; i < static_cast<int>(fields.size()); i++) {
    const LogFieldDef& def = set.GetField(i);
    fields[i].name = def.GetName();
    if (!def.IsDerived()) continue;
    fields[i].derived = true;
    fields[i].compute = FindFieldComputation(numbers, i);
    if (FollowsFromSource(numbers, i)) fields[i].onlySource = def.GetFirstSource();
    AddDependent(set, i, i);
  }
  const int system = numbers.operatingSystem;
  systemsHaveLevels = system != -1 && set.GetField(system).GetType() == LogFieldType::Hierarchical;
}

// The field depends on the sources of `on`, and on theirs.
void LineLayout::AddDependent(const LogFieldSet& set, int field, int on) {
  for (int source : {set.GetField(on).GetFirstSource(), set.GetField(on).GetSecondSource()}) {
    // If field 7 comes from 5 and 5 from 2, both 5 and 2 list 7. The count keeps a source reached
    // by two ways from listing it twice, and ends the recursion should sources form a circle.
    if (source == -1 || std::ranges::count(fields[source].dependents, field) > 0) continue;
    fields[source].dependents.push_back(field);
    AddDependent(set, field, source);
  }
}

void LineLayout::LoadColumns(const LogFieldSet& set, const LogFormatOptions& options) {
  for (int i = 0; i < static_cast<int>(set.GetNumFields()); i++) {
    const LogFieldDef& def = set.GetField(i);
    int index = def.GetIndex();
    int word = def.GetSubindex();
    if (!def.HasColumn() || def.IsDerived() || index > maxColumn || word < 0 || word > maxColumn) continue;
    if (static_cast<size_t>(index) >= columns.size()) columns.resize(index + 1);
    LineColumn& column = columns[index];
    fields[i].inLine = true;
    if (word == 0) {
      column.field = i;
      continue;
    }
    if (static_cast<size_t>(word) > column.words.size()) column.words.resize(word, -1);
    column.words[word - 1] = i;
  }
  for (LineColumn& column : columns) {
    column.pageWord = static_cast<size_t>(std::ranges::find(column.words, numbers.page) - column.words.begin());
    // The protocol follows, whether or not a field wants it.
    if (!column.words.empty() && column.pageWord + 1 == column.words.size()) column.words.push_back(-1);
  }

  separator = options.fieldSeparator;
  if (!options.ignoreQuotes) {
    closingQuote['"'] = '"';
    if (options.treatBracketsAsQuotes) closingQuote['['] = ']';
    if (options.treatApostrophesAsQuotes) closingQuote['\''] = '\'';
  }
  const bool cutsAtBlanks = separator.empty() || separator == " ";
  // The entry at 0 is no column, so 15 entries mean a plain line of 14 words.
  if (options.quotesMayBeText && cutsAtBlanks) wordsOfPlainLine = std::ssize(columns) - 1;
  quotesBeginValues = options.quotesBeginValues;
  backslashEscapes = quotesBeginValues ? options.backslashEscapes : options.commonLogFormat;
  bool hasUserColumn = options.commonLogFormat && numbers.dateTime != -1;
  userColumn = hasUserColumn ? set.GetField(numbers.dateTime).GetIndex() - 1 : -1;
  // With the date in column 4 the user is in 3 and the request in 5. Without a user column this
  // comes to 1, but hasUserColumn then keeps it from being used.
  const size_t request = static_cast<size_t>(userColumn) + 2;
  requestFollowsDate = hasUserColumn && request < columns.size() && !columns[request].words.empty();
  // Then comes the name that the client gives itself, which nobody wants, and the user.
  const auto isWanted = [&](size_t column) { return columns[column].field != -1 || !columns[column].words.empty(); };
  beginsWithClient = userColumn == 3 && columns[1].field != -1 && columns[1].field == numbers.host && !isWanted(2);
  if (beginsWithClient && numbers.agent != -1) agentColumn = set.GetField(numbers.agent).GetIndex();
  // A column of its own fills the field; -1 then keeps the name found in front of the client from
  // being stored there.
  if (virtualHost != -1 && set.GetField(virtualHost).HasColumn()) virtualHost = -1;
  if (virtualHost != -1) fields[virtualHost].inLine = true;
}

void LineLayout::LoadDatabaseFields(const LogFieldSet& set, const DatabaseFieldSet& databaseFields) {
  databaseHasDateTime = databaseFields.Numbers().dateTime != -1;
  for (size_t i = 0; i < databaseFields.GetNumFields(); i++) {
    const DatabaseFieldDef& def = databaseFields.GetField(i);
    int field = set.FindField(def.GetLogFieldName());
    // This comes before the first continue and takes -1 too, so that the place in the list stays
    // the number of the database field.
    logFieldOfDatabaseField.push_back(field);
    if (field == -1 || def.GetType() != DatabaseFieldType::String) continue;
    const LogFieldDef& logField = set.GetField(field);
    // Several database fields may draw on one log field, which is to be listed only once.
    bool known = std::any_of(hierarchyFields.begin(), hierarchyFields.end(),
                             [field](const HierarchyField& other) { return other.field == field; });
    if (known || logField.GetType() == LogFieldType::Flat || !*logField.GetHierarchyDividers()) continue;
    hierarchyFields.push_back({field, logField.GetHierarchyDividers(), logField.IsLeftToRight()});
  }
}

void LineLayout::LoadFilters(ConfigNode* profile) {
  preprocessor = WeakNode(profile->GetSubnodeByPath("log.filter_preprocessor"));
  parsingFilters = ReadFilters(profile->GetSubnodeByPath("log.parsing_filters"));
  filters = ReadFilters(profile->GetSubnodeByPath("log.filters"));
}
