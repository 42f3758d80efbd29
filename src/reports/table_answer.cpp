/*
 * Makes tables whose rows are groups of items and whose other columns are totals or quotients of
 * them. The constructor sets up two requests, one grouped by the item columns and one for the sums
 * over everything, and AddRequests hands them over to be filled. TakeTotals then needs these
 * totals to search, rank and cut the rows down to the shown ones. GiveRows, GetTotals and
 * WriteMore read what it left behind.
 */
#include "reports/table_answer.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <mutex>

#include "base/threads.h"
#include "engine/items/item_nums.h"
#include "reports/element_nodes.h"
#include "reports/report_rows.h"

namespace {

// Entries that have no value get no row.
void LeaveOutEmptyItems(RowMap& map, const FieldItems& items) {
  // Row 0 means that an item has no row. `itemOfRow` stays as it is, so the numbers of the other
  // rows don't move.
  for (const char* text : {"(empty)", "-"}) map.rowOfItem[items.Find(text)] = 0;
}

// Lets the entries of an item count in the row of another one.
void JoinRows(RowMap& map, uint32_t item, uint32_t other) {
  // Rows count from 1, and `itemOfRow` from 0. With items A, B and C in rows 1, 2 and 3, joining A
  // to C removes row 1, moves B to 1 and C to 2, and then gives A row 2.
  const uint32_t row = map.rowOfItem[item];
  if (row == 0 || map.rowOfItem[other] == 0 || row == map.rowOfItem[other]) return;
  map.itemOfRow.erase(map.itemOfRow.begin() + row - 1);
  for (uint32_t& later : map.rowOfItem) later -= later > row ? 1 : 0;
  // Read after the move, as the row of `other` may itself have gone down by one.
  map.rowOfItem[item] = map.rowOfItem[other];
  map.joinedItem = item;
}

}  // namespace

ColumnTotals::ColumnTotals(const std::vector<ReportColumn>& columns, std::vector<TotalsRequest::Key> keys,
                           std::shared_ptr<const FilterCondition> filter)
    : request{.keys = std::move(keys), .filter = std::move(filter)} {
  // Gives the place of a field among the requested numbers and adds it if it is new. Columns for
  // field 4, field 9 and 4 divided by 9 request two numbers, with the places 0, 1 and 0 over 1.
  auto placeOf = [&](int field) {
    auto found = std::ranges::find(request.numbers, field);
    if (found != request.numbers.end()) return static_cast<int>(found - request.numbers.begin());
    request.numbers.push_back(field);
    return static_cast<int>(request.numbers.size() - 1);
  };
  for (const ReportColumn& column : columns) {
    Place place;
    if (!column.isItem && column.field != -1) place.number = placeOf(column.field);
    if (column.denominator != -1) place.denominator = placeOf(column.denominator);
    places.push_back(place);
  }
}

// A column without a number gives 0, but a group that has no value for its number gives an empty
// cell, as does a divider of 0.
ReportCell ColumnTotals::GetCell(size_t group, size_t column) const {
  Totals& totals = *request.totals;
  auto [number, denominator] = places[column];
  if (number == -1) return ReportCell::OfInt(0);
  if (!totals.HasNumber(group, number)) return {};
  if (denominator == -1) {
    return totals.IsFloat(number) ? ReportCell::OfFloat(totals.GetFloat(group, number))
                                  : ReportCell::OfInt(totals.GetInt(group, number));
  }
  double divider = totals.GetFloat(group, denominator);
  return divider == 0 ? ReportCell() : ReportCell::OfFloat(totals.GetFloat(group, number) / divider);
}

// MakeKeys reads `fields` and `element`, so the class must declare both before `rows`. `all` has
// no keys and thus a single group.
TableAnswer::TableAnswer(ReportFields& fields, const ReportElement& element, const ReportScope& scope)
    : ElementAnswer(element.columns),
      fields(fields),
      element(element),
      rows(element.columns, MakeKeys(scope), scope.filter),
      all(element.columns, {}, scope.filter) {
  int keys = 0;
  // Counts item columns in the same order as MakeKeys: item, number, item gives 0, -1, 1. What is
  // kept by key, such as `foundItems` and the texts, relies on this.
  for (const ReportColumn& column : columns) keyOfColumn.push_back(column.isItem ? keys++ : -1);
}

