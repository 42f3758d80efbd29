/*
 * Compares what table indices answer with what reading all the rows gives. Most tests fill a
 * table, add an index and call ExpectIndexIsRight after each kind of change: appended, altered,
 * sorted or removed rows, and damaged index files. FindRows may return nothing, which means that
 * the caller has to read the rows itself, not that no row matches. The last tests cover unique
 * indices, which lead from a value to its single row.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "base/errors.h"
#include "engine/table_fixture.h"
#include "engine/tables/unique_index.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

struct TableIndicesTest : TableFixture {
  std::mt19937 random{1};
  // The base fixture has opened the database by the time this is set.
  std::unique_ptr<LocalFileTable> table = NewTable({{"page", "database_itemnum"}, {"n", "int"}});

  void AddRows(rownum_t count) {
    for (rownum_t end = table->GetNumRows() + count; table->GetNumRows() < end;) {
      rownum_t row = table->GetNumRows();
      table->SetIntCell(row, 0, random() % 50 == 0 ? nullInt : 1 + random() % 100);
      // The cast comes first, because the generator's values are unsigned and could not go below
      // zero. The result lies between -10 and 89.
      table->SetIntCell(row, 1, static_cast<int64_t>(random() % 100) - 10);
    }
  }
  // What the index of a column says, compared with the rows.
  void ExpectIndexIsRight(LocalFileTable& of, colnum_t col) {
    std::vector<int64_t> cells = Column(of, col);
    // The second list asks for 3 twice and for 1000, which no row holds; a row must still be
    // returned only once.
    for (std::vector<int64_t> values : {std::vector<int64_t>{7}, {3, 80, 3, 1000}}) {
      std::vector<rownum_t> expected;
      for (rownum_t row = 0; row < cells.size(); row++) {
        if (std::ranges::count(values, cells[row])) expected.push_back(row);
      }
      auto found = of.GetIndices().FindRows(col, values);
      // Fails as well if the index declines, so callers need enough rows and values that are rare
      // among them.
      ASSERT_TRUE(found);
      ASSERT_TRUE(*found == expected) << found->size() << " rows found, " << expected.size() << " expected";
    }
  }
};

TEST_F(TableIndicesTest, FollowTheRows) {
  table->GetIndices().Add("www.example.com_page", "page");
  EXPECT_FALSE(table->GetIndices().GetStatistics("page")) << "of no rows";
  AddRows(15'000);
  table->GetIndices().Add("n", "n");
  ExpectIndexIsRight(*table, 0);
  ExpectIndexIsRight(*table, 1);

  table->Save();
  auto reader = Open();
  AddRows(5'000);
  ExpectIndexIsRight(*table, 0);
  // The reader keeps its 15,000 rows while the writer has 20,000, so the same index must answer
  // for both lengths.
  ExpectIndexIsRight(*reader, 0);

  table->Close();
  table = Open(false);
  // Changes rows that the index already covers, not only new ones at the end.
  for (rownum_t row = 0; row < 100; row++) table->SetIntCell(row, 0, 7);
  ExpectIndexIsRight(*table, 0);

  reader = Open();
  table->Sort({{0}});
  EXPECT_FALSE(reader->GetIndices().FindRows(0, {7}));  // there is none for the old order
  ExpectIndexIsRight(*table, 0);
  // Asked again because the writer has meanwhile made an index for the new order, whose row
  // numbers would be wrong for this reader.
  EXPECT_FALSE(reader->GetIndices().FindRows(0, {7}));
  table->KeepRows([](rownum_t row) { return row % 3 != 0; });
  ExpectIndexIsRight(*table, 0);
}

TEST_F(TableIndicesTest, AreRightFromCopiesOfTheCells) {
  const char* items = "database_itemnum";
  table = NewTable({{"n", "int"}, {"page", items}, {"host", items}, {"browser", items}});
  const auto addRows = [&](rownum_t end) {
    for (rownum_t row = table->GetNumRows(); row < end; row++) {
      for (colnum_t col = 0; col < 4; col++) table->SetIntCell(row, col, random() % 50 == 0 ? nullInt : random() % 100);
    }
  };
  TableIndices& indices = table->GetIndices();
  addRows(1'000);
  indices.Add("page", "page");
  // The index of "page" now covers 1,000 rows and the others will start from none, so the copied
  // cells have to serve indices that stand at different rows.
  indices.Update("page");
  addRows(150'000);
  for (const char* column : {"n", "host", "browser"}) indices.Add(column, column);
  indices.CopyNewCells(100'000);
  for (const char* column : {"n", "page", "host", "browser"}) indices.Update(column);
  for (colnum_t col = 0; col < 4; col++) ExpectIndexIsRight(*table, col);
}

TEST_F(TableIndicesTest, FollowRowsThatAreAddedManyAtOnce) {
  AddRows(15'000);
  table->GetIndices().Add("n", "n");
  rownum_t first = table->GetNumRows();
  table->AddRows(200'000);
  for (rownum_t row = first; row < table->GetNumRows(); row++) {
    table->SetIntCell(row, 1, row % 100);
    if (row == first + 100'000) {
      // Not even the first 15,000 rows are visible, since the table has not been saved.
      EXPECT_EQ(Open()->GetNumRows(), 0) << "they do not count yet";
    }
  }
  table->Close();
  ExpectIndexIsRight(*Open(), 1);
}

TEST_F(TableIndicesTest, FollowCellsThatChangeWhileOthersRead) {
  AddRows(15'000);
  table->GetIndices().Add("n", "n");
  table->Save();
  ExpectIndexIsRight(*table, 1);
  auto countBySearch = [&](int64_t value) {
    auto reader = Open();
    auto found = reader->GetIndices().FindRows(1, {value});
    // If the index declines, the rows are counted by reading them; either way a new reader must
    // see the change at once.
    return found ? found->size() : std::ranges::count(Column(*reader, 1), value);
  };
  // A value that no other row has
  for (rownum_t row = 0; row < 3; row++) {
    table->SetIntCell(row, 1, 500);
    EXPECT_EQ(countBySearch(500), row + 1);
  }
  table->Close();
  ExpectIndexIsRight(*Open(), 1);
}

TEST_F(TableIndicesTest, ExistUnderTheirOwnNames) {
  for (const char* name : {"first", "second"}) table->GetIndices().Add(name, "n");
  AddRows(15'000);
  EXPECT_FALSE(std::filesystem::exists(TableFile("indices"))) << "nobody has used them yet";
  ExpectIndexIsRight(*table, 1);
  // The second index on the same column has to go on answering.
  table->GetIndices().Drop("first");
  ExpectIndexIsRight(*table, 1);
}

TEST_F(TableIndicesTest, AreMadeAnewWhenTheDiskHasChangedThem) {
  table->GetIndices().Add("n", "n");
  AddRows(15'000);
  table->Save();
  for (const char* file : {"indices/n/header.dat", "indices/n/lists.dat"}) {
    SCOPED_TRACE(file);
    ExpectIndexIsRight(*Open(), 1);
    const std::string path = TableFile(file);
    // Damage is done in two steps, half a file and then none, and each time the next reader must
    // still get right answers.
    std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2);
    ExpectIndexIsRight(*Open(), 1);
    std::filesystem::remove(path);
    ExpectIndexIsRight(*Open(), 1);
  }
  for (const char byte : {'\0', '\xAA'}) {
    const std::string lists = TableFile("indices/n/lists.dat");
    const size_t size = std::filesystem::file_size(lists);
    // The file keeps its size, so only its content can show the damage.
    std::ofstream(lists) << std::string(size, byte);
    // The first search may not trust the lists and gives no answer; the next reader finds them
    // made anew.
    EXPECT_FALSE(Open()->GetIndices().FindRows(1, {7}));
    ExpectIndexIsRight(*Open(), 1);
  }
}

// For a profiler that is to see the first rows only.
TEST_F(TableIndicesTest, EndTheRunAtARow) {
  settings.lastRowOfIndex = 200'000;
  // The fixture's database was opened with the old settings, so the changed limit needs a second
  // one.
  DatabaseFiles files(settings, DatabaseFiles::ReadWrite);
  auto large = NewLocalFileTable(files, {{.name = "n"}}, "large");
  large->AddRows(300'000);
  large->GetIndices().Add("n", "n");
  EXPECT_THROW(large->GetIndices().FindRows(0, {5}), EndOfRun);
}

TEST_F(TableIndicesTest, LeaveTheRestToReadingAllRows) {
  AddRows(15'000);
  EXPECT_FALSE(table->GetIndices().FindRows(0, {7}));  // no index
  table->GetIndices().Add("n", "n");
  // The value -5 does occur in these rows, so an empty result cannot mean that there are none.
  for (int64_t value : {nullInt, int64_t{-5}, int64_t{1} << 30}) EXPECT_FALSE(table->GetIndices().FindRows(1, {value}));
  for (rownum_t row = 0; row < 5'000; row++) table->SetIntCell(row, 1, 7);
  EXPECT_FALSE(table->GetIndices().FindRows(1, {7}));  // a third of all rows

  table->GetIndices().Drop("n");
  EXPECT_FALSE(table->GetIndices().FindRows(1, {1}));
  EXPECT_THAT(ErrorOf([&] { table->GetIndices().Drop("n"); }), HasSubstr("Attempt to drop index n on table t"));
  // An index name becomes a folder under "indices", so a name that leads elsewhere must be
  // refused.
  EXPECT_THAT(ErrorOf([&] { table->GetIndices().Drop(".."); }), HasSubstr("ERROR_NOT_A_FILE_NAME"));
}

TEST_F(TableIndicesTest, FindUniqueValues) {
  struct Case {
    const char* description;
    int64_t step;
    bool isStored;
  } cases[] = {
      {"dense", 1, false},
      {"dense and kept", 1, true},
      {"far apart", 100'000, true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.description);
    table = NewTable({{"id", "int64"}});
    for (rownum_t row = 0; row < 20'000; row++) table->SetIntCell(row, 0, row * c.step);
    if (c.isStored) table->GetIndices().AddUnique("ids", "id");
    // Opened before the next three rows are added, so this reader must not find the value in row
    // 20,002.
    auto reader = Open();
    // Rows 20,000 and 20,001 become null and row 20,002 gets the next value in the series. Two
    // nulls do not count as a duplicate, and looking up null finds no row.
    for (int64_t value : {nullInt, nullInt, 20'000 * c.step}) table->SetIntCell(table->GetNumRows(), 0, value);

    for (int round = 0; round < 2; round++) {
      auto index = table->GetUniqueIndex(0);
      EXPECT_EQ(index->Lookup(0), 0);
      EXPECT_EQ(index->Lookup(19'999 * c.step), 19'999);
      EXPECT_EQ(index->Lookup(20'000 * c.step), 20'002);
      for (int64_t value : {int64_t{-1}, int64_t{-7}, nullInt, INT64_MAX, INT64_MIN, 20'001 * c.step})
        EXPECT_EQ(index->Lookup(value), UniqueIndex::noRow) << value;
    }
    EXPECT_EQ(reader->GetUniqueIndex(0)->Lookup(20'000 * c.step), UniqueIndex::noRow);

    table->SetIntCell(20'000, 0, -7);
    EXPECT_EQ(table->GetUniqueIndex(0)->Lookup(-7), 20'000);
    EXPECT_EQ(table->GetUniqueIndex(0)->Lookup(nullInt), UniqueIndex::noRow);
    // Row 20,001 now repeats the value of row 19,999, and asking for the index must fail rather
    // than pick one of them.
    table->SetIntCell(20'001, 0, 19'999 * c.step);
    EXPECT_THAT(ErrorOf([&] { table->GetUniqueIndex(0); }), HasSubstr("ERROR_KSQL_SEVERAL_PARTNERS: t, id"));
  }
}

TEST_F(TableIndicesTest, KeepUniqueIndicesInTheirFormat) {
  table = NewTable({{"id", "int"}});
  for (int64_t value : {2, 0, 5}) table->SetIntCell(table->GetNumRows(), 0, value);
  while (table->GetNumRows() < 10'001) table->SetIntCell(table->GetNumRows(), 0, nullInt);  // enough for a file
  table->GetIndices().AddUnique("ids", "id");
  // Asking for the index is what writes the file that is read below.
  table->GetUniqueIndex(0);
  std::string expected;
  // The position is the value and the entry is its row plus one, with 0 for no row. Value 0 is in
  // row 1, so the first entry is 2; value 2 is in row 0 and gives 1; value 5 is in row 2 and gives
  // 3. The null rows add nothing.
  for (int row : {2, 0, 1, 0, 0, 3}) expected.append(reinterpret_cast<const char*>(&row), sizeof row);
  EXPECT_EQ(directory.Read("Tables/t/indices/ids/data.tbl"), expected);
}

}  // namespace
