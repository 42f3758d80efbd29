/*
 * Gives out the single log entries of a report element from firstRow up to endRow. AddRequests
 * first hands out two counts, of all entries and by day; only when their totals are filled in may
 * GiveRows run. It has ChooseDays build a filter for the days in which the wanted rows lie, then
 * FindEntries sorts what passes and cuts out the wanted part. Without a date field all entries of
 * the report pass, and their row numbers decide the order.
 */
#include "reports/log_entries_answer.h"

#include <algorithm>

#include "base/dates.h"
#include "database/database.h"
#include "engine/tables/table_scan.h"
#include "reports/report_rows.h"

// Both requests have the same filter, so the counts by day add up to the count of all entries but
// for those without a date.
LogEntriesAnswer::LogEntriesAnswer(SQLDatabase& database, ReportFields& fields, const ReportElement& element,
                                   const ReportScope& scope)
    : ElementAnswer(element.columns),
      database(database),
      fields(fields),
      element(element),
      entries{.filter = scope.filter, .countsEntries = true},
      entriesOfDays{.filter = scope.filter, .countsEntries = true} {
  // Changes only the answer's own columns; GiveRows still takes the denominators from
  // element.columns.
  for (ReportColumn& column : columns) {  // a single entry has no average
    column.denominator = -1;
    column.label = column.valueLabel;
  }
  if (int dateTime = fields.fields.Numbers().dateTime; dateTime != -1) {
    auto days = std::make_shared<RowMap>(MapToStoredItems(fields.GetItems(dateTime), FieldItems::root));
    entriesOfDays.keys.push_back({dateTime, std::move(days)});
  }
}

LogEntriesAnswer::~LogEntriesAnswer() = default;

// Hands out pointers to members, so this object has to stay in place until the totals are there.
void LogEntriesAnswer::AddRequests(std::vector<TotalsRequest*>& requests) {
  requests.push_back(&entries);
  requests.push_back(&entriesOfDays);
}

// In the order of the entries.
std::vector<LogEntriesAnswer::Day> LogEntriesAnswer::CountDays() const {
  std::vector<Day> days;
  // Starts at the total and loses each dated group: of 100 entries with days of 60 and 30, 10 are
  // undated.
  uint64_t undated = entries.totals->GetRowCount(0);
  if (!entriesOfDays.keys.empty()) {
    const TotalsRequest::Key& key = entriesOfDays.keys[0];
    const Totals& totals = *entriesOfDays.totals;
    for (size_t group = 0; group < totals.GetNumGroups(); group++) {
      if (totals.GetRowCount(group) == 0) continue;
      const uint32_t item = key.rows->itemOfRow[group];
      const std::string text = fields.GetItems(key.field).GetText(item);
      days.push_back({ParseDateTimeToEpoch(text), GetDateBucketSeconds(text), item, totals.GetRowCount(group)});
      undated -= totals.GetRowCount(group);
    }
  }
  // With time 0 they come after all days since 1970 when the largest are first, and before them
  // otherwise.
  if (undated > 0) days.push_back({0, 0, 0, undated});
  std::sort(days.begin(), days.end(),
            [&](const Day& a, const Day& b) { return element.largestFirst ? a.time > b.time : a.time < b.time; });
  return days;
}

LogEntriesAnswer::WantedDays LogEntriesAnswer::ChooseDays() const {
  const int dateTime = fields.fields.Numbers().dateTime;
  if (dateTime == -1) return {*entries.filter};
  const uint32_t highestDay = fields.GetItems(dateTime).GetHighest();
  ItemSet wantedDays(highestDay), otherDays(highestDay);
  TimeRange wantedTime = noTime;
  bool wantsUndated = false;
  uint64_t passed = 0, entriesBefore = 0;
  for (const Day& day : CountDays()) {
    // Rows count from 0, and endRow is not included. With days of 30, 25 and 40 entries and rows
    // 50 to 60 wanted, the first day ends before row 50 and makes entriesBefore 30; the others
    // cover 30 to 55 and 55 to 95, and both are wanted.
    const bool isWanted = passed < element.endRow && passed + day.count > element.firstRow;
    if (passed + day.count <= element.firstRow) entriesBefore += day.count;
    passed += day.count;
    if (day.item == 0) {
      wantsUndated = isWanted;
    } else {
      (isWanted ? wantedDays : otherDays).Add(day.item);
      // The range includes its end, so a day of 86400 seconds ends at time + 86399.
      if (isWanted) wantedTime.Include({day.time, day.time + day.length - 1});
    }
  }

  FilterCondition days{.kind = FilterCondition::Kind::HasItem, .field = dateTime, .items = std::move(wantedDays)};
  if (wantsUndated) {
    // Entries without a date have some other item, or none.
    days.items = std::move(otherDays);
    days = {.kind = FilterCondition::Kind::Not, .parts = {std::move(days)}};
  }
  // Entries without a date lie in no range of time, so none is set when they are wanted.
  FilterCondition filter{
      .kind = FilterCondition::Kind::All, .time = wantsUndated ? TimeRange() : wantedTime, .parts = {std::move(days)}};
  if (entries.filter->kind != FilterCondition::Kind::Everything) filter.parts.push_back(*entries.filter);
  return {std::move(filter), entriesBefore};
}

