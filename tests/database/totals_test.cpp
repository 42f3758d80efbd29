/*
 * Checks Totals against a plain count with a map and sets. The fixture fills a table with random
 * numbers, and the test adds up its rows by no key, one key or two. Each group is then compared by
 * its number of rows, sums, highest value and distinct visitors. A second Totals over the same
 * rows is asked for the distinct visitors of selected groups only.
 */
#include <map>
#include <optional>
#include <random>
#include <set>

#include "base/threads.h"
#include "database/database_settings.h"
#include "engine/items/database_files.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/table_scan.h"
#include "support/test_context.h"
#include "support/test_profile.h"

// What a group of rows has, counted in the plain way.
struct PlainTotals {
  uint64_t rows = 0;
  // The lowest possible start lets the first row of a group set `highest`, whatever its value.
  int64_t sum = 0, highest = INT64_MIN;
  double floatSum = 0;
  std::set<int64_t> distinct;
  bool operator==(const PlainTotals&) const = default;
};

struct TotalsTest : testing::Test, TestContext {
  static constexpr rownum_t rowCount = 140'000;
  // The values are positions in the schema below, so both must keep the same order.
  enum Column { A, B, Number, Float, Visitor };

  TotalsTest() {
    EnableThreads();
    SetUpTestProfile(ctx, {});
    const TableSchema schema = {
        {.name = "a"}, {.name = "b"}, {.name = "number"}, {.name = "float", .type = tct_float}, {.name = "visitor"}};
    files.emplace(GetDatabaseSettings(GetCurrentProfile(ctx)), DatabaseFiles::ReadWrite);
    table = NewLocalFileTable(*files, schema, "t");
    std::mt19937 random(1);
    for (rownum_t row = 0; row < rowCount; row++) {
      // Values run from 1 to 3000 and are never 0, which leaves 0 free to stand for a key that is
      // not used.
      for (colnum_t col : {A, B, Number, Visitor}) table->SetIntCell(row, col, random() % 3000 + 1);
      // Multiples of 0.5 whose sum stays below 70 million are exact in a double. Threads may thus
      // add them in any order and the sums can still be compared with ==.
      table->SetFloatCell(row, Float, random() % 1000 * 0.5);
    }
  }

  // Items up to `highest` have rows of their own, the others none.
  TotalKey Key(Column column, uint32_t highest) {
    // Rows count from 1 here: item 5 has row 5 but stands at itemOfRow[4]. Entry 0 of rowOfItem
    // stays 0, meaning no row. Because row and item are equal, the test can use GetKeyRow directly
    // as the value of the key.
    auto map = std::make_shared<RowMap>();
    map->rowOfItem.resize(highest + 1);
    for (uint32_t item = 1; item <= highest; item++) {
      map->itemOfRow.push_back(item);
      map->rowOfItem[item] = item;
    }
    return {table->GetColumn(column), map};
  }

  std::optional<DatabaseFiles> files;
  std::unique_ptr<LocalFileTable> table;
};

TEST_F(TotalsTest, AddUpTheRowsOfEachCombinationOfKeys) {
  // The sizes go from a single group over 300 * 300 = 90,000 combinations to 8.7 million, far more
  // than there are rows, so most of the last ones are empty.
  const struct {
    uint32_t a, b;  // items with rows; 0: no key
  } cases[] = {{0, 0}, {10, 0}, {3000, 0}, {40, 50}, {300, 300}, {3000, 2900}};
  for (auto [a, b] : cases) {
    std::vector<TotalKey> keys;
    if (a > 0) keys.push_back(Key(A, a));
    if (b > 0) keys.push_back(Key(B, b));
    // The position in this list is the index for GetInt and GetFloat below: 0 is the sum, 1 the
    // highest, 2 the float sum and 3 the visitors.
    Totals totals(keys, {{table->GetColumn(Number), TotalledNumber::Sum},
                         {table->GetColumn(Number), TotalledNumber::Highest},
                         {table->GetColumn(Float), TotalledNumber::Sum},
                         {table->GetColumn(Visitor), TotalledNumber::Distinct, 3000}});
    Totals visitorsOfSome(keys, {{table->GetColumn(Visitor), TotalledNumber::Distinct, 3000}});
    AddUpRows(*table, allRows, {{nullptr, {&totals, &visitorsOfSome}}});

    std::map<std::pair<int64_t, int64_t>, PlainTotals> expected;
    for (rownum_t row = 0; row < rowCount; row++) {
      std::pair key(a > 0 ? table->GetIntCell(row, A) : 0, b > 0 ? table->GetIntCell(row, B) : 0);
      // An item without a row of its own drops the whole row from the totals. With a = 10, only
      // about one row in 300 counts.
      if (key.first > a || key.second > b) continue;
      PlainTotals& group = expected[key];
      group.rows++;
      group.sum += table->GetIntCell(row, Number);
      group.highest = std::max(group.highest, table->GetIntCell(row, Number));
      group.floatSum += table->GetFloatCell(row, Float);
      group.distinct.insert(table->GetIntCell(row, Visitor));
    }
    // Looks up the plain group by the keys of a group in `of`. The [] adds an empty group where
    // none exists, so a group that should not be there fails the comparison of rows.
    auto findPlain = [&, a = a, b = b](const Totals& of, size_t group) -> const PlainTotals& {
      return expected[{a > 0 ? of.GetKeyRow(group, 0) : 0, b > 0 ? of.GetKeyRow(group, 1) : 0}];
    };
    size_t found = 0;
    for (size_t group = 0; group < totals.GetNumGroups(); group++) {
      if (totals.GetRowCount(group) == 0) continue;
      found++;
      const PlainTotals& plain = findPlain(totals, group);
      ASSERT_EQ(totals.GetRowCount(group), plain.rows) << a << " " << b;
      ASSERT_EQ(totals.GetInt(group, 0), plain.sum);
      ASSERT_EQ(totals.GetInt(group, 1), plain.highest);
      ASSERT_EQ(totals.GetFloat(group, 2), plain.floatSum);
      ASSERT_EQ(totals.GetInt(group, 3), static_cast<int64_t>(plain.distinct.size()));
    }
    // Shows that no expected group is missing. It has to come before the part below, where looking
    // up groups without rows adds entries to `expected`.
    EXPECT_EQ(found, expected.size());

    std::vector<uint32_t> some;
    // Every third group, including empty ones, for which the count must be 0.
    for (uint32_t group = 0; group < totals.GetNumGroups(); group += 3) some.push_back(group);
    visitorsOfSome.CountDistinctValues(some);
    for (uint32_t group : some) {
      ASSERT_EQ(visitorsOfSome.GetInt(group, 0),
                static_cast<int64_t>(findPlain(visitorsOfSome, group).distinct.size()));
    }
  }
}
