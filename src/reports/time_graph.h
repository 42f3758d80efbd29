#pragma once

#include "reports/table_answer.h"
#include "reports/time_axis.h"

// One number of the log over time.
class TimeGraph {
 public:
  TimeGraph(ReportFields& fields, const ReportColumn& number, const ReportScope& scope, TimeAxis axis);

  TotalsRequest& GetRequest() { return totals.request; }
  const TimeAxis& GetAxis() const { return axis; }
  // For each time of the axis, once the request is answered.
  std::vector<ReportCell> GetNumbers() const;
  void WriteTo(ConfigNode* result) const;

 private:
  std::vector<TotalsRequest::Key> MakeKeys() const;
  ReportCell GetNumber(int64_t time) const;

  ReportFields& fields;
  const ReportColumn number;
  const TimeAxis axis;
  ColumnTotals totals;
};
