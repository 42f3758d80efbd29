#include "engine/tables/xref_totals.h"

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

#include "engine/tables/table_cells.h"

namespace {

// A row of the table that is added up: two keys with levels, a plain one, numbers and a visitor.
struct Row {
  uint32_t page, day;
  int64_t port;
  int32_t hits;
  double bytes;
  uint32_t visitor;
};

// The rows of tables of subitems: the items above 2, 3, 4 ..., and these.
constexpr uint32_t pageRows[] = {1, 2, 2, 3, 2, 4, 1, 5, 3, 6};
constexpr uint32_t dayRows[] = {1, 2, 2, 3, 2, 4, 2, 5};
const ItemTree pages(reinterpret_cast<const char*>(pageRows), std::size(pageRows) / 2);
const ItemTree days(reinterpret_cast<const char*>(dayRows), std::size(dayRows) / 2);

struct Columns {
  TableColumn page{.offset = 0}, day{.offset = 4}, port{.integerBytes = 8, .offset = 8}, hits{.offset = 16},
      bytes{.type = tct_float, .offset = 20}, visitor{.offset = 28};
  size_t rowSize = 32;
};

std::vector<char> Pack(const std::vector<Row>& rows) {
  Columns columns;
  std::vector<char> packed(rows.size() * columns.rowSize);
  char* cell = packed.data();
  for (const Row& row : rows) {
    WriteIntCell(cell, columns.page, row.page);
    WriteIntCell(cell, columns.day, row.day);
    WriteIntCell(cell, columns.port, row.port);
    WriteIntCell(cell, columns.hits, row.hits);
    WriteCell(cell, columns.bytes, row.bytes);
    WriteIntCell(cell, columns.visitor, row.visitor);
    cell += columns.rowSize;
  }
  return packed;
}

struct Total {
  int64_t hits = 0;
  int64_t mostHits = -1;
  double bytes = 0;
  std::set<uint32_t> visitors;
  bool operator==(const Total&) const = default;
};
using Totals = std::map<std::tuple<uint32_t, uint32_t, int64_t>, Total>;

std::vector<uint32_t> WithLevelsAbove(uint32_t item, const ItemTree& tree) {
  std::vector<uint32_t> items{item};
  while (items.back() != ItemTree::root) items.push_back(tree.GetItemAbove(items.back()));
  return items;
}

Totals CountPlainly(const std::vector<Row>& rows) {
  Totals totals;
  for (const Row& row : rows) {
    for (uint32_t page : WithLevelsAbove(row.page, pages)) {
      for (uint32_t day : WithLevelsAbove(row.day, days)) {
        Total& total = totals[{page, day, row.port}];
        total.hits += row.hits;
        total.mostHits = std::max<int64_t>(total.mostHits, row.hits);
        total.bytes += row.bytes;
        total.visitors.insert(row.visitor);
      }
    }
  }
  return totals;
}

TEST(XrefTotals, HoldEachCombinationOfLevelsOnce) {
  Columns at;
  XrefTotals added(
      {.keys = {at.page, at.day, at.port},
       .numbers = {{at.hits, Aggregation::IntSum}, {at.hits, Aggregation::IntMax}, {at.bytes, Aggregation::Sum}},
       .sets = {at.visitor}});
  std::mt19937 random(1);
  auto pick = [&](int count) { return static_cast<int>(random() % count); };
  for (int round = 0; round < 3; round++) {  // the memory is used again
    std::vector<Row> rows(5000);
    for (Row& row : rows) {
      row.page = 4 + pick(3);
      row.day = 3 + pick(3);
      row.port = int64_t{pick(2)} << 40 | 80;
      row.hits = 2'000'000'000 + pick(1000);
      row.bytes = pick(100);
      row.visitor = 1 + pick(300);
    }
    std::vector<char> packed = Pack(rows);
    added.Clear();
    added.AddRows(packed.data(), at.rowSize, 1700);
    added.AddRows(packed.data() + 1700 * at.rowSize, at.rowSize, rows.size() - 1700);
    SetItems visitors;
    for (uint32_t i = 0; i < rows.size(); i++) visitors.Add(i, rows[i].visitor);
    added.Finish(std::vector{&pages, &days, static_cast<const ItemTree*>(nullptr)}, {&visitors});

    Totals totals;
    for (size_t i = 0; i < added.GetNumTotals(); i++) {
      std::span<const int32_t> visitors = added.GetSet(i, 0);
      EXPECT_TRUE(std::ranges::is_sorted(visitors));
      totals[{added.GetKey(i, 0), added.GetKey(i, 1), added.GetKey(i, 2)}] = {
          .hits = added.GetInt(i, 0),
          .mostHits = added.GetInt(i, 1),
          .bytes = added.GetFloat(i, 2),
          .visitors = std::set<uint32_t>(visitors.begin(), visitors.end())};
    }
    EXPECT_EQ(added.GetNumTotals(), totals.size());
    EXPECT_EQ(totals, CountPlainly(rows));
  }
}

}  // namespace
