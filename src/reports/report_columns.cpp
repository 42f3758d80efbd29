/*
 * Works out the columns of a report element: which database field or session number fills each
 * one, how it is labelled and whether its rows have shares of a total. MakeReportColumns picks the
 * way by the element's type: all numbers of the database, a fixed table for reports on sessions,
 * date and number for a calendar, or the header in the profile. Columns on database fields come
 * from MakeReportColumn, which looks the name up through FindField and so raises when the database
 * has no such field. GetMainNumber chooses the number for reports that name none.
 */
#include "reports/report_columns.h"

#include <algorithm>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/labels.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"

namespace {

int FindField(Profile& profile, std::string_view name) {
  const DatabaseFieldSet& fields = profile.GetDatabaseFields();
  const int field = fields.FindField(name);
  if (field >= 0) return field;
  // Asked after the lookup has failed: a field that the profile has but the database lacks until
  // its next build gets a message of its own, and other names count as unknown.
  if (profile.GetDatabaseInfo().LacksFieldOfProfile(name))
    throw Error("$lang_messages.ERROR_REPORT_FIELD_OF_NEXT_BUILD", {name, profile.GetName()});
  std::string names;
  for (size_t i = 0; i < fields.GetNumFields(); i++) {
    if (fields.IsShown(i)) names += (names.empty() ? "" : ", ") + std::string(fields.GetField(i).GetName());
  }
  throw Error("$lang_messages.ERROR_UNKNOWN_REPORT_FIELD", {name, profile.GetName(), names});
}

// Languages other than English may want large letters for their nouns.
std::string NameAverage(RunContext& ctx, const std::string& label) {
  // With the code "en" a label "Delay" goes into the text as "delay"; with another code it keeps
  // its letters.
  const bool isEnglish = OptionText(ctx.processState.root, "lang_stats.language_code") == "en";
  return GetMessageText(ctx, "$lang_stats.field_labels.average_of", {isEnglish ? ToLowerASCII(label) : label});
}

// Profiles have "Bytes (maximum)" where rows show the largest number of their entries.
std::string WithoutMethod(RunContext& ctx, std::string label) {
  for (const char* tag : {"lang_stats.field_labels.max_tag", "lang_stats.field_labels.min_tag"}) {
    // The space before the tag belongs to the ending, so that "Bytes (maximum)" becomes "Bytes"
    // without a blank behind it.
    const std::string end = " " + std::string(OptionText(ctx.processState.root, tag));
    if (label.ends_with(end)) label.resize(label.size() - end.size());
  }
  return label;
}

// Keeps the order of the header. Without a header the list is empty, which MakeReportColumns turns
// into an error.
std::vector<ReportColumn> ReadColumns(Profile& profile, ConfigNode* element) {
  std::vector<ReportColumn> columns;
  ConfigNode* header = element->FindSubnode("header");
  if (!header) return columns;
  for (ConfigNode* node : header->Subnodes()) {
    std::string_view fieldName = OptionText(node, "field_name", node->GetName());
    // Profiles of earlier versions have columns that were computed from others.
    if (OptionText(node, "derivation_method") == "expression") {
      const std::string label = GetNodeLabel(node);
      // With field -1 and no session number, IsCounted is false, so ReportElement does not take
      // this column for its number. As isItem is false too, MakeReportColumns still finds that the
      // table has a number and adds none.
      columns.push_back({.name = std::string(fieldName), .label = label, .valueLabel = label});
      continue;
    }
    // Behind other columns, a field that the database still lacks is left out. As the first one it
    // goes on to MakeReportColumn, where a failed lookup raises instead of leaving a list without
    // its leading column.
    if (!columns.empty() && profile.GetDatabaseInfo().LacksFieldOfProfile(fieldName)) continue;
    ReportColumn column = MakeReportColumn(profile, fieldName);
    // A label in the header replaces both headings, also the text for averages that
    // MakeReportColumn may have set.
    if (node->HasSubnode("label")) column.label = column.valueLabel = GetNodeLabel(node);
    column.levels = OptionInt(node, "subitems_level", 1);
    // 0 is read as one level, while -1 passes unchanged and means everyStoredItem.
    if (column.levels == 0) column.levels = 1;
    while (std::ranges::find(columns, column.name, &ReportColumn::name) != columns.end()) column.name += "_2";
    // Names are unique by now, so that a search by name can reach each column: a third "page"
    // finds "page" and "page_2" taken and becomes "page_2_2".
    columns.push_back(std::move(column));
  }
  return columns;
}

// Those of a report on sessions; none when the type is another one.
std::vector<ReportColumn> MakeSessionColumns(Profile& profile, std::string_view type) {
  struct Number {
    SessionNumber number;
    const char* name;
    const char* displayType;
    // False for averages, whose rows do not add up to a whole.
    bool isPartOfTotal;
  };
  constexpr Number sessions{SessionNumber::Sessions, "sessions", "integer", true};
  constexpr Number visitors{SessionNumber::Visitors, "visitors", "integer", true};
  constexpr Number pageViews{SessionNumber::PageViews, "page_views", "integer", true};
  constexpr Number pagesASession{SessionNumber::PagesASession, "events", "two_digit_fixed", false};
  constexpr Number timeASession{SessionNumber::TimeASession, "duration", "duration_compact", false};
  constexpr Number timeAPage{SessionNumber::TimeAPage, "duration", "duration_compact", false};

  const DatabaseFieldNumbers& fields = profile.GetDatabaseFields().Numbers();
  // For each type, the field of the first column, which is -1 if the database lacks it, and the
  // numbers that follow it in this order.
  const struct {
    std::string_view type;
    int field;
    std::vector<Number> numbers;
  } reports[] = {
      {"sessions_overview", fields.dateTime, {sessions, visitors, pagesASession, timeASession}},
      {"entry_pages", fields.sessionPage, {sessions, pageViews}},
      {"exit_pages", fields.sessionPage, {sessions, pageViews}},
      {"session_pages", fields.sessionPage, {sessions, pageViews, timeAPage}},
      {"session_users", fields.sessionVisitorId, {sessions, pagesASession, timeASession}},
      {"session_paths", fields.sessionPage, {sessions}},
      {"session_page_paths", fields.sessionPage, {sessions}},
      {"individual_sessions", fields.sessionVisitorId, {pageViews, timeASession}},
  };
  std::vector<ReportColumn> columns;
  for (auto& report : reports) {
    if (report.type != type) continue;
    // Checked after the type has matched, so that other reports still work with a database that
    // cannot have sessions.
    if (!profile.GetDatabaseFields().AreSessionsPossible()) {
      throw Error("$lang_messages.ERROR_NO_SESSIONS", {profile.GetName()});
    }
    if (report.field == -1) throw Error("$lang_messages.ERROR_NO_PAGES_OF_SESSIONS", {profile.GetName()});
    columns.push_back(MakeReportColumn(profile, profile.GetDatabaseFields().GetField(report.field).GetName()));
    for (const Number& number : report.numbers) {
      std::string label = "lang_stats.session_numbers." + std::string(number.name);
      // field stays -1, so sessionNumber alone makes IsCounted true. isSum stays false even where
      // rows have shares of the total.
      columns.push_back({.name = number.name,
                         .label = std::string(GetNodeString(profile.GetContext().processState.root, label)),
                         .displayType = number.displayType,
                         .sessionNumber = number.number,
                         .isPartOfTotal = number.isPartOfTotal});
    }
  }
  return columns;
}

}  // namespace