std::vector<TotalsRequest::Key> TableAnswer::MakeKeys(const ReportScope& scope) const {
  std::vector<TotalsRequest::Key> keys;
  for (const ReportColumn& column : element.columns) {
    if (!column.isItem) continue;
    auto inside = scope.insideOf.find(column.field);
    uint32_t top = inside == scope.insideOf.end() ? FieldItems::root : inside->second;
    const FieldItems& items = fields.GetItems(column.field);
    bool showsStoredItems = !element.find.empty() || column.levels == ReportColumn::everyStoredItem;
    // A search goes through the stored items themselves, whatever levels the column would show.
    RowMap map = showsStoredItems ? MapToStoredItems(items, top) : MapToItemsBelow(items, top, column.levels);
    if (uint32_t second = fields.FindSecondEmptyItem(column.field)) JoinRows(map, second, items.Find("(empty)"));
    // With a search, entries without a value keep their row.
    if (element.omitEmptyItems && element.find.empty()) LeaveOutEmptyItems(map, items);
    keys.push_back({column.field, std::make_shared<RowMap>(std::move(map))});
  }
  return keys;
}

// Passes the addresses of members, so this object must stay in place while the requests are in
// use.
void TableAnswer::AddRequests(std::vector<TotalsRequest*>& requests) {
  requests.push_back(&rows.request);
  requests.push_back(&all.request);
}

// Only for item columns, as the others have no key to look up.
uint32_t TableAnswer::GetItem(size_t group, size_t column) const {
  int key = keyOfColumn[column];
  return rows.request.keys[key].rows->itemOfRow[rows.request.totals->GetKeyRow(group, key) - 1];
}

// The rows from place `first` on.
std::vector<RankedRow> TableAnswer::TakeInOrder(const FirstRows& found, const RowOrder& order, size_t first,
                                                const RowTexts& texts) const {
  // Rows of equal rank are ordered by their names, that of the sorted column first and then the
  // others from left to right. The zero after each name keeps them apart: otherwise "ab" with "c"
  // and "a" with "bc" would give the same text.
  const auto addSortText = [&](uint64_t group, std::string& text) {
    auto addText = [&](size_t column) {
      const auto [items, labels] = texts[keyOfColumn[column]];
      const char* stored = items->GetItemFromNum(GetItem(group, column));
      const std::string_view item = stored ? stored : "";
      std::string buffer;
      AddSortText(item, labels->GetSearchText(item, buffer), text);
      text += '\0';
    };
    if (element.sortColumn >= 0 && !IsRanked()) addText(element.sortColumn);
    for (size_t column = 0; column < columns.size(); column++) {
      if (columns[column].isItem && static_cast<int>(column) != element.sortColumn) addText(column);
    }
  };
  return TakeRowsInOrder(found.Get(), order, first, element.endRow, addSortText);
}

// With several names in a row, one of them is enough.
bool TableAnswer::IsFound(size_t group) const {
  if (foundItems.empty()) return true;
  for (size_t column = 0; column < columns.size(); column++) {
    if (columns[column].isItem && foundItems[keyOfColumn[column]].Contains(GetItem(group, column))) return true;
  }
  return false;
}

void TableAnswer::TakeTotals() {
  for (const ReportColumn& column : columns) {
    if (column.isItem && !element.find.empty()) {
      foundItems.push_back(
          FindItemsWithWords(fields.GetItems(column.field), fields.GetLabels(column.field), element.find));
    }
  }
  RowTexts texts;
  for (const ReportColumn& column : columns) {
    if (column.isItem) texts.push_back({&fields.GetItems(column.field).GetTexts(), &fields.GetLabels(column.field)});
  }
  // If the table is sorted by names, the ranks are all 0 and the direction has to come from the
  // texts. If it is ranked by a number, names among equal numbers don't descend.
  const RowOrder order{.largestFirst = element.largestFirst, .textsDescend = !IsRanked() && element.largestFirst};
  const FirstRows found = FindFirstRows(order, texts);
  rowCount = found.GetCount();
  shown = TakeInOrder(found, order, element.firstRow, texts);

  // Distinct values are counted for the shown groups alone, which is why this waits until they are
  // known. The sorted list is a separate one, so `shown` keeps its order.
  std::vector<uint32_t> groups;
  for (const RankedRow& row : shown) groups.push_back(static_cast<uint32_t>(row.row));
  std::ranges::sort(groups);
  rows.request.totals->CountDistinctValues(std::move(groups));
}