std::vector<rownum_t> LogEntriesAnswer::FindEntries(const QueriedEntries& source, const WantedDays& days) const {
  std::vector<rownum_t> rows = FindRows(*source.table, source.ranges, source.MakeCondition(days.filter).get());
  const TableColumn* time = source.columns.time;
  std::vector<std::pair<int64_t, rownum_t>> rowsByTime;
  for (rownum_t row : rows) {
    rowsByTime.emplace_back(time ? source.table->GetIntCell(row, source.GetNumber(*time)) : 0, row);
  }
  if (element.largestFirst) {
    // Pairs compare the time first and then the row number, so entries of the same time come in
    // reverse order of their rows.
    std::sort(rowsByTime.begin(), rowsByTime.end(), std::greater());
  } else {
    std::sort(rowsByTime.begin(), rowsByTime.end());
  }
  rows.clear();
  const uint64_t end = std::min<uint64_t>(rowsByTime.size(), element.endRow - days.entriesBefore);
  // If the wanted days hold 65 rows, with 30 entries before them, rows 50 to 60 of the report are
  // 20 to 29 here. entriesBefore counts only days that end by firstRow, so the unsigned difference
  // can't wrap around.
  for (uint64_t i = element.firstRow - days.entriesBefore; i < end; i++) {
    rows.push_back(rowsByTime[i].second);
  }
  return rows;
}

void LogEntriesAnswer::GiveRows(const TakeRow& takeRow) {
  const WantedDays days = ChooseDays();
  const int dateTime = fields.fields.Numbers().dateTime;
  EntriesQuery query{.filters = {&days.filter}, .fields = {dateTime}};
  for (const ReportColumn& column : element.columns) {
    query.fields.push_back(column.field);
    query.fields.push_back(column.denominator);
  }
  const QueriedEntries source = OpenEntries(database, query);
  const auto placeOf = [&](int field) {
    const TableColumn* place = field == -1         ? nullptr
                               : field == dateTime ? source.columns.time
                                                   : source.columns.ofField[field];
    return place ? source.GetNumber(*place) : noColumn;
  };
  std::vector<colnum_t> places, counts;
  for (const ReportColumn& column : element.columns) {
    places.push_back(placeOf(column.field));
    counts.push_back(placeOf(column.denominator));
  }
  std::vector<ReportCell> cells(columns.size());
  for (rownum_t row : FindEntries(source, days)) {
    for (size_t i = 0; i < columns.size(); i++) {
      // What an average leaves out is no 0.
      const bool hasValue =
          places[i] != noColumn && (counts[i] == noColumn || source.table->GetIntCell(row, counts[i]) != 0);
      cells[i] = hasValue ? ReadCell(*source.table, row, places[i], columns[i]) : ReportCell();
    }
    takeRow(cells);
  }
}

// A null of either type becomes an empty cell, not a number.
ReportCell LogEntriesAnswer::ReadCell(LocalFileTable& table, rownum_t row, colnum_t col, const ReportColumn& column) {
  if (table.GetColumnType(col) == tct_float) {
    double value = table.GetFloatCell(row, col);
    return value == nullFloat ? ReportCell() : ReportCell::OfFloat(value);
  }
  int64_t value = table.GetIntCell(row, col);
  if (value == nullInt) return {};
  if (column.field == fields.fields.Numbers().dateTime) return ReportCell::OfTime(value);
  return fields.fields.GetField(column.field).HasItemNums() ? ReportCell::OfItem(value) : ReportCell::OfInt(value);
}
