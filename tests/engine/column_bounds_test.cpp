#include "engine/tables/column_bounds.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "engine/table_fixture.h"
#include "engine/tables/table_cells.h"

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
    rownum_t row = table->GetNumRows();
    char* cells = table->AddRows(count);
    for (rownum_t end = row + count; row < end; row++, cells += table->GetRowSize()) {
      WriteIntCell(cells, table->GetColumn(0), row);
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
  table->SetIntCell(4 * block + 5, 0, 7);                // a line that came late
  Reopen();
  EXPECT_THAT(Find(0, 0, 10), ElementsAre(Rows(0, block), Rows(4 * block, RowRange().end)));
  EXPECT_THAT(Find(0, block, 3 * block - 1), ElementsAre(Rows(block, 3 * block), Rows(4 * block, RowRange().end)));
  EXPECT_THAT(Find(2, 1, INT64_MAX), ElementsAre(Rows(4 * block + 16, RowRange().end))) << "nulls are no values";
  EXPECT_THAT(Find(3, 0, 0), ElementsAre(Rows(0, RowRange().end)));
  EXPECT_THAT(Find(1, 1, 1), ElementsAre(Rows(0, RowRange().end))) << "floats have none";
}

TEST_F(ColumnBoundsTest, FollowTheRows) {
  AddRows(3 * block);
  Reopen();
  AddRows(block);
  EXPECT_THAT(Find(0, 5, 5), ElementsAre(Rows(0, block), Rows(3 * block, RowRange().end))) << "new rows may hold 5";
  table->CutRows(2 * block + 10);
  AddRows(2 * block);
  Reopen();
  EXPECT_THAT(Find(0, 2 * block, 2 * block),
              ElementsAre(Rows(2 * block, 3 * block), Rows(4 * block + 10, RowRange().end)));

  table->SetIntCell(7, 0, 4 * block);
  EXPECT_THAT(Find(0, 4 * block, 4 * block), ElementsAre(Rows(0, RowRange().end))) << "a change is at work";
  Reopen();
  EXPECT_THAT(Find(0, 4 * block, 4 * block), ElementsAre(Rows(0, block), Rows(4 * block, RowRange().end)));

  auto reader = Open();
  table->Sort({{.column = 0, .ascending = false}});
  Reopen();
  EXPECT_THAT(reader->FindRanges(0, 5, 5), ElementsAre(Rows(0, RowRange().end))) << "they are for the new order";
  EXPECT_THAT(Find(0, 5, 5), ElementsAre(Rows(4 * block, RowRange().end)));
}

TEST_F(ColumnBoundsTest, SayNothingOfRowsThatLeftTheFileBefore) {
  AddRows(10);
  Reopen();
  ASSERT_TRUE(Open()->LeaveOutRows(10));
  AddRows(2 * block);
  Reopen();
  EXPECT_THAT(Find(0, 5, 5), ElementsAre(Rows(0, block), Rows(2 * block + 10, RowRange().end)));
}

TEST_F(ColumnBoundsTest, AreMadeAnewWhenTheirFileIsDamaged) {
  AddRows(2 * block);
  Reopen();
  std::filesystem::resize_file(TableFile("bounds.dat"), 100);
  EXPECT_THAT(Find(0, 5, 5), ElementsAre(Rows(0, RowRange().end)));
  AddRows(1);
  Reopen();
  EXPECT_THAT(Find(0, 5, 5), ElementsAre(Rows(0, block), Rows(2 * block + 1, RowRange().end)));
}

}  // namespace
