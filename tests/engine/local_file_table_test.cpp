/*
 * Puts tables that live in files through writing, closing and reopening, and checks their cells,
 * sets, texts, automatic numbers and indices. The usual path is NewTable for a writer, Close to
 * put the rows on the disk, then Open for a reader or Open(false) for another writer. Some tests
 * measure or damage the files themselves, so they depend on names such as data.tbl and on the size
 * of a row. Others keep readers open while the table is changed, replaced or dropped under them.
 */
#include "engine/tables/local_file_table.h"

#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <set>

#include "engine/items/integer_lists.h"
#include "engine/items/item_nums.h"
#include "engine/table_fixture.h"
#include "engine/tables/table_cells.h"
#include "engine/tables/unique_index.h"

using testing::ElementsAre;
using testing::HasSubstr;

// Shared by the whole program and not emptied by fdatasync, so a test has to clear it before the
// step that it looks at.
static std::set<std::string> filesOnDisk;  // by the names that they had when the disk was waited for

// Takes the place of the C library's.
extern "C" int fdatasync(int descriptor) {
  // The link leads to the name that the open file has at this moment. A file that is renamed later
  // stays in the set under its earlier name, which tells whether it was synced before the
  // renaming.
  filesOnDisk.insert(std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).filename());
  // Goes straight to the kernel, as a call of fdatasync would end up here again.
  return static_cast<int>(syscall(SYS_fdatasync, descriptor));
}

