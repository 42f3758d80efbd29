/*
 * Gives a row with the day and its number for each day of a period. If the period ends before it
 * begins, there is no graph, and then no request and no rows.
 */
#include "reports/calendar_answer.h"

CalendarAnswer::CalendarAnswer(ReportFields& fields, const ReportElement& element, const ReportScope& scope)
    : ElementAnswer(element.columns) {
  if (scope.time.first > scope.time.last) return;
  graph.emplace(fields, columns[1], scope, TimeAxis(scope.time, TimeAxis::Day));
}

void CalendarAnswer::AddRequests(std::vector<TotalsRequest*>& requests) {
  if (graph) requests.push_back(&graph->GetRequest());
}

void CalendarAnswer::GiveRows(const TakeRow& takeRow) {
  if (!graph) return;
  const std::vector<ReportCell> numbers = graph->GetNumbers();
  for (size_t i = 0; i < numbers.size(); i++) {
    const ReportCell cells[] = {ReportCell::OfDay(graph->GetAxis().GetTimes()[i]), numbers[i]};
    takeRow(cells);
  }
}
