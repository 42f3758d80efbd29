#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "reports/report_definition.h"

class ConfigNode;
struct TotalsRequest;

// What stands in a row of a report below one column.
struct ReportCell {
  enum Kind { Nothing, Item, Int, Float, Time, Day };

  static ReportCell OfItem(uint32_t item) { return {.kind = Item, .integer = item}; }
  static ReportCell OfInt(int64_t number) { return {.kind = Int, .integer = number}; }
  static ReportCell OfFloat(double number) { return {.kind = Float, .real = number}; }
  static ReportCell OfTime(int64_t secondsSince1970) { return {.kind = Time, .integer = secondsSince1970}; }
  static ReportCell OfDay(int64_t secondsSince1970) { return {.kind = Day, .integer = secondsSince1970}; }
  // A time or day as "05/Mar/2024 14:03:09" or "05/Mar/2024".
  std::string GetTimeText() const;
  double AsFloat() const { return kind == Float ? real : static_cast<double>(integer); }

  Kind kind = Nothing;
  int64_t integer = 0;
  double real = 0;
};

// The answer to one element of a report. First it says which numbers of the log it needs, so that all elements get
// theirs from the same reading of the tables; then it makes its rows of them.
class ElementAnswer {
 public:
  explicit ElementAnswer(std::vector<ReportColumn> columns) : columns(std::move(columns)) {}
  virtual ~ElementAnswer() = default;

  virtual void AddRequests(std::vector<TotalsRequest*>&) {}
  // When they are answered.
  virtual void TakeTotals() {}

  const std::vector<ReportColumn>& GetColumns() const { return columns; }
  // The rows that were asked for, in their order.
  using TakeRow = std::function<void(std::span<const ReportCell> cells)>;
  virtual void GiveRows(const TakeRow& takeRow) = 0;
  // For a file that has only a table: other columns and rows where more belongs to a row than its cells.
  virtual std::vector<ReportColumn> GetFileColumns() const { return columns; }
  virtual void GiveFileRows(const TakeRow& takeRow) { GiveRows(takeRow); }
  // The number of all rows, also those that were not asked for.
  virtual uint64_t GetRowCount() const = 0;
  // For the last line, by column; empty without one.
  virtual std::vector<ReportCell> GetTotals() const { return {}; }
  // Of the element's number in all rows, also in those that were not asked for.
  struct Extremes {
    double losses = 0;   // the sum of those below zero
    double largest = 0;  // above or below zero
  };
  virtual Extremes GetExtremes() const { return {}; }
  // What nodes have beside this, for the whole element and for the row that was given last.
  virtual void WriteMore(ConfigNode*) const {}
  virtual void WriteMoreOfRow(ConfigNode*) const {}

 protected:
  std::vector<ReportColumn> columns;
};
