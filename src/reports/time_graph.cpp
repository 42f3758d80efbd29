/*
 * Requests one number by the periods of a time axis and, after the request is answered, picks the
 * cell for each time. GetNumber() goes through the keys that MakeKeys() set up, in their order, to
 * find the group of a time.
 */
#include "reports/time_graph.h"

#include <algorithm>

#include "config/database_fields.h"
#include "reports/report_rows.h"

// MakeKeys() reads fields and axis, so totals has to be declared after them in the class.
TimeGraph::TimeGraph(ReportFields& fields, const ReportColumn& number, const ReportScope& scope, TimeAxis axis)
    : fields(fields), number(number), axis(std::move(axis)), totals({number}, MakeKeys(), scope.filter) {}

std::vector<TotalsRequest::Key> TimeGraph::MakeKeys() const {
  auto mapItems = [&](int field, int levels) {
    return std::make_shared<RowMap>(MapToItemsBelow(fields.GetItems(field), FieldItems::root, levels));
  };
  const DatabaseFieldNumbers& numbers = fields.fields.Numbers();
  std::vector<TotalsRequest::Key> keys{
      {numbers.dateTime, mapItems(numbers.dateTime, std::min(axis.GetPeriod(), TimeAxis::Day))}};
  // An hour takes two keys, the day and the hour of the day; either alone would mix different
  // hours.
  if (axis.GetPeriod() == TimeAxis::Hour) keys.push_back({numbers.hourOfDay, mapItems(numbers.hourOfDay, 1)});
  return keys;
}

ReportCell TimeGraph::GetNumber(int64_t time) const {
  std::vector<uint32_t> rows;
  for (const TotalsRequest::Key& key : totals.request.keys) {
    std::string item = key.field == fields.fields.Numbers().hourOfDay
                           ? std::to_string(time / secondsPerHour % 24)
                           : TimeAxis::GetItemText(time, std::min(axis.GetPeriod(), TimeAxis::Day));
    rows.push_back(key.rows->rowOfItem[fields.GetItems(key.field).Find(item)]);
    // Row 0 means that the item has no row. A part of a total is then 0, while an average stays a
    // gap.
    if (rows.back() == 0) return number.isPartOfTotal ? ReportCell::OfInt(0) : ReportCell();  // no entries
  }
  return totals.GetCell(totals.request.totals->GetGroup(rows), 0);
}

std::vector<ReportCell> TimeGraph::GetNumbers() const {
  std::vector<ReportCell> numbers;
  for (int64_t time : axis.GetTimes()) numbers.push_back(GetNumber(time));
  return numbers;
}

void TimeGraph::WriteTo(ConfigNode* result) const {
  axis.WriteGraph(result, fields, number.name, GetNumbers());
}