std::vector<ReportColumn> MakeReportColumns(Profile& profile, ConfigNode* element, std::string_view numberName) {
  const std::string_view type = OptionText(element, "report_element_type");
  if (type == "overview") return MakeNumberColumns(profile);
  std::vector<ReportColumn> columns = MakeSessionColumns(profile, type);
  // A session report has at least its first column, so an empty list means that the type is
  // another one.
  if (!columns.empty()) return columns;
  if (type == "calendar") {
    const DatabaseFieldSet& fields = profile.GetDatabaseFields();
    if (fields.Numbers().dateTime == -1) throw Error("$lang_messages.ERROR_NO_DATETIME_FIELD_FOR_CALENDAR");
    return {MakeReportColumn(profile, fields.GetField(fields.Numbers().dateTime).GetName()),
            MakeReportColumn(profile, numberName)};
  }
  if (type != "table" && type != "log_detail") {
    throw Error("$lang_messages.ERROR_UNKNOWN_REPORT_TYPE").With("type", type);
  }
  columns = ReadColumns(profile, element);
  if (columns.empty()) throw Error("$lang_messages.ERROR_REPORT_WITHOUT_COLUMNS", {element->GetName()});
  if (type == "log_detail") {
    // Overrides any subitems_level of the header.
    for (ReportColumn& column : columns) column.levels = ReportColumn::everyStoredItem;
  }
  // A number is added to a table whose header has items alone; a header with a number of its own
  // stays as it is.
  const bool hasNumbers = std::ranges::any_of(columns, [](const ReportColumn& column) { return !column.isItem; });
  if (type == "table" && !hasNumbers && !numberName.empty()) {
    columns.push_back(MakeReportColumn(profile, numberName));
  }
  return columns;
}

