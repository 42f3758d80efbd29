/*
 * Checks which row ranges a search has to read when the least and greatest value of a block of
 * rows are known. A test fills the writer's table, reopens it so that the bounds of its rows are
 * on disk, and then asks a freshly opened table for ranges. Rows past those with bounds may hold
 * anything, so the expected lists end in a range that is open up to RowRange().end.
 */
#include "engine/tables/column_bounds.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "engine/table_fixture.h"
#include "engine/tables/table_cells.h"
#include "engine/tables/table_scan.h"

using testing::ElementsAre;

namespace {

constexpr rownum_t block = ColumnBounds::rowsPerBlock;

MATCHER_P2(Rows, first, end, "") {
  return arg.first == static_cast<rownum_t>(first) && arg.end == static_cast<rownum_t>(end);
}

struct ColumnBoundsTest : TableFixture {
  std::unique_ptr<LocalFileTable> table =
      NewTable({{"time", "int64"}, {"f", "float"}, {"n", "int"}, {"small", "int8"}, {"one", "int8"}});

  // Row r has the time r, "small" is null.
  void AddRows(rownum_t count) {
    // Goes on from the rows already there, so a time equals its row number after several calls and
    // after CutRows too.
    rownum_t row = table->GetNumRows();
    char* cells = table->AddRows(count);
    for (rownum_t end = row + count; row < end; row++, cells += table->GetRowSize()) {
      WriteIntCell(cells, table->GetColumn(0), row);
      // Even rows get 0 or a negative number and odd ones null, so a search from 1 upwards matches
      // no row.
      WriteIntCell(cells, table->GetColumn(2), row % 2 ? nullInt : -static_cast<int64_t>(row));
      WriteIntCell(cells, table->GetColumn(4), 1);
    }
  }
  void Reopen() {
    table->Close();
    table = Open(false);
  }
  RowRanges Find(colnum_t col, int64_t least, int64_t most) { return Open()->FindRanges(col, least, most); }
};

TEST_F(ColumnBoundsTest, LeaveOutRowsWithOtherValues) {
  for (int i = 0; i < 40; i++) AddRows(block / 10 + 1);  // four blocks and 16 rows
  // Widens the last block's bounds to 7 .. 4 * block + 15, so both time searches below must keep
  // it.
  table->SetIntCell(4 * block + 5, 0, 7);                // a line that came late
  Reopen();
  EXPECT_THAT(Find(0, 0, 10), ElementsAre(Rows(0, block), Rows(4 * block, RowRange().end)));
  EXPECT_THAT(Find(0, block, 3 * block - 1), ElementsAre(Rows(block, 3 * block), Rows(4 * block, RowRange().end)));
  // Even the last block with its 16 rows is left out. What remains begins right behind the final
  // row.
  EXPECT_THAT(Find(2, 1, INT64_MAX), ElementsAre(Rows(4 * block + 16, RowRange().end))) << "nulls are no values";
  EXPECT_THAT(Find(3, 0, 0), ElementsAre(Rows(0, RowRange().end)));
  EXPECT_THAT(Find(1, 1, 1), ElementsAre(Rows(0, RowRange().end))) << "floats have none";
}

TEST_F(ColumnBoundsTest, FollowTheRows) {
  AddRows(3 * block);
  Reopen();
  AddRows(block);
  // The writer hasn't closed the table since it added the rows from 3 * block on, so they have no
  // bounds yet.
  EXPECT_THAT(Find(0, 5, 5), ElementsAre(Rows(0, block), Rows(3 * block, RowRange().end))) << "new rows may hold 5";
  // Cuts inside the third block and fills it up again. The table then has 4 * block + 10 rows, the
  // last ten in a block of their own.
  table->CutRows(2 * block + 10);
  AddRows(2 * block);
  Reopen();
  EXPECT_THAT(Find(0, 2 * block, 2 * block),
              ElementsAre(Rows(2 * block, 3 * block), Rows(4 * block + 10, RowRange().end)));

  table->SetIntCell(7, 0, 4 * block);
  EXPECT_THAT(Find(0, 4 * block, 4 * block), ElementsAre(Rows(0, RowRange().end))) << "a change is at work";
  Reopen();
  // Row 7 stretches block 0 to the times 0 .. 4 * block, and the last block begins with that same
  // time, so both are kept.
  EXPECT_THAT(Find(0, 4 * block, 4 * block), ElementsAre(Rows(0, block), Rows(4 * block, RowRange().end)));

  auto reader = Open();
  table->Sort({{.column = 0, .ascending = false}});
  Reopen();
  EXPECT_THAT(reader->FindRanges(0, 5, 5), ElementsAre(Rows(0, RowRange().end))) << "they are for the new order";
  // In descending order only the times 4 to 0 come after 5, which puts it in row 4 * block + 4, in
  // the last block.
  EXPECT_THAT(Find(0, 5, 5), ElementsAre(Rows(4 * block, RowRange().end)));
}

TEST_F(ColumnBoundsTest, KeepAllRowsThatOneOfSeveralConditionsNeeds) {
  AddRows(5 * block);
  Reopen();
  auto reader = Open();
  auto hasTime = [&](std::initializer_list<uint32_t> times) {
    ItemSet items(5 * block);
    for (uint32_t time : times) items.Add(time);
    return HasItemOf(reader->GetColumn(0), std::move(items));
  };
  auto make = [](auto combine, RowConditionPtr a, RowConditionPtr b) {
    std::vector<RowConditionPtr> parts;
    parts.push_back(std::move(a));
    parts.push_back(std::move(b));
    return combine(std::move(parts));
  };
  // The times are in blocks 1 and 2, which are neighbours and come back as one range.
  EXPECT_THAT(hasTime({block, 2 * block + 1})->FindRanges(*reader),
              ElementsAre(Rows(block, 3 * block), Rows(5 * block, RowRange().end)));
  const std::pair<RowConditionPtr, uint64_t> conditions[] = {
      {hasTime({1, 2}), 2},
      {hasTime({5 * block - 1}), 1},
      {hasTime({}), 0},
      {make(MeetsAll, hasTime({1, 3 * block}), hasTime({3 * block, 4 * block})), 1},
      {make(MeetsAny, hasTime({1}), hasTime({4 * block})), 2},
      {MeetsNot(hasTime({1})), 5 * block - 1},
  };
  auto count = [&](auto first, auto end) {
    std::vector<std::unique_ptr<Totals>> totals;
    std::vector<FilteredTotals> parts;
    for (auto condition = first; condition != end; ++condition) {
      // The parts keep plain pointers to the totals, which stay valid when the vector grows
      // because it holds unique_ptrs.
      totals.push_back(std::make_unique<Totals>(std::vector<TotalKey>(), std::vector<TotalledNumber>()));
      parts.push_back({condition->first.get(), {totals.back().get()}});
    }
    AddUpRows(*reader, allRows, parts);
    for (size_t i = 0; i < parts.size(); i++) EXPECT_EQ(totals[i]->GetRowCount(0), first[i].second) << i;
  };
  // First each condition by itself, then the first five in one pass, where a block that one of
  // them could skip must still be read for another.
  for (auto& condition : conditions) count(&condition, &condition + 1);
  count(std::begin(conditions), std::end(conditions) - 1);
}

TEST_F(ColumnBoundsTest, SayNothingOfRowsThatLeftTheFileBefore) {
  AddRows(10);
  Reopen();
  ASSERT_TRUE(Open()->LeaveOutRows(10));
  AddRows(2 * block);
  Reopen();
  // Time 5 was in a row that has left, and the times still in block 0 begin at 10, yet the block
  // is kept.
  EXPECT_THAT(Find(0, 5, 5), ElementsAre(Rows(0, block), Rows(2 * block + 10, RowRange().end)));
}

TEST_F(ColumnBoundsTest, AreMadeAnewWhenTheirFileIsDamaged) {
  AddRows(2 * block);
  Reopen();
  std::filesystem::resize_file(TableFile("bounds.dat"), 100);
  EXPECT_THAT(Find(0, 5, 5), ElementsAre(Rows(0, RowRange().end)));
  AddRows(1);
  Reopen();
  // One more row and a reopening give bounds to the old rows as well: the second block is left out
  // again.
  EXPECT_THAT(Find(0, 5, 5), ElementsAre(Rows(0, block), Rows(2 * block + 1, RowRange().end)));
}

}  // namespace
