#pragma once

#include <optional>

#include "reports/time_graph.h"

// One number of each day, also of those without any.
class CalendarAnswer final : public ElementAnswer {
 public:
  CalendarAnswer(ReportFields& fields, const ReportElement& element, const ReportScope& scope);

  void AddRequests(std::vector<TotalsRequest*>& requests) override;
  void GiveRows(const TakeRow& takeRow) override;
  uint64_t GetRowCount() const override { return graph ? graph->GetAxis().GetTimes().size() : 0; }

 private:
  std::optional<TimeGraph> graph;  // without data there is none
};
