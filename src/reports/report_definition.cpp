/*
 * Reads a report and its elements from the profile into plain structures, with defaults filled in
 * and names resolved to column indexes. ReportDefinition settles the number of the report first,
 * since each ReportElement falls back on it when it names none. The element then builds its
 * columns, chooses the number among them and lets ReadOrder settle the sorting, which may change
 * that number again. CheckReport runs the same steps just for the errors they raise.
 */
#include "reports/report_definition.h"

#include <algorithm>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "reports/filter_condition.h"

ReportElement::ReportElement(Profile& profile, ConfigNode* node, std::string_view reportNumber)
    : name(node->GetName()),
      type(OptionText(node, "report_element_type")),
      firstRow(std::max(OptionInt(node, "starting_row", 0), 0)),
      find(OptionText(node, "find")),
      omitEmptyItems(OptionBool(node, "omit_empty_items", false)),
      filters(OptionText(node, "filters")),
      through(OptionText(node, "through")) {
  // The element's own number goes before that of the report.
  const std::string_view numberName = OptionText(node, "number", reportNumber);
  columns = MakeReportColumns(profile, node, numberName);
  // The number of the whole report is one of log entries: lists of sessions count sessions.
  const int sessions = FindColumn("sessions");
  number = sessions != -1 && !node->FindSubnode("number") ? sessions : FindColumn(numberName);
  auto isNumber = [](const ReportColumn& column) { return !column.isItem && column.IsCounted(); };
  // The wanted name may be missing, belong to an item or to a column that is not counted. Then the
  // first real number steps in, and -1 remains if there is none.
  if (number == -1 || !isNumber(columns[number])) {
    auto first = std::ranges::find_if(columns, isNumber);
    number = first == columns.end() ? -1 : static_cast<int>(first - columns.begin());
  }
  // Needs columns and number, which serve as its fallback.
  ReadOrder(OptionText(node, "sort_by"));
  const int32_t lastRow = OptionInt(node, "ending_row", -1);
  // endRow lies behind the last row: ending_row 19 gives 20. The cast comes before the addition,
  // so the largest int32_t does not overflow.
  if (lastRow >= 0) endRow = static_cast<uint64_t>(lastRow) + 1;
  if (ConfigNode* open = node->FindSubnode("open")) {
    for (ConfigNode* path : open->Subnodes()) openPaths.emplace_back(path->GetText());
  }
}

int ReportElement::FindColumn(std::string_view columnName) const {
  auto found = std::ranges::find(columns, columnName, &ReportColumn::name);
  return found == columns.end() ? -1 : static_cast<int>(found - columns.begin());
}

// By default the largest numbers come first, and the newest days of sessions.
void ReportElement::ReadOrder(std::string_view order) {
  // Kept before order may get the name of the first column below. "-hits" sorts by hits with the
  // largest first, "hits" with the smallest first.
  const bool isDefault = order.empty();
  largestFirst = order.empty() || order.starts_with('-');
  if (order.empty() && type == "sessions_overview") order = columns[0].name;
  if (order.starts_with('-')) order.remove_prefix(1);
  sortColumn = FindColumn(order);
  // Also reached with a sort_by that names no column; the direction read above stays.
  if (sortColumn == -1) sortColumn = number;
  // Shares are those of the number by which people look for the largest.
  if (sortColumn == -1 || !columns[sortColumn].isPartOfTotal) return;
  number = sortColumn;
  isBySize = isDefault;
}

// Whether it lists a field that the database gets with its next build.
static bool IsOfNextBuild(Profile& profile, ConfigNode* element) {
  // Looks at the first field alone, because ReadColumns leaves out later ones that are missing.
  ConfigNode* header = element->FindSubnode("header");
  if (!header || header->GetSubnodeCount() == 0) return false;
  ConfigNode* first = header->Subnodes()[0];
  return profile.GetDatabaseInfo().LacksFieldOfProfile(OptionText(first, "field_name", first->GetName()));
}

ReportDefinition::ReportDefinition(Profile& profile, ConfigNode* node) : number(OptionText(node, "number")) {
  if (number.empty()) number = GetMainNumber(profile);
  ConfigNode* group = node->FindSubnode("report_elements");
  if (!group) {
    // The node is itself the element, which reads the filters on its own; those of the definition
    // stay empty.
    isSingleElement = true;
    elements.emplace_back(profile, node, number);
    return;
  }
  filters = OptionText(node, "filters");
  listsShown = OptionInt(node, "lists_shown", allLists);
  std::vector<ConfigNode*> present = group->Subnodes();
  std::erase_if(present, [&](ConfigNode* element) { return IsOfNextBuild(profile, element); });
  // A report on nothing else raises, and so says when it comes.
  for (ConfigNode* element : present.empty() ? group->Subnodes() : present) {
    elements.emplace_back(profile, element, number);
  }
}

void CheckReport(Profile& profile, ConfigNode* report) {
  const ReportDefinition definition(profile, report);
  if (definition.elements.empty()) throw Error("$lang_messages.ERROR_REPORT_WITHOUT_ELEMENTS");
  // The result is dropped: the call raises if the number is no field of the database.
  if (!definition.number.empty()) MakeReportColumn(profile, definition.number);
  ParseStatisticsFilter(profile, definition.filters, 0);
  for (const ReportElement& element : definition.elements) ParseStatisticsFilter(profile, element.filters, 0);
}
