/*
 * Checks the sorting of tables against orders found by other means: a stable sort of the same rows
 * in memory, short lists worked out by hand, and a walk over the sorted rows. A column of items
 * holds numbers, so StoreItems first ties the texts to numbers, and the expectations name those
 * numbers. Rows that tie must keep the order they had before the sort, which a column with their
 * places makes visible.
 */
#include <gmock/gmock.h>
#include <strings.h>

#include <algorithm>
#include <cfloat>
#include <random>

#include "engine/table_fixture.h"
#include "engine/tables/table_cells.h"

using testing::ElementsAre;

namespace {

struct TableSortTest : TableFixture {
  // The fixed seed makes a failure come again with the same rows and keys.
  std::mt19937 random{1};

  // Text i gets the number i + 1.
  void StoreItems(const char* field, const std::vector<std::string>& texts) {
    ItemNums& items = database->GetItems(database->FindField(field));
    for (uint32_t i = 0; i < texts.size(); i++) items.AddItemWithNum(i + 1, texts[i]);
  }
  // The numbers of the items, in the order in which the column sorts them.
  std::vector<int64_t> SortItems(const char* field, const std::vector<std::string>& texts, SortType type) {
    StoreItems(field, texts);
    auto table = NewTable({{field, "database_itemnum"}});
    for (size_t i = 0; i < texts.size(); i++) table->SetIntCell(i, 0, i + 1);
    // A null below the texts, so that each expectation also tells where nulls go.
    table->SetIntCell(texts.size(), 0, nullInt);
    table->Sort({{.column = 0, .type = type}});
    return Column(*table, 0);
  }
};

TEST_F(TableSortTest, AgreesWithASortInMemory) {
  struct Row {
    int64_t number, big;
    double real;
    uint32_t item;
    rownum_t place;
  };
  std::vector<std::string> texts;
  // Texts 1 and 21 end in "x" and "X": they have the numbers 2 and 22 but must tie, as case does
  // not count.
  for (int i = 0; i < 300; i++) texts.push_back("/A/long/common/start/" + std::string(i % 20, i % 3 ? 'x' : 'X'));
  StoreItems("page", texts);

  auto table = NewTable(
      {{"number", "int16"}, {"big", "int64"}, {"real", "float"}, {"page", "database_itemnum"}, {"place", "int"}});
  std::vector<Row> rows;
  for (rownum_t place = 0; place < 20'000; place++) {
    // Few different values make many ties. Those of big differ only from bit 40 upwards, so a look
    // at the low 32 bits would find them equal, and those of real would all become 0 if cut to
    // integers.
    Row row = {static_cast<int64_t>(random() % 20) - 10, static_cast<int64_t>(random() % 5 - 2) << 40,
               (static_cast<double>(random() % 5) - 2) / 3, static_cast<uint32_t>(random() % 300 + 1), place};
    rows.push_back(row);
    table->SetIntCell(place, 0, row.number);
    table->SetIntCell(place, 1, row.big);
    table->SetFloatCell(place, 2, row.real);
    table->SetIntCell(place, 3, row.item);
    table->SetIntCell(place, 4, place);
  }

  auto compare = [](auto a, auto b) { return a < b ? -1 : a > b; };
  // Indexed by the column of a key, so they must stand in the order of the table's columns.
  std::function<int(const Row&, const Row&)> comparisons[] = {
      [&](const Row& a, const Row& b) { return compare(a.number, b.number); },
      [&](const Row& a, const Row& b) { return compare(a.big, b.big); },
      [&](const Row& a, const Row& b) { return compare(a.real, b.real); },
      [&](const Row& a, const Row& b) { return strcasecmp(texts[a.item - 1].c_str(), texts[b.item - 1].c_str()); },
  };
  for (int round = 0; round < 12; round++) {
    std::vector<SortKey> keys;
    for (int i = 0; i < 1 + round % 3; i++)
      keys.push_back({static_cast<colnum_t>(random() % 4), SortType::Natural, random() % 2 == 0});
    // The rows are not put back between rounds. Both sorts start from the order of the round
    // before, so a tie broken wrongly would show up here or later.
    std::ranges::stable_sort(rows, [&](const Row& a, const Row& b) {
      for (const SortKey& key : keys) {
        // With a descending key a positive result puts a first. Ties go on to the next key, and
        // after the last one neither row is less, which leaves them to the stable sort.
        if (int result = comparisons[key.column](a, b)) return (result < 0) == key.ascending;
      }
      return false;
    });
    table->Sort(keys);
    std::vector<int64_t> expected;
    for (const Row& row : rows) expected.push_back(row.place);
    ASSERT_TRUE(Column(*table, 4) == expected) << "round " << round;
  }
}

// "_" comes before "A", as letters compare in lower case. As texts, "10" would come before "9",
// and the date with blanks would come last instead of first.
TEST_F(TableSortTest, OrdersItemsByWhatTheyMean) {
  EXPECT_THAT(SortItems("page", {"b", "", "_", "C", "ab", "A"}, SortType::Natural),
              ElementsAre(2, 3, 6, 5, 1, 4, nullInt));
  EXPECT_THAT(SortItems("page", {"b", "a"}, SortType::Integer), ElementsAre(1, 2, nullInt));
  EXPECT_THAT(SortItems("hour_of_day", {"10", "9", "23"}, SortType::Natural), ElementsAre(2, 1, 3, nullInt));
  EXPECT_THAT(SortItems("date_time", {"05/Mar/2024 14:03:09", "__/Apr/2023 __:__:__", "04/Apr/2024 00:00:00"},
                        SortType::Natural),
              ElementsAre(2, 1, 3, nullInt));
}

TEST_F(TableSortTest, OrdersNullsAndSets) {
  auto table = NewTable({{"n", "int64"}, {"f", "float"}, {"s", "set"}});
  int64_t numbers[] = {nullInt, int64_t{1} << 40, -1, 0};
  double reals[] = {1, nullFloat, -0.0, 0.0};
  for (int row = 0; row < 4; row++) {
    table->SetIntCell(row, 0, numbers[row]);
    table->SetFloatCell(row, 1, reals[row]);
    // The sets get 0, 5, 3 and 1 values. They are sorted by these counts, which Column returns for
    // them too.
    for (int i = 0; i < 5 * row % 7; i++) table->AddSetValue(row, 2, i);
  }
  table->Sort({{0}});
  EXPECT_THAT(Column(*table, 0), ElementsAre(-1, 0, int64_t{1} << 40, nullInt));
  // -0.0 and 0.0 tie, so the second key decides and puts 0 before -1 as it descends. The null
  // number goes with the real 1, before the null real.
  table->Sort({{1}, {0, SortType::Natural, false}});
  EXPECT_THAT(Column(*table, 0), ElementsAre(0, -1, nullInt, int64_t{1} << 40));
  table->Sort({{.column = 2, .ascending = false}});
  EXPECT_THAT(Column(*table, 2), ElementsAre(5, 3, 1, 0));
}

TEST_F(TableSortTest, MergesWhatDoesNotFitIntoMemory) {
  auto table = NewTable({{"key", "int16"}, {"place", "int"}});
  constexpr rownum_t rows = 90'000;
  for (rownum_t row = 0; row < rows; row++) {
    char* cells = table->AddRows(1);
    WriteIntCell(cells, table->GetColumn(0), random() % 1000);
    WriteIntCell(cells, table->GetColumn(1), row);
  }
  table->SortInRuns({{0}}, 40'000);
  ASSERT_EQ(table->GetNumRows(), rows);
  const char* cells = table->GetRows();
  int64_t lastKey = -1, lastPlace = -1, sum = 0;
  for (rownum_t row = 0; row < rows; row++, cells += table->GetRowSize()) {
    int64_t key = ReadIntCell(cells, table->GetColumn(0)), place = ReadIntCell(cells, table->GetColumn(1));
    // Keys below 1000 repeat about 90 times each, so equal ones are spread over the runs and must
    // come out of the merge by rising place.
    ASSERT_TRUE(key > lastKey || (key == lastKey && place > lastPlace)) << "row " << row;
    lastKey = key;
    lastPlace = place;
    sum += place;
  }
  // A row lost or doubled in the merge could still leave the order right, but not this sum.
  EXPECT_EQ(sum, rows * (rows - 1) / 2);
}

}  // namespace
