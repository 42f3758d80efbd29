/*
 * Compares XrefTotals with a plain count of the same random rows. The rows are packed into cells,
 * added up in two objects as if by two threads, and then merged into parts, one for each branch of
 * the pages and one for their root. Finish adds the totals of the levels above, and the parts
 * together must hold exactly the combinations that CountPlainly finds with a map.
 */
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
// Days 3, 4 and 5 lie below 2, and 2 lies below 1. Of the pages, 6 lies below 3, 3 and 4 below 2,
// and 2 and 5 below 1.
constexpr uint32_t dayRows[] = {1, 2, 2, 3, 2, 4, 2, 5};
const ItemTree pages(reinterpret_cast<const char*>(pageRows), std::size(pageRows) / 2);
const ItemTree days(reinterpret_cast<const char*>(dayRows), std::size(dayRows) / 2);

// The cells follow each other without gaps, so the double at offset 20 is not aligned to eight
// bytes and has to be written and read by the cell functions.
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
  // Below any number of hits, so the first row replaces it.
  int64_t mostHits = -1;
  double bytes = 0;
  std::set<uint32_t> visitors;
  bool operator==(const Total&) const = default;
};
using Totals = std::map<std::tuple<uint32_t, uint32_t, int64_t>, Total>;

// The item itself comes first and the root last: page 6 gives 6, 3, 2, 1. An item that does not
// lead to the root would never end the loop.
std::vector<uint32_t> WithLevelsAbove(uint32_t item, const ItemTree& tree) {
  std::vector<uint32_t> items{item};
  while (items.back() != ItemTree::root) items.push_back(tree.GetItemAbove(items.back()));
  return items;
}

// A row counts once for each pair of levels: page 6 on day 3 goes into 4 * 3 = 12 totals.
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
  const Columns at;
  const XrefColumns columns = {
      .keys = {at.page, at.day, at.port},
      .numbers = {{at.hits, Aggregation::IntSum}, {at.hits, Aggregation::IntMax}, {at.bytes, Aggregation::Sum}},
      .sets = {at.visitor}};
  const size_t page = 0;
  // Indexed by page, up to 6, and turns each page into the root.
  const std::vector<uint32_t> roots(7, ItemTree::root);
  // The rows come from two threads. Then each part has a branch of the pages, and the last one their root.
  XrefTotals::Room room;
  XrefTotals ofThreads[2], part;
  XrefRows added;
  std::mt19937 random(1);
  auto pick = [&](int count) { return static_cast<int>(random() % count); };
  for (int round = 0; round < 3; round++) {  // the memory is used again
    std::vector<Row> rows(5000);
    for (Row& row : rows) {
      row.page = 4 + pick(3);
      row.day = 3 + pick(3);
      // The two ports differ only in a bit above the low 32, which moves up with the rounds.
      row.port = int64_t{pick(2)} << (34 + 12 * round) | 80;
      // One value fits into 32 bits, but the sum of two does not.
      row.hits = 2'000'000'000 + pick(1000);
      // Whole numbers, whose sums are exact in a double whatever the order of the additions.
      row.bytes = pick(100);
      row.visitor = 1 + pick(300);
    }
    const std::vector<char> packed = Pack(rows);
    for (XrefTotals& totals : ofThreads) totals.Begin(columns, room);
    added.Begin({&columns});
    for (size_t first = 0; first < rows.size(); first += 1250) {
      added.Clear();
      added.Add(packed.data() + first * at.rowSize, at.rowSize, 1250);
      // The order of the rows within a block must not matter.
      if (first > 0) added.SortBy(at.visitor);
      ofThreads[first / 2500].AddRows(added);
    }

    Totals totals;
    size_t numTotals = 0;
    for (uint32_t branch : {2, 5, 1}) {
      part.Begin(columns, room);
      for (const XrefTotals& ofThread : ofThreads) {
        std::vector<uint32_t> chosen;
        for (uint32_t total = 0; total < ofThread.GetNumTotals(); total++) {
          const std::vector<uint32_t> levels = WithLevelsAbove(ofThread.GetKey(total, page), pages);
          // Takes totals on or below the branch: 2 gets pages 4 and 6, 5 gets page 5, and 1 gets
          // all.
          if (std::ranges::count(levels, branch) > 0) chosen.push_back(total);
        }
        branch == 1 ? part.AddTotals(ofThread, chosen, page, roots) : part.AddTotals(ofThread, chosen);
      }
      part.Finish({&pages, &days, nullptr}, branch == 1 ? XrefTotals::noKey : page);
      numTotals += part.GetNumTotals();
      for (size_t i = 0; i < part.GetNumTotals(); i++) {
        const std::span<const int32_t> visitors = part.GetSet(i, 0);
        // With less_equal a repeated visitor fails too, so this asks for strictly rising numbers.
        EXPECT_TRUE(std::ranges::is_sorted(visitors, std::less_equal()));
        totals[{part.GetKey(i, 0), part.GetKey(i, 1), part.GetKey(i, 2)}] = {
            .hits = part.GetInt(i, 0),
            .mostHits = part.GetInt(i, 1),
            .bytes = part.GetFloat(i, 2),
            .visitors = std::set<uint32_t>(visitors.begin(), visitors.end())};
      }
    }
    // The map would hide a combination that two parts hold, but the count of totals does not.
    EXPECT_EQ(numTotals, totals.size());
    EXPECT_EQ(totals, CountPlainly(rows));
  }
}

}  // namespace
