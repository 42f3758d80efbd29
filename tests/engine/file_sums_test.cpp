/*
 * Damages the files of tables and integer lists, or their sums, and checks when readers get
 * ERROR_TABLE_CHANGED. The tables hold the row number in column 0 and 7 in column 1, so ReadAll
 * notices a wrong row number even if no sum did. As a process remembers what it has compared, a
 * test replaces a file by a copy when it has to be compared anew. Further tests deal with sums
 * that are missing, senseless, left by a killed writer or impossible to write.
 */
#include "engine/items/file_sums.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "engine/items/compared_blocks.h"
#include "engine/items/integer_lists.h"
#include "engine/table_fixture.h"
#include "support/child_process.h"
#include "support/killed_writer.h"

using testing::AllOf;
using testing::HasSubstr;

namespace {

// What a process has written or compared it takes for whole. So a file that the disk has changed is a new one here, as
// after copying the database.
struct FileSumsTest : TableFixture {
  static constexpr const char* noError = "no error";
  static constexpr rownum_t numRows = 20'000;  // 320,000 bytes

  // end is the number of rows that the table shall have, not how many to add. If it has that many
  // already, nothing is added.
  void AddRows(rownum_t end) {
    auto table =
        std::filesystem::exists(TableFile("data.tbl")) ? Open(false) : NewTable({{"n", "int64"}, {"m", "int64"}});
    for (rownum_t row = table->GetNumRows(); row < end; row++) {
      table->SetIntCell(row, 0, static_cast<int64_t>(row));
      table->SetIntCell(row, 1, 7);
    }
    table->Close();
  }
  void ChangeFile(const std::string& name, const std::function<void(std::string&)>& change) {
    std::string bytes = directory.Read(name);
    change(bytes);
    // The renamed copy is another file to the system, even with the same bytes. Writing in place
    // would leave its blocks counted as compared.
    directory.Write(name + ".copy", bytes);
    std::filesystem::rename(directory + name + ".copy", directory + name);
  }
  void ChangeByte(const std::string& name, size_t place) {
    ChangeFile(name, [&](std::string& bytes) { bytes[place] ^= 4; });
  }
  // Looks at column 0 only, so a change in column 1 can come to light through the sums alone.
  std::string ReadAll() {
    return ErrorOf([&] {
      auto table = Open();
      for (rownum_t row = 0; row < table->GetNumRows(); row++) {
        const int64_t value = table->GetIntCell(row, 0);
        if (value != static_cast<int64_t>(row)) FAIL() << "row " << row << " has " << value;
      }
    });
  }
};

TEST_F(FileSumsTest, ChangedRowsAreAnErrorForWhoReadsThem) {
  constexpr size_t place = 100'000;
  AddRows(numRows);
  ChangeByte("Tables/t/data.tbl", place);
  auto table = Open();
  EXPECT_EQ(table->GetIntCell(0, 1) + table->GetIntCell(numRows - 1, 1), 14);  // of other parts of the file
  const auto changed = AllOf(HasSubstr("ERROR_TABLE_CHANGED"), HasSubstr("data.tbl"));
  std::vector<char> buffer;
  // Byte 100,000 is the first one of row 6,250 and belongs to column 0. Column 1 of that row is
  // refused too, since a sum is for a whole block and not for a cell.
  EXPECT_THAT(ErrorOf([&] { table->GetIntCell(place / 16, 1); }), changed);
  EXPECT_THAT(ErrorOf([&] { table->ReadRows(0, numRows, buffer); }), changed);
  EXPECT_THAT(ErrorOf([&] { table->GetRows(); }), changed);
  EXPECT_THAT(table->FindChangedFiles(), testing::ElementsAre(HasSubstr("data.tbl")));
  // No writer may take them over.
  EXPECT_THAT(ErrorOf([&] { Open(false)->KeepRows([](rownum_t) { return true; }); }), changed);
  // These are 6,251 rows, so the table would end just behind the changed one.
  directory.Write("Tables/t/saved_rows", std::to_string(place / 16 + 1));  // as one that was killed leaves it
  EXPECT_THAT(ErrorOf([&] { Open(false); }), changed);
  table->DeleteSums();
  // Without sums nothing is compared, and this cell still has its 7 because the change was in
  // column 0.
  EXPECT_EQ(Open()->GetIntCell(place / 16, 1), 7);
}

TEST_F(FileSumsTest, ProcessesCompareOnceWhatHasNotChangedSince) {
  const Descriptor memory = ComparedBlocks::MakeMemory();
  const auto isWholeForAnother = [&] {
    return WaitForProcess(StartProcess([&] {
             ComparedBlocks::UseMemory(memory);
             return ReadAll() == noError ? 0 : 1;
           })) == 0;
  };
  const auto changeInPlace = [&](rownum_t row) {
    std::fstream file(TableFile("data.tbl"), std::ios::in | std::ios::out | std::ios::binary);
    // Column 1 begins at byte 8 of a row's 16. ReadAll doesn't check its value, so the child fails
    // only if it compares the block.
    file.seekp(static_cast<std::streamoff>(row * 16 + 8));
    file.put(1);
  };
  AddRows(numRows);
  ChangeFile("Tables/t/data.tbl", [](std::string&) {});  // this process knows nothing of it
  EXPECT_TRUE(isWholeForAnother());
  changeInPlace(numRows - 1);
  EXPECT_TRUE(isWholeForAnother());
  AddRows(numRows + 1);  // gives that block another sum
  EXPECT_FALSE(isWholeForAnother());
  // The block's new sum is for the 7 that was once written, not for the 1 in the file, so putting
  // the 7 back makes it whole.
  ChangeFile("Tables/t/data.tbl", [](std::string& bytes) { bytes[(numRows - 1) * 16 + 8] = 7; });
  EXPECT_TRUE(isWholeForAnother());
  changeInPlace(1);
  EXPECT_TRUE(isWholeForAnother());
  // The bytes stay the same, but as a new file they are compared again, and the change in row 1 is
  // found.
  ChangeFile("Tables/t/data.tbl", [](std::string&) {});
  EXPECT_FALSE(isWholeForAnother());
}

TEST_F(FileSumsTest, RowsWithoutSumsGetThemWithTheNextOnes) {
  AddRows(numRows / 2);
  std::filesystem::remove(TableFile("data.tbl.sums"));
  AddRows(numRows);
  EXPECT_EQ(ReadAll(), noError);
  // Byte 5 is in row 0, one of the rows whose sums were removed.
  ChangeByte("Tables/t/data.tbl", 5);
  EXPECT_THAT(ReadAll(), HasSubstr("ERROR_TABLE_CHANGED"));
}

TEST_F(FileSumsTest, SumsThatMakeNoSenseLetNoWrongRowThrough) {
  AddRows(numRows);
  const std::string sums = "Tables/t/data.tbl.sums";
  const std::string good = directory.Read(sums);
  const std::function<void(std::string&)> changes[] = {
      [](std::string& bytes) { bytes.clear(); },
      [](std::string& bytes) { bytes.resize(bytes.size() - 7); },
      [](std::string& bytes) { std::fill(bytes.begin() + 40, bytes.end(), '\0'); },
      [](std::string& bytes) { bytes[17] ^= 1; },
  };
  for (const auto& change : changes) {
    ChangeFile(sums, change);
    const std::string error = ReadAll();
    EXPECT_THAT(error, testing::AnyOf(noError, HasSubstr("ERROR_TABLE_CHANGED")));
    // The table gets longer here, so the good sums that are put back below cover fewer rows than
    // it has in the next round.
    if (error == noError) AddRows(Open()->GetNumRows() + 1);  // which makes them right
    // Makes the next ReadAll compare the rows anew instead of relying on what this process
    // remembers.
    ChangeFile("Tables/t/data.tbl", [](std::string&) {});
    EXPECT_EQ(ReadAll(), error);
    ChangeFile(sums, [&](std::string& bytes) { bytes = good; });
  }
}

TEST_F(FileSumsTest, WriterThatIsKilledLeavesNoWrongSums) {
  for (size_t reports = 1; reports < 12; reports++) {
    RunAndKill(
        [&](const Report& report) {
          for (rownum_t row = 0;; row += 3'000) {
            // The table outlives a round. The next writer cuts what it finds to at most 1,234 rows
            // at row 0, then fills it up to 3,000, 6,000 and so on.
            AddRows(row % 40'000);
            if (row % 40'000 < 3'000) {
              auto table = Open(false);
              table->KeepRows([](rownum_t kept) { return kept < 1'234; });
              table->Close();
            }
            report(1);
          }
        },
        reports,
        [&] {
          for (int i = 0; i < 20 && std::filesystem::exists(TableFile("data.tbl")); i++) EXPECT_EQ(ReadAll(), noError);
        });
    // The writer was killed before it had made the table.
    if (!std::filesystem::exists(TableFile("data.tbl"))) continue;
    ChangeFile("Tables/t/data.tbl", [](std::string&) {});
    EXPECT_EQ(ReadAll(), noError);
    AddRows(Open()->GetNumRows() + 1);
    EXPECT_EQ(ReadAll(), noError);
  }
}

TEST_F(FileSumsTest, FullDiskCostsTheSumsOnly) {
  AddRows(10);
  std::filesystem::remove(TableFile("data.tbl.sums"));
  // No file can be created under /proc, so writing the sums fails while the rows can still be
  // written.
  std::filesystem::create_symlink("/proc/none", TableFile("data.tbl.sums"));
  AddRows(numRows);
  EXPECT_EQ(ReadAll(), noError);
}

TEST_F(FileSumsTest, ChangedSetsAreAnError) {
  const std::string lists = directory + "lists";
  const std::vector<int32_t> values = {3, 5, 9};
  for (int commit = 0; commit < 2; commit++) {
    IntegerLists writer(lists);
    for (int i = 0; i < 1000; i++) writer.AddList(values);
    writer.Save();
  }
  const auto sum = [&] {
    IntegerLists reader(lists, true);
    int64_t sum = 0;
    for (uint32_t n = 0; n < 3000; n++) reader.ForEachRange(n, [&](int32_t first, int32_t) { sum += first; });
    return sum;
  };
  // Each of the 2 * 1000 lists adds 3 + 5 + 9 = 17. The numbers from 2000 on have no list and add
  // nothing.
  EXPECT_EQ(sum(), 2000 * 17);
  // Byte 5000 of the header is in the entry of a list, byte 41 in the fixed part before the
  // entries.
  for (const auto& [file, place] : {std::pair("lists.dat", 5000), {"header.dat", 5000}, {"header.dat", 41}}) {
    ChangeByte(std::string("lists/") + file, place);
    EXPECT_THAT(ErrorOf(sum), HasSubstr("ERROR_TABLE_CHANGED")) << file;
    EXPECT_THAT(ListFiles::FindChangedFiles(lists), testing::ElementsAre(HasSubstr(file)));
    // Flipping the same bit again restores the file for the next case.
    ChangeByte(std::string("lists/") + file, place);
  }
  // Lists that change in their places have no sums.
  {
    IntegerLists writer(lists);
    writer.Append(7, 11);
    writer.Save();
  }
  EXPECT_EQ(sum(), 2000 * 17 + 11);
}

}  // namespace
