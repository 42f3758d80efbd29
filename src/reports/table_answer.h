#pragma once

#include <map>
#include <memory>

#include "engine/tables/row_order.h"
#include "reports/element_answer.h"
#include "reports/totals_request.h"

// The filter of a report, and the items that it has gone into: only what is below them is shown.
struct ReportScope {
  std::shared_ptr<const FilterCondition> filter;  // resolved; it lets through only entries below these items
  std::map<int, uint32_t> insideOf;               // by database field
  TimeRange time;  // of the data, as far as the filter lets it through; the last is before the first when there is none
};

// The numbers of some columns, added up from log entries.
class ColumnTotals {
 public:
  ColumnTotals(const std::vector<ReportColumn>& columns, std::vector<TotalsRequest::Key> keys,
               std::shared_ptr<const FilterCondition> filter);

  // A cell of a number column. An average without anything to divide by is nothing.
  ReportCell GetCell(size_t group, size_t column) const;

  TotalsRequest request;

 private:
  struct Place {
    int number = -1;  // in the request; -1 for a column of items, or of zeros
    int denominator = -1;
  };
  std::vector<Place> places;  // by column
};

// A table with a row for each item of a field, or for each combination of items of several fields.
class TableAnswer final : public ElementAnswer {
 public:
  TableAnswer(ReportFields& fields, const ReportElement& element, const ReportScope& scope);

  void AddRequests(std::vector<TotalsRequest*>& requests) override;
  void TakeTotals() override;
  void GiveRows(const TakeRow& takeRow) override;
  uint64_t GetRowCount() const override { return rowCount; }
  std::vector<ReportCell> GetTotals() const override;
  Extremes GetExtremes() const override { return extremes; }
  // In order of a number: rows_with_number = 25, those where it is not 0. With a search: number_of_items = 1498, among
  // which it looked.
  void WriteMore(ConfigNode* result) const override;

 private:
  std::vector<TotalsRequest::Key> MakeKeys(const ReportScope& scope) const;
  // Where a thread reads the names of rows.
  struct KeyTexts {
    ItemNums* items;
    const ItemLabels* labels;
  };
  using RowTexts = std::vector<KeyTexts>;  // by key

  FirstRows FindFirstRows(const RowOrder& order, const RowTexts& texts);
  bool IsFound(size_t group) const;
  uint32_t GetItem(size_t group, size_t column) const;
  bool IsRanked() const { return element.sortColumn >= 0 && !columns[element.sortColumn].isItem; }
  std::vector<RankedRow> TakeInOrder(const FirstRows& found, const RowOrder& order, size_t first,
                                     const RowTexts& texts) const;

  ReportFields& fields;
  const ReportElement& element;
  std::vector<int> keyOfColumn;  // -1 for numbers
  ColumnTotals rows, all;
  std::vector<ItemSet> foundItems;  // by key; empty when nothing is searched
  uint64_t rowCount = 0;
  uint64_t rowsWithNumber = 0;
  Extremes extremes;
  std::vector<RankedRow> shown;  // in their order
  uint64_t searchedRows = 0;
};