namespace {

using LocalFileTableTest = TableFixture;

TEST_F(LocalFileTableTest, LaysOutRowsAsTheFormatSays) {
  auto table = NewTable({{"a", "int8"}, {"b", "int64"}, {"c", "float"}, {"d", "set"}, {"e", "int16"}});
  // Row 0 is skipped on purpose: writing to row 1 has to create it, filled with zeros.
  table->SetIntCell(1, 0, 300);
  table->SetIntCell(1, 1, -2);
  table->SetFloatCell(1, 2, 1.5);
  table->SetIntCell(1, 4, 258);
  table->Close();
  // A row takes 1 + 8 + 8 + 4 + 2 = 23 bytes, without gaps and with the lowest byte first. 300
  // does not fit into int8 and keeps its low byte, 300 - 256 = 44 or 2c; 258 = 1 * 256 + 2 becomes
  // 02 01. The set was not written and shows as four zeros. The lengths are passed because the
  // strings contain zero bytes.
  EXPECT_EQ(directory.Read("Tables/t/data.tbl"), std::string(23, '\0') +  // nobody set the first row
                                                     std::string("\x2c"
                                                                 "\xfe\xff\xff\xff\xff\xff\xff\xff"
                                                                 "\0\0\0\0\0\0\xf8\x3f"
                                                                 "\0\0\0\0"
                                                                 "\x02\x01",
                                                                 23));
}

TEST_F(LocalFileTableTest, KeepsWhatCellsHold) {
  struct Case {
    const char* type;
    // What goes in, and what comes out after reopening. They differ where the type is too narrow:
    // a null in an int8 comes back as 0, and 2^32 in an int32 loses its only set bit.
    int64_t stored, read;
    const char* text;
  } cases[] = {
      {"int8", -1, -1, "-1"},
      {"int8", nullInt, 0, "0"},
      {"int16", -32768, -32768, "-32768"},
      {"int", nullInt, nullInt, "NULL"},
      {"int", -5, -5, "-5"},
      {"int32", int64_t{1} << 32, 0, "0"},
      {"int64", nullInt, nullInt, "NULL"},
      {"int64", 2147483647, 2147483647, "2147483647"},
      {"int64", int64_t{5} << 40, int64_t{5} << 40, "5497558138880"},
      {"database_itemnum", 17, 17, "17"},
      {"custom_itemnum", nullInt, nullInt, "NULL"},
  };
  Columns columns;
  for (const Case& c : cases) columns.push_back({"c" + std::to_string(columns.size()), c.type});
  // Stands behind the columns of the cases, so its number is std::size(cases).
  columns.push_back({"f", "float"});
  auto table = NewTable(columns);
  for (colnum_t col = 0; col < std::size(cases); col++) table->SetIntCell(0, col, cases[col].stored);
  table->SetFloatCell(0, std::size(cases), 0.1);
  table->SetFloatCell(1, std::size(cases), nullFloat);
  table->Close();

  table = Open();
  for (colnum_t col = 0; col < std::size(cases); col++) {
    EXPECT_EQ(table->GetIntCell(0, col), cases[col].read) << cases[col].type;
    // Asked for as numbers, since this test stores no text for item 17.
    EXPECT_EQ(table->GetCellText(0, col, ItemsAs::Numbers), cases[col].text) << cases[col].type;
  }
  EXPECT_EQ(table->GetCellText(0, std::size(cases), ItemsAs::Texts), "0.1");
  EXPECT_EQ(table->GetCellText(1, std::size(cases), ItemsAs::Texts), "NULL");
}

TEST_F(LocalFileTableTest, KeepsOwnTextsAsTheyAreWritten) {
  auto table = NewTable({{"page", "custom_itemnum"}});
  // The texts differ in one capital. If the table took them for the same, the second would come
  // back as /Index.html.
  for (const char* text : {"/Index.html", "/index.html"}) {
    table->SetCellText(table->GetNumRows(), 0, text);
    EXPECT_EQ(table->GetCellText(table->GetNumRows() - 1, 0, ItemsAs::Texts), text);
  }
}

TEST_F(LocalFileTableTest, ShowsItemsAsTextsOnRequest) {
  auto table = NewTable({{"page", "database_itemnum"}, {"own", "custom_itemnum"}, {"other", "custom_itemnum"}});
  table->SetCellText(0, 0, "/index.html");
  table->SetCellText(0, 1, "blue");
  table->SetCellText(0, 2, "green");
  table->SetIntCell(1, 0, nullInt);
  table->Close();
  table = Open();
  EXPECT_EQ(table->GetCellText(0, 0, ItemsAs::Texts), "/index.html");
  EXPECT_EQ(table->GetCellText(0, 1, ItemsAs::Texts), "blue");
  EXPECT_EQ(table->GetCellText(0, 2, ItemsAs::Texts), "green");
  EXPECT_EQ(table->GetCellText(1, 0, ItemsAs::Texts), "NULL");
  // Nobody wrote this cell, so it holds 0, which reads as an empty text and not as NULL.
  EXPECT_EQ(table->GetCellText(1, 1, ItemsAs::Texts), "");

  // The numbers of own texts may differ.
  auto other = NewTable({{"page", "database_itemnum"}, {"a", "custom_itemnum"}, {"b", "custom_itemnum"}}, "other");
  // Column b meets blue before green, so green is not the first text there, as it is in the column
  // called other. The next line overwrites the cell.
  other->SetCellText(0, 2, "blue");
  for (colnum_t col = 0; col < 3; col++) other->SetCellText(0, col, table->GetCellText(0, col, ItemsAs::Texts));
  EXPECT_FALSE(table->TablesEqual(*other)) << "a row is missing";
  other->SetIntCell(1, 0, nullInt);
  // Equal although the tables and their columns have different names; the cells that nobody set
  // agree as well.
  EXPECT_TRUE(table->TablesEqual(*other));
  other->SetCellText(1, 2, "red");
  EXPECT_FALSE(table->TablesEqual(*other));
}

TEST_F(LocalFileTableTest, KeepsSets) {
  auto table = NewTable({{"visitors", "set"}, {"t:visitors", "set"}});
  for (int value : {5, 3, 5}) table->AddSetValue(0, 0, value);
  table->Close();

  table = Open(false);
  table->AddSetValue(0, 0, 4);
  // Source and target lie in the same table. Row 1 must get a copy of its own, as the 9 added to
  // it below may not show up in row 0.
  table->MergeSetCell(1, 0, *table, 0, 0);
  table->MergeSetCell(1, 1, *table, 0, 1);  // from an empty set
  table->AddSetValue(1, 0, 9);
  table->Close();

  table = Open();
  // A set cell reads as the number of its members: 3, 4 and 5 in row 0, and these with 9 in row 1.
  EXPECT_THAT(Column(*table, 0), ElementsAre(3, 4));
  EXPECT_THAT(Column(*table, 1), ElementsAre(0, 0));
  std::ostringstream values;
  table->GetSetColumnIntegerLists(0).PrintValue(table->GetSetCellListNum(1, 0), values);
  // A run is printed as its negated start and its end, so 3, 4, 5, 9 becomes -3;5;9.
  EXPECT_EQ(values.str(), "-3;5;9");

  // Each writer takes numbers for new lists in advance, which must not add up.
  for (rownum_t row = 2; row < 30; row++) {
    table = Open(false);
    table->AddSetValue(row, 0, 1);
    table->Close();
  }
  // If unused numbers stayed reserved, the file would grow with each of the 28 writers above.
  EXPECT_LT(std::filesystem::file_size(TableFile("sets/visitors/header.dat")), 50'000);
}

TEST_F(LocalFileTableTest, TakesRowsInBlocksWithWholeSets) {
  auto table = NewTable({{"n", "int"}, {"visitors", "set"}});
  constexpr rownum_t rowsAtOnce = 50'000;
  auto valuesOf = [](rownum_t row) {
    int32_t n = static_cast<int32_t>(row);
    // Every third row has an empty set; row 4 gives 0, 1, 2, 7, 14, 15. The values ascend without
    // repeats, as n % 5 + 3 is at most 7 and n + 10 at least 11, so they can be compared in the
    // order in which they are read back.
    return row % 3 == 0 ? std::vector<int32_t>() : std::vector{0, 1, 2, n % 5 + 3, n + 10, n + 11};
  };
  for (int block = 0; block < 3; block++) {
    rownum_t row = table->GetNumRows();
    // Returns the cells of the new rows as raw memory, one row behind the other, so the pointer
    // moves on by the size of a row. It is fetched anew for each block.
    char* cells = table->AddRows(rowsAtOnce);
    for (rownum_t end = row + rowsAtOnce; row < end; row++, cells += table->GetRowSize()) {
      WriteIntCell(cells, table->GetColumn(0), row);
      // AddSet stores a whole list at once and returns its number, which is what the set cell
      // holds.
      WriteIntCell(cells, table->GetColumn(1), table->AddSet(1, valuesOf(row)));
    }
  }
  table->Close();

  table = Open();
  IntegerLists& sets = table->GetSetColumnIntegerLists(1);
  ASSERT_EQ(table->GetNumRows(), 3 * rowsAtOnce);
  for (rownum_t row = 0; row < table->GetNumRows(); row++) {
    ASSERT_EQ(table->GetIntCell(row, 0), row);
    IntegerLists::Cursor cursor;
    // For an empty set this is endOfList at once; the loop below does not run, and the check
    // behind it still holds.
    int32_t value = sets.GetFirst(table->GetSetCellListNum(row, 1), cursor);
    for (int32_t expected : valuesOf(row)) {
      ASSERT_EQ(value, expected) << "row " << row;
      value = sets.GetNext(cursor);
    }
    ASSERT_EQ(value, IntegerLists::endOfList);
  }
}

TEST_F(LocalFileTableTest, CutsOffItsLastRows) {
  auto table = NewLocalFileTable(*database, {{.name = "id", .autoIncrement = true}, {.name = "n"}}, "t");
  table->GetIndices().Add("n", "n");
  // Rows below 12,000 hold their own number in n. Those behind them get the given value, which
  // later shows which writer they came from.
  auto addUpTo = [&](rownum_t end, int64_t n) {
    for (rownum_t row = table->GetNumRows(); row < end; row++) {
      table->SetIntCell(row, 0, nullInt);
      table->SetIntCell(row, 1, row < 12'000 ? static_cast<int64_t>(row) : n);
    }
  };
  addUpTo(20'000, 5);
  table->Close();
  // The rows of an update that was killed.
  database->LimitRows("T", 12'000);
  // The file still has 20,000 rows, but a reader must see no more than the database allows.
  EXPECT_EQ(Open()->GetNumRows(), 12'000);

  // The limit stays at 12,000 until the loop is over, so the second writer has to replace the rows
  // that the first one left behind.
  for (int64_t n : {12'000, 3}) {
    table = Open(false);
    // The result is not needed. The call makes the writer use its index before the cut, so that
    // entries of lost rows would show up below.
    table->GetIndices().FindRows(1, {5});
    table->CutRows(12'000);
    addUpTo(18'000, n);
    table->CutRows(17'000);
    table->Close();
    // A row has two cells of four bytes. In the first round the file shrinks from 160,000 to
    // 136,000 bytes.
    EXPECT_EQ(std::filesystem::file_size(TableFile("data.tbl")), 17'000 * 8);
  }
  database->LimitRows("t", 17'000);
  table = Open();
  // Row 5 alone is left with this value; the 8,000 rows of the killed update must be out of the
  // index too.
  EXPECT_EQ(table->GetIndices().FindRows(1, {5}), std::vector<rownum_t>{5});
  // Row 3 and the rows 12,000 to 16,999 hold a 3, which makes 5,001.
  EXPECT_FALSE(table->GetIndices().FindRows(1, {3}));  // too many
  std::vector<int64_t> ids = Column(*table, 0);
  EXPECT_EQ(std::set(ids.begin(), ids.end()).size(), ids.size());
}

TEST_F(LocalFileTableTest, CountsOnAfterReopening) {
  auto table = NewLocalFileTable(*database, {{.name = "id", .autoIncrement = true}}, "t");
  for (int round = 0; round < 2; round++) {
    // A null in the autoIncrement column asks for the next number.
    for (int i = 0; i < 2; i++) table->SetIntCell(table->GetNumRows(), 0, nullInt);
    table->Close();
    table = Open(false);
  }
  EXPECT_THAT(Column(*table, 0), ElementsAre(1, 2, 3, 4));
  table->KeepRows([](rownum_t row) { return row == 0; });
  table->SetIntCell(1, 0, nullInt);
  // The numbers 2, 3 and 4 went with their rows, yet must not be given out again.
  EXPECT_EQ(table->GetIntCell(1, 0), 5);
}

// The old rows may be the only ones that there are.
TEST_F(LocalFileTableTest, HasKeptRowsOnTheDiskBeforeTheOldOnesGo) {
  auto table = NewTable({{"a", "int"}});
  table->SetIntCell(0, 0, 1);
  table->Close();
  filesOnDisk.clear();
  // Even if all rows stay, they are written to a new file. The writer is a temporary object and
  // gone after this statement.
  Open(false)->KeepRows([](rownum_t) { return true; });
  // The file has this name until it takes the place of data.tbl, so finding it here means that the
  // sync came first.
  EXPECT_THAT(filesOnDisk, testing::Contains("data.tbl.new"));
}

// Also while their writer goes on.
TEST_F(LocalFileTableTest, LeavesOutRowsThatCouldNotBeSaved) {
  auto table = NewLocalFileTable(*database, {{.name = "id", .autoIncrement = true}}, "t");
  table->SetIntCell(0, 0, nullInt);
  table->Save();
  table->SetIntCell(1, 0, nullInt);
  std::filesystem::remove(TableFile("info.cfg"));  // where the next number is noted
  // A directory now stands where the file should be, and x keeps it from being empty, so it can be
  // neither written nor simply removed.
  std::filesystem::create_directories(TableFile("info.cfg/x"));
  EXPECT_NE(ErrorOf([&] { table->Save(); }), "no error");
  // A reader has to see the rows of the last Save that worked, whatever the failed one left in
  // data.tbl.
  EXPECT_EQ(Open()->GetNumRows(), 1U);
}

TEST_F(LocalFileTableTest, TakesNoNoticeOfHalfARow) {
  auto table = NewTable({{"a", "int"}, {"b", "int"}});
  table->SetIntCell(0, 0, 1);
  table->Close();
  // Six of the eight bytes of a row: "kill" would fill the cell a, and "ed" half of b.
  std::ofstream(TableFile("data.tbl"), std::ios::app) << "killed";  // in the middle of writing
  table = Open(false);
  EXPECT_THAT(Column(*table, 0), ElementsAre(1));
  table->SetIntCell(1, 0, 2);
  // Row 1 was set in column a alone. If the remains were still there, b would hold the bytes of
  // "ed" and not 0.
  EXPECT_THAT(Column(*table, 1), ElementsAre(0, 0));
  table->Close();
  EXPECT_EQ(std::filesystem::file_size(TableFile("data.tbl")), 16);
}

TEST_F(LocalFileTableTest, WorksBehindFourGigabytes) {
  auto table = NewTable({{"a", "float"}, {"b", "float"}});  // of integers the writer would read all rows once
  table->SetFloatCell(0, 0, 1);
  table->Close();
  // Two floats take 16 bytes, so 5 GB make 335,544,320 rows. The uint64_t is needed, as 5 << 30
  // does not fit into an int.
  rownum_t rows = (uint64_t{5} << 30) / 16;
  std::filesystem::resize_file(TableFile("data.tbl"), rows * 16);  // takes no space
  table = Open(false);
  ASSERT_EQ(table->GetNumRows(), rows);
  // The last row that is there and two new ones. An offset cut to 32 bits would put them near 1
  // GB.
  for (rownum_t row : {rows - 1, rows, rows + 1}) table->SetFloatCell(row, 1, static_cast<double>(row));
  table->Close();
  table = Open();
  EXPECT_EQ(table->GetFloatCell(rows - 2, 1), 0);
  for (rownum_t row : {rows - 1, rows, rows + 1}) EXPECT_EQ(table->GetFloatCell(row, 1), row);
}

TEST_F(LocalFileTableTest, LeavesReadersTheirRows) {
  auto table = NewTable({{"a", "int"}});
  for (int i = 0; i < 5; i++) table->SetIntCell(i, 0, i);
  table->Close();
  std::vector<std::unique_ptr<LocalFileTable>> readers;
  auto open = [&] { readers.push_back(Open()); };

  open();
  table = Open(false);
  // New readers see the result before the writer is closed, as the next open() shows.
  table->KeepRows([](rownum_t row) { return row % 2 == 0; });
  open();
  table->Sort({{.column = 0, .ascending = false}});
  open();
  table->Clear();
  table->SetIntCell(0, 0, 7);
  table->Close();
  open();
  Table::DropTable(*database, "T", true);

  // Read after all the changes, so each reader must still have the rows from the moment when it
  // was opened.
  EXPECT_THAT(Column(*readers[0], 0), ElementsAre(0, 1, 2, 3, 4));
  EXPECT_THAT(Column(*readers[1], 0), ElementsAre(0, 2, 4));
  EXPECT_THAT(Column(*readers[2], 0), ElementsAre(4, 2, 0));
  EXPECT_THAT(Column(*readers[3], 0), ElementsAre(7));
  EXPECT_FALSE(Table::TableExists(*database, "t"));
}

TEST_F(LocalFileTableTest, LeavesReadersTheirTextsAndSets) {
  // NewTable replaces the table of the same name, so the second call puts a new text and set in
  // the place of the old ones.
  auto write = [&](const char* text, int member) {
    auto table = NewTable({{"text", "custom_itemnum"}, {"members", "set"}});
    table->SetCellText(0, 0, text);
    table->AddSetValue(0, 1, member);
    table->Close();
  };
  write("old", 1);
  auto reader = Open();
  write("new", 2);
  // The reader first asks for its texts here, after the replacement, and must still get the old
  // ones.
  ItemNums& texts = reader->GetColumnItemNums(0);
  EXPECT_STREQ(texts.GetItemFromNum(reader->GetIntCell(0, 0)), "old");
  IntegerLists& sets = reader->GetSetColumnIntegerLists(1);
  EXPECT_EQ(sets.GetMaxValue(reader->GetSetCellListNum(0, 1)), 1);

  // The clean-up has deleted the old table before it was read.
  reader = Open();
  Table::DropTable(*database, "t", true);
  std::filesystem::remove_all(directory + "DeleteMe");
  EXPECT_THAT(ErrorOf([&] { reader->GetColumnItemNums(0); }), HasSubstr("ERROR_TABLE_DOES_NOT_EXIST"));
}

TEST_F(LocalFileTableTest, FindsColumnsByAllTheirNames) {
  const TableSchema schema = {
      {.name = "first"}, {.name = "t:second"}, {.name = "sum(bytes)", .field = "bytes", .key = "third"}};
  NewLocalFileTable(*database, schema, "t")->Close();
  auto table = Open();
  EXPECT_EQ(table->GetColumnNumber("first"), 0);
  EXPECT_EQ(table->GetColumnNumber("second"), 1);
  for (const char* name : {"third", "bytes", "sum(bytes)"}) EXPECT_EQ(table->GetColumnNumber(name), 2);
  // Capitals matter here, unlike in KSQL conditions.
  EXPECT_EQ(table->GetColumnNumber("First"), noColumn);
}

TEST_F(LocalFileTableTest, RefusesWhatCannotBe) {
  auto table = NewTable({{"a", "int"}, {"s", "set"}});
  table->SetIntCell(0, 0, 1);
  table->Close();
  // Taken as paths, these names would lead to the directory of the tables itself, out of it or
  // further down, and not to a table.
  for (const char* name : {"", ".", "..", "../../main", "a/b"})
    EXPECT_THAT(ErrorOf([&] { Table::DropTable(*database, name, false); }), HasSubstr("ERROR_NOT_A_FILE_NAME")) << name;
  EXPECT_TRUE(std::filesystem::exists(directory.Path()));

  table = Open();
  struct Case {
    std::function<void()> work;
    const char* message;
  } cases[] = {
      {[&] { OpenLocalFileTable(*database, "missing", true); }, "ERROR_TABLE_DOES_NOT_EXIST"},
      {[&] { Table::DropTable(*database, "missing", true); }, "Trying to drop table missing, but it doesn't exist"},
      {[&] {
         NewTable({{"x", "text"}}, "u");
       },
       "Unknown table_field_type: 'text' of the column x"},
      {[&] { table->GetIntCell(1, 0); }, "attempt to read row 1 of table t, which has only 1 rows"},
      {[&] { table->GetIntCell(-1, 0); }, "attempt to read row"},
      {[&] { table->SetIntCell(0, 0, 5); }, "read-only"},
      {[&] { table->Sort({{0}}); }, "opened for reading"},
      {[&] { table->SetCellText(0, 0, "x"); }, "'x', but it is an integer column"},
      {[&] { table->GetIndices().AddUnique("ids", "missing"); }, "ERROR_CANNOT_INDEX_COLUMN"},
  };
  for (const Case& c : cases) EXPECT_THAT(ErrorOf(c.work), HasSubstr(c.message));
  // The refused attempts to write 5 and 'x' must not have reached the cell.
  EXPECT_EQ(table->GetIntCell(0, 0), 1);
}

TEST_F(LocalFileTableTest, EndsWithItsObjectWhenAsked) {
  auto table = NewTable({{"a", "int"}, {"s", "set"}});
  table->SetDropOnClose(true);
  table->AddSetValue(0, 1, 1);
  EXPECT_TRUE(std::filesystem::exists(TableFile("")));
  // There was no Close, so the destructor alone has to remove the files.
  table.reset();
  EXPECT_FALSE(std::filesystem::exists(TableFile("")));
}

}  // namespace