// Derives all properties from the field's definition. The order matters: isTime and valueLabel are
// taken before the field number and the label may be replaced below.
ReportColumn MakeReportColumn(Profile& profile, std::string_view fieldName) {
  ReportColumn column{.name = std::string(fieldName), .field = FindField(profile, fieldName)};
  const DatabaseFieldSet& fields = profile.GetDatabaseFields();
  const DatabaseFieldDef& field = fields.GetField(column.field);
  const DatabaseFieldNumbers& numbers = fields.Numbers();
  column.isTime =
      column.field == numbers.dateTime || column.field == numbers.dayOfWeek || column.field == numbers.hourOfDay;
  column.label = GetNodeLabel(field.GetNode());
  column.valueLabel = WithoutMethod(profile.GetContext(), column.label);
  column.displayType = OptionText(field.GetNode(), "display_format_type");
  // A field that is not aggregated holds items; the others are numbers.
  column.isItem = field.GetAggregation() == Aggregation::None;
  if (OptionText(field.GetNode(), "aggregation_method") == "average") {
    const std::string_view denominator = OptionText(field.GetNode(), "average_denominator_field");
    const bool isOfEntries = denominator.empty() && numbers.entries != -1;
    // An average without a named denominator is divided by the number of entries. If the database
    // has no such field either, the empty name goes to FindField.
    column.denominator = isOfEntries ? numbers.entries : FindField(profile, denominator);
    const bool isOwnText = !OptionText(field.GetNode(), "label").starts_with('$');  // which says what its author wants
    if (!isOwnText) column.label = NameAverage(profile.GetContext(), column.label);
  }
  // A count is that of the entries, whatever the field holds.
  const bool isCount = field.GetAggregation() == Aggregation::Count && numbers.entries != -1;
  // The column keeps its own name and label but reads the entries field from here on.
  if (isCount) column.field = numbers.entries;
  column.isSum =
      (isCount || field.GetAggregation() == Aggregation::IntSum || field.GetAggregation() == Aggregation::Sum) &&
      column.denominator == -1;
  // Unique counts have shares but are no sums: one visitor can occur in several rows, so adding
  // the rows up would count him more than once.
  column.isPartOfTotal = column.isSum || field.GetAggregation() == Aggregation::Unique;
  return column;
}

std::vector<ReportColumn> MakeNumberColumns(Profile& profile) {
  std::vector<ReportColumn> columns;
  const DatabaseFieldSet& fields = profile.GetDatabaseFields();
  for (size_t field = 0; field < fields.GetNumFields(); field++) {
    if (fields.GetField(field).GetAggregation() == Aggregation::None || !fields.IsShown(field)) continue;
    columns.push_back(MakeReportColumn(profile, fields.GetField(field).GetName()));
  }
  return columns;
}

std::string GetMainNumber(Profile& profile) {
  std::string number(profile.GetOption("statistics.miscellaneous.main_number"));
  const DatabaseFieldSet& fields = profile.GetDatabaseFields();
  // The option counts only if the database has that field; otherwise the choices below are tried
  // in turn.
  if (fields.FindField(number) >= 0) return number;
  if (fields.FindField("page_views") >= 0) return "page_views";
  if (fields.Numbers().entries >= 0) return fields.GetField(fields.Numbers().entries).GetName();
  const std::vector<ReportColumn> numbers = MakeNumberColumns(profile);
  // The first shown number in the order of the database fields. Callers must expect an empty name.
  return numbers.empty() ? "" : numbers[0].name;
}
