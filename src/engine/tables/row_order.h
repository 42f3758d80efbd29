#pragma once

#include <cstdint>
#include <functional>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

// A row of a report, before its texts are known.
struct RankedRow {
  double rank = 0;  // the number by which rows are ordered
  uint64_t row = 0;
};

struct RowOrder {
  bool largestFirst = true;
  bool textsDescend = false;  // of rows with the same rank
};

// Gathers the rows of a report. Once it knows better ones, it forgets those that can't be in front of place `end`.
class FirstRows {
 public:
  FirstRows(bool largestFirst, size_t end) : largestFirst(largestFirst), end(end) {}

  void Add(RankedRow row) {
    count++;
    if (largestFirst ? row.rank < lastRank : row.rank > lastRank) return;
    rows.push_back(row);
    if (rows.size() >= nextSelection) ForgetOthers();
  }
  // Those of another thread, which has the same order and end.
  void Take(const FirstRows& others) {
    const size_t forgotten = others.count - others.rows.size();
    for (const RankedRow& row : others.rows) Add(row);
    count += forgotten;
  }
  // Forgets all but these, which are known to be the first ones.
  void KeepOnly(std::vector<RankedRow> firstOnes) { rows = std::move(firstOnes); }
  size_t GetCount() const { return count; }  // of all that were added
  // In no order.
  const std::vector<RankedRow>& Get() const { return rows; }

 private:
  void ForgetOthers();

  bool largestFirst;
  size_t end;
  std::vector<RankedRow> rows;
  size_t count = 0;
  size_t nextSelection = 1000;  // when there are so many
  double lastRank = (largestFirst ? -1 : 1) * std::numeric_limits<double>::infinity();
};

// Adds the sort text of a row to a text.
using AddRowText = std::function<void(uint64_t row, std::string& text)>;
// The rows from place `first` up to the one before `end`, when all are ordered by rank, then by their sort texts, then
// by their numbers. The texts, which cost most, are asked for only where they matter.
std::vector<RankedRow> TakeRowsInOrder(std::vector<RankedRow> rows, RowOrder order, size_t first, size_t end,
                                       const AddRowText& addSortText);

// Orders items as people expect it: numbers, numeric addresses and dates by value and before all else, the rest without
// regard to case. `label` is how people read the item. The text is added to the last one, since millions may be needed.
void AddSortText(std::string_view item, std::string_view label, std::string& text);
