#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "database/derived_tables.h"
#include "reports/report_definition.h"
#include "reports/report_view.h"
#include "reports/table_answer.h"
#include "reports/time_graph.h"

class SQLDatabase;

// Answers a report, or one element of it. The way from the question to the numbers:
//
//   report_definition.h   reads what the report consists of
//   filter_condition.h    reads the filters, resolved_filter.h looks up the items that they name
//   table_answer.h, ...   say for each element which numbers it needs
//   totals_request.h      chooses the tables that know them, and table_scan.h reads each table once
//   row_order.h           puts the rows in order, of which the page gets some
//
// All of it comes from one state of the database, which stays as it is while this object lives.
class ReportQuery {
 public:
  // The parts of a report: the totals and the graph belong to it as well as its elements.
  enum Parts { Everything, ElementsAlone };

  // `node` is the report, or an element. Raises when it asks for what the database does not have.
  ReportQuery(SQLDatabase& database, ConfigNode* node, const ReportView& view, Parts parts = Everything);

  // Writes the whole answer below a node:
  //
  //   has_entries = "true"                              whether the filter lets any through
  //   totals = { hits = 12 ... }                        of these
  //   numbers = { hits = { label = "Hits" ... } ... }   all that there are
  //   graph = { period = "day" points = { ... } }
  //   elements = { page = { ... } }                     see element_nodes.h
  //
  // or only what belongs to the element. For the type "overview" that is the totals alone: hits = 12 ...
  void WriteTo(ConfigNode* result);

  struct Element {
    const ReportElement* definition;
    std::unique_ptr<ElementAnswer> answer;
  };
  const std::vector<Element>& GetElements() const { return elements; }
  ReportFields& GetFields() { return fields; }

 private:
  std::shared_ptr<const ReportScope> GetScope(const std::string& elementFilters);
  void ChooseElements();
  std::unique_ptr<ElementAnswer> MakeAnswer(const ReportElement& element);
  void PrepareOverview();
  void WriteOverview(ConfigNode* result);
  void WriteElement(ConfigNode* result, const Element& element);

  SQLDatabase& database;
  const ReportView view;
  const ReportDefinition definition;
  DerivedTablesInUse tables;
  ReportFields fields;
  std::map<std::string, std::shared_ptr<const ReportScope>> scopes;  // by the filters of the element
  std::vector<Element> elements;

  std::vector<ReportColumn> numbers;  // of the profile
  std::unique_ptr<ColumnTotals> totals;
  std::unique_ptr<TimeGraph> graph;  // null without dates
};
