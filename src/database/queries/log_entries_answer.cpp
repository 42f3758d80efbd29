/*
 * Answers a report element that lists single log entries, from firstRow up to but not including
 * endRow in order of time, without sorting the whole log. AddRequests asks for the number of
 * entries in all and for each day; those totals must be filled before GiveRows is called.
 * CountDays puts the days in order, FindEntries scans only the days that the wanted rows touch,
 * and GiveRows turns the rows found into cells.
 */
#include "database/queries/log_entries_answer.h"

#include <algorithm>

#include "database/database.h"
#include "database/queries/table_scan.h"
#include "foundation/dates.h"

LogEntriesAnswer::LogEntriesAnswer(RunContext& ctx, SQLDatabase& database, ReportFields& fields,
                                   const ReportElement& element, const ReportScope& scope)
    : ElementAnswer(element.columns),
      ctx(ctx),
      database(database),
      fields(fields),
      element(element),
      entries{.filter = scope.filter, .countsEntries = true},
      entriesOfDays{.filter = scope.filter, .countsEntries = true} {
  // Without a date field there are no keys, and CountDays treats all entries as undated.
  if (int dateTime = fields.fields.Numbers().dateTime; dateTime != -1) {
    auto days = std::make_shared<RowMap>(MapToStoredItems(fields.GetItems(dateTime), FieldItems::root));
    entriesOfDays.keys.push_back({dateTime, std::move(days)});
  }
}

LogEntriesAnswer::~LogEntriesAnswer() = default;

void LogEntriesAnswer::AddRequests(std::vector<TotalsRequest*>& requests) {
  requests.push_back(&entries);
  requests.push_back(&entriesOfDays);
}

// In the order of the entries.
std::vector<LogEntriesAnswer::Day> LogEntriesAnswer::CountDays() const {
  std::vector<Day> days;
  // Begins with all entries; what remains after the dated ones are taken off has no date.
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
  // Undated entries form a day with item 0 and time 0, so they come before later days, or behind
  // them when the largest come first.
  if (undated > 0) days.push_back({0, 0, 0, undated});
  std::sort(days.begin(), days.end(),
            [&](const Day& a, const Day& b) { return element.largestFirst ? a.time > b.time : a.time < b.time; });
  return days;
}

// Picks the days that overlap the wanted rows and sorts only their entries. With days of 100, 50
// and 80 entries and the rows 120 to 160, the first day is skipped and "before" becomes 100; the
// other two give 130 entries, of which those at 20 to 59 are returned.
std::vector<rownum_t> LogEntriesAnswer::FindEntries(LocalFileTable& table, const FilteredColumns& columns) {
  const int dateTime = fields.fields.Numbers().dateTime;
  const uint32_t highestDay = dateTime == -1 ? 0 : fields.GetItems(dateTime).GetHighest();
  ItemSet wantedDays(highestDay), otherDays(highestDay);
  // An empty range, with its first time behind its last, so that the first wanted day sets both
  // ends.
  TimeRange wantedTime{INT64_MAX, INT64_MIN};
  bool wantsUndated = false;
  uint64_t before = 0;  // entries of days in front of the wanted ones
  uint64_t passed = 0;
  for (const Day& day : CountDays()) {
    const bool isWanted = passed < element.endRow && passed + day.count > element.firstRow;
    if (passed + day.count <= element.firstRow) before += day.count;
    passed += day.count;
    if (day.item == 0) {
      wantsUndated = isWanted;
    } else {
      (isWanted ? wantedDays : otherDays).Add(day.item);
      if (isWanted)
        wantedTime = {std::min(wantedTime.first, day.time), std::max(wantedTime.last, day.time + day.length - 1)};
    }
  }

  std::vector<RowConditionPtr> conditions;
  if (dateTime != -1) {
    // Entries without a date have some other item, or none.
    RowConditionPtr others = HasItemOf(*columns.ofField[dateTime], otherDays);
    // Undated entries cannot be found by an item, so all days that are not wanted are shut out
    // instead. The wanted days with a date still pass this condition.
    conditions.push_back(wantsUndated ? MeetsNot(std::move(others))
                                      : HasItemOf(*columns.ofField[dateTime], wantedDays));
  }
  if (RowConditionPtr filter = CompileFilter(*entries.filter, columns)) conditions.push_back(std::move(filter));
  // The range in wantedTime comes from dated days alone, so it must not limit the search when
  // undated entries are wanted.
  RowConditionPtr condition = conditions.empty() ? nullptr : MeetsAll(std::move(conditions));
  std::vector<rownum_t> rows = FindRows(
      ctx, table, FindRangesOfTime(ctx, table, columns, wantsUndated ? TimeRange() : wantedTime), condition.get());

  std::vector<std::pair<int64_t, rownum_t>> entriesByTime;
  for (rownum_t row : rows) {
    // The distance from the first column is the column number. Without a time column all times are
    // equal, and the row number alone decides the order.
    int64_t time = columns.time ? table.GetIntCell(ctx, row, columns.time - &table.GetColumn(0)) : 0;
    entriesByTime.emplace_back(time, row);
  }
  if (element.largestFirst) {
    // Entries of the same second are reversed too: the higher row number comes first.
    std::sort(entriesByTime.begin(), entriesByTime.end(), std::greater());
  } else {
    std::sort(entriesByTime.begin(), entriesByTime.end());
  }
  rows.clear();
  // "before" counts only days that end at or before firstRow, so the subtraction cannot fall below
  // zero.
  for (uint64_t i = element.firstRow - before; i < std::min<uint64_t>(entriesByTime.size(), element.endRow - before);
       i++) {
    rows.push_back(entriesByTime[i].second);
  }
  return rows;
}

void LogEntriesAnswer::GiveRows(const TakeRow& takeRow) {
  std::unique_ptr<LocalFileTable> table = database.OpenMainTable(ctx);
  const FilteredColumns filtered = FindColumns(ctx, *table, fields.fields);
  const int dateTime = fields.fields.Numbers().dateTime;
  std::vector<colnum_t> places;
  for (const ReportColumn& column : columns) {
    // The date column is read from the exact time and not from the item of its day. Fields without
    // a column in the table give empty cells.
    const TableColumn* place = column.field == dateTime ? filtered.time : filtered.ofField[column.field];
    places.push_back(place ? place - &table->GetColumn(0) : noColumn);
  }
  // These cells are used again for each row, so takeRow must copy what it keeps.
  std::vector<ReportCell> cells(columns.size());
  for (rownum_t row : FindEntries(*table, filtered)) {
    for (size_t i = 0; i < columns.size(); i++) {
      cells[i] = places[i] == noColumn ? ReportCell() : ReadCell(*table, row, places[i], columns[i]);
    }
    takeRow(cells);
  }
}

// Null values become empty cells. A date arrives here as seconds, since GiveRows chose the time
// column for it; other integers are item numbers or plain values, depending on the field.
ReportCell LogEntriesAnswer::ReadCell(LocalFileTable& table, rownum_t row, colnum_t col, const ReportColumn& column) {
  if (table.GetColumnType(col) == tct_float) {
    double value = table.GetFloatCell(ctx, row, col);
    return value == nullFloat ? ReportCell() : ReportCell::OfFloat(value);
  }
  int64_t value = table.GetIntCell(ctx, row, col);
  if (value == nullInt) return {};
  if (column.field == fields.fields.Numbers().dateTime) return ReportCell::OfTime(value);
  return fields.fields.GetField(column.field).HasItemNums() ? ReportCell::OfItem(value) : ReportCell::OfInt(value);
}
