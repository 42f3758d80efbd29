/*
 * Builds the answer to a report in the constructor and writes it out as config nodes afterwards.
 * The constructor makes an answer object for each chosen element, gathers their requests together
 * with those of the totals and the graph, has them answered in one go, and lets the elements take
 * their totals. Filters and times come from scopes, which are kept by filter text. WriteTo comes
 * last and turns the finished answers into nodes.
 */
#include "reports/report_query.h"

#include <algorithm>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "database/database.h"
#include "reports/calendar_answer.h"
#include "reports/element_nodes.h"
#include "reports/entry_search.h"
#include "reports/log_entries_answer.h"
#include "reports/session_paths_answer.h"
#include "reports/single_sessions_answer.h"

ReportQuery::ReportQuery(SQLDatabase& database, ConfigNode* node, const ReportView& view, Parts parts)
    : database(database), view(view), definition(database.GetProfile(), node), tables(database), fields(database) {
  ChooseElements();
  if (!definition.isSingleElement && parts == Everything) PrepareOverview();

  // The requests belong to the answers, the totals and the graph and are filled in place, so
  // TakeTotals has to wait for AnswerRequests.
  std::vector<TotalsRequest*> requests;
  for (Element& element : elements) element.answer->AddRequests(requests);
  if (totals) requests.push_back(&totals->request);
  if (graph) requests.push_back(&graph->GetRequest());
  AnswerRequests(database, fields, requests);
  for (Element& element : elements) element.answer->TakeTotals();
}

// Elements with the same filters share it, so that the rows are filtered once for all.
std::shared_ptr<const ReportScope> ReportQuery::GetScope(const std::string& elementFilters) {
  // A reference to the slot in the map. It stays null when ResolveFilter raises, so a later call
  // tries again. Once filled, the scope lives as long as this object, and the other methods can
  // hold plain references to it.
  auto& scope = scopes[elementFilters];
  if (scope) return scope;
  auto made = std::make_shared<ReportScope>();
  const FilterCondition condition = MakeFilter(database.GetProfile(), view, {definition.filters, elementFilters});
  made->filter = std::make_shared<FilterCondition>(ResolveFilter(database, fields, condition));
  // Fields that are not known here are passed over. An item that Find does not know is raised to
  // the root.
  for (auto& [name, item] : view.inside) {
    int field = fields.fields.FindField(name);
    if (field != -1) made->insideOf[field] = std::max(fields.GetItems(field).Find(item), FieldItems::root);
  }
  // The time to show is where the filter and the log overlap: a filter of 100 to 900 and a log of
  // 300 to 2000 give 300 to 900. Without overlap, or without times in the log, the first lies
  // after the last, which PrepareOverview takes as no time at all.
  const TimeRange filtered = made->filter->time;
  const SQLDatabase::Extent& extent = database.GetExtent();
  made->time = {std::max(filtered.first, extent.firstTime), std::min(filtered.last, extent.lastTime)};
  if (extent.lastTime == 0) made->time = {1, 0};
  scope = made;
  return scope;
}

// Where nothing is known of a log, its overview has lists of all fields, and shows some that say something.
void ReportQuery::ChooseElements() {
  constexpr uint32_t fewestItems = 2;
  constexpr uint32_t mostItems = 1000;
  int listsLeft = definition.listsShown;
  for (const ReportElement& element : definition.elements) {
    if (definition.listsShown != ReportDefinition::allLists && element.type == "table" && element.columns[0].isItem &&
        !element.IsAboutTime()) {
      // Items are counted without the root. A list with one item or with more than 1000 is left
      // out and does not use up one of listsLeft, so a later list may take its place.
      uint32_t items = fields.GetItems(element.columns[0].field).GetHighest() - FieldItems::root;
      if (listsLeft == 0 || items < fewestItems || items > mostItems) continue;
      listsLeft--;
    }
    elements.push_back({&element, MakeAnswer(element)});
  }
}

std::unique_ptr<ElementAnswer> ReportQuery::MakeAnswer(const ReportElement& element) {
  const ReportScope& scope = *GetScope(element.filters);
  const std::string& type = element.type;
  if (type == "table" || type == "overview") return std::make_unique<TableAnswer>(fields, element, scope);
  if (type == "calendar") return std::make_unique<CalendarAnswer>(fields, element, scope);
  if (type == "log_detail") return std::make_unique<LogEntriesAnswer>(database, fields, element, scope);
  if (type == "individual_sessions") {
    return std::make_unique<SingleSessionsAnswer>(database, fields, element, scope);
  }
  if (type == "session_paths" || type == "session_page_paths") {
    return std::make_unique<SessionPathsAnswer>(database, fields, element, scope);
  }
  // Whatever type is left becomes a table on sessions; the constructor of SessionTableAnswer tells
  // them apart and takes an unknown one for visitors.
  return std::make_unique<SessionTableAnswer>(database, fields, element, scope);
}

void ReportQuery::PrepareOverview() {
  Profile& profile = database.GetProfile();
  const ReportScope& scope = *GetScope("");
  numbers = MakeNumberColumns(profile);
  // No keys means that all entries add up in one row, the row 0 that WriteOverview reads.
  totals = std::make_unique<ColumnTotals>(numbers, std::vector<TotalsRequest::Key>(), scope.filter);

  if (scope.time.first <= scope.time.last && fields.fields.Numbers().dateTime != -1 && !definition.number.empty()) {
    graph = std::make_unique<TimeGraph>(fields, MakeReportColumn(profile, definition.number), scope,
                                        TimeAxis(fields.fields, scope.time));
  }
}

void ReportQuery::WriteTo(ConfigNode* result) {
  if (definition.isSingleElement) return WriteElement(result, elements[0]);
  WriteOverview(result);
  ConfigNode* elementNodes = AddSubnode(result, "elements");
  for (const Element& element : elements) {
    WriteElement(AddSubnode(elementNodes, element.definition->name), element);
  }
}

void ReportQuery::WriteElement(ConfigNode* result, const Element& element) {
  if (element.definition->type != "overview") {
    return WriteElementNodes(result, fields, *element.definition, *GetScope(element.definition->filters),
                             *element.answer);
  }
  const std::vector<ReportCell> cells = element.answer->GetTotals();
  for (size_t i = 0; i < cells.size(); i++) {
    WriteNumberNode(result, element.answer->GetColumns()[i].name, cells[i]);
  }
}

void ReportQuery::WriteOverview(ConfigNode* result) {
  AddSubnode(result, "has_entries", totals->request.totals->GetRowCount(0) > 0 ? "true" : "false");
  ConfigNode* totalNodes = AddSubnode(result, "totals");
  ConfigNode* numberNodes = AddSubnode(result, "numbers");
  for (size_t i = 0; i < numbers.size(); i++) {
    WriteNumberNode(totalNodes, numbers[i].name, totals->GetCell(0, i));
    WriteColumnNode(numberNodes, numbers[i]);
  }
  if (graph) graph->WriteTo(result);
}