// Each thread looks at some of the rows. Where many of them have the same number, it orders them by name as well, to
// give on only those that can be shown.
FirstRows TableAnswer::FindFirstRows(const RowOrder& order, const RowTexts& texts) {
  constexpr size_t groupsOfThread = 10'000;  // for which one is worth its beginning
  const Totals& totals = *rows.request.totals;
  const size_t groupCount = totals.GetNumGroups();
  // 35,000 groups are worth 3 threads if there are as many; below 20,000 a single one does the
  // work.
  const size_t threads = std::clamp<size_t>(groupCount / groupsOfThread, 1, GetThreadCount());
  const bool ordersNames =
      threads > 1 && std::ranges::all_of(texts, [](const KeyTexts& key) { return key.labels->IsSearchTextInItem(); });
  // Puts empty cells at the end in both directions: minus infinity if the largest come first, else
  // plus infinity.
  const double lastRank = (element.largestFirst ? -1 : 1) * std::numeric_limits<double>::infinity();
  const bool isSum = element.number >= 0 && columns[element.number].isSum;
  // Hides the member `all`, which holds the sums, within this method.
  FirstRows all(element.largestFirst, element.endRow);
  std::mutex mutex;  // for what all threads add to
  RunSideBySide(threads, [&](size_t thread) {
    FirstRows first(element.largestFirst, element.endRow);
    uint64_t searched = 0, withNumber = 0;
    Extremes own;
    // The end of one thread is the beginning of the next, so no group is missed or taken twice:
    // 35,000 groups on 3 threads are split at 11,666 and 23,333.
    for (size_t group = groupCount * thread / threads; group < groupCount * (thread + 1) / threads; group++) {
      if (totals.GetRowCount(group) == 0) continue;
      searched++;
      const ReportCell cell = IsRanked() ? rows.GetCell(group, element.sortColumn) : ReportCell::OfInt(0);
      // Stands before the search, so the extremes cover rows that it doesn't find as well.
      // `searched` does the same, while `withNumber` counts only found rows.
      if (isSum) {
        const bool isSame = element.sortColumn == element.number;
        const double number = (isSame ? cell : rows.GetCell(group, element.number)).AsFloat();
        own.losses += std::min(0.0, number);
        own.largest = std::max(own.largest, std::abs(number));
      }
      if (!IsFound(group)) continue;
      // By size, -50 comes before 30 if the largest are first.
      const double rank = element.isBySize ? std::abs(cell.AsFloat()) : cell.AsFloat();
      first.Add({cell.kind == ReportCell::Nothing ? lastRank : rank, group});
      if (cell.kind != ReportCell::Nothing && rank != 0) withNumber++;
    }
    if (ordersNames && first.Get().size() > element.endRow) {
      std::vector<std::unique_ptr<ItemNums>> ownItems;
      RowTexts ownTexts;
      for (const KeyTexts& key : texts) {
        ownItems.push_back(key.items->OpenAgain());
        ownTexts.push_back({ownItems.back().get(), key.labels});
      }
      // Starts from place 0 and not from `firstRow`, because places within one thread aren't those
      // of the whole table: its third row may be the thirtieth of all.
      first.KeepOnly(TakeInOrder(first, order, 0, ownTexts));
    }
    // Taken once by each thread, after its loop; that is what the separate counts are for.
    std::lock_guard lock(mutex);
    all.Take(first);
    searchedRows += searched;
    rowsWithNumber += withNumber;
    extremes.losses += own.losses;
    extremes.largest = std::max(extremes.largest, own.largest);
  });
  return all;
}

void TableAnswer::GiveRows(const TakeRow& takeRow) {
  std::vector<ReportCell> cells(columns.size());
  for (const RankedRow& row : shown) {
    for (size_t column = 0; column < columns.size(); column++) {
      cells[column] =
          columns[column].isItem ? ReportCell::OfItem(GetItem(row.row, column)) : rows.GetCell(row.row, column);
    }
    takeRow(cells);
  }
}

// `all` has the one group 0. Cells of item columns stay empty.
std::vector<ReportCell> TableAnswer::GetTotals() const {
  std::vector<ReportCell> cells(columns.size());
  for (size_t column = 0; column < columns.size(); column++) {
    if (!columns[column].isItem) cells[column] = all.GetCell(0, column);
  }
  return cells;
}

void TableAnswer::WriteMore(ConfigNode* result) const {
  if (element.sortColumn >= 0 && !columns[element.sortColumn].isItem) {
    WriteNumberNode(result, "rows_with_number", ReportCell::OfInt(static_cast<int64_t>(rowsWithNumber)));
  }
  if (element.find.empty()) return;
  // Counts the groups with data before the search narrowed them, which makes it differ from
  // GetRowCount.
  WriteNumberNode(result, "number_of_items", ReportCell::OfInt(static_cast<int64_t>(searchedRows)));
}
