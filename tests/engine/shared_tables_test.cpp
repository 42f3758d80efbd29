/*
 * Runs several processes on the same table files and checks what is left or visible when one of
 * them is killed, drops a table or creates one at the same moment. The writer fills rows whose
 * cells all follow from the row's id, so a reader can check a row without knowing what the writer
 * has done. WriteForEver runs in a child process, and ExpectRowsAreWhole runs in the test's own
 * process on a freshly opened table. The field writer holds the child's process id between the
 * fork and the wait, and TearDown relies on it.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <random>
#include <set>
#include <utility>

#include "base/errors.h"
#include "engine/items/integer_lists.h"
#include "engine/items/item_nums.h"
#include "engine/table_fixture.h"
#include "engine/tables/temporary_tables.h"
#include "support/killed_run.h"
#include "support/killed_writer.h"

namespace {

// A child process changes a table all the time, until it is killed.
struct SharedTablesTest : TableFixture {
  std::mt19937 random{static_cast<uint32_t>(getpid())};
  // Zero means that there is no child to kill or wait for.
  pid_t writer = 0;

  void CreateTable(bool withSet) {
    TableSchema schema = {{.name = "id", .autoIncrement = true},
                          MakeColumn("n", "int64"),
                          MakeColumn("text", "custom_itemnum"),
                          MakeColumn("s", withSet ? "set" : "int")};
    // Wide rows, so that the buffers are written often. The last cell is the last one to be set.
    for (int i = 0; i < 20; i++) schema.push_back(MakeColumn("more" + std::to_string(i), "int64"));
    auto table = NewLocalFileTable(*database, schema, "t");
    table->GetIndices().Add("n", "n");
    table->Close();
  }

  // Ids 1, 1001 and 2001 all give 7, the number that the index searches ask for.
  static int64_t NumberOf(int64_t id) { return id * 7 % 1000; }
  static std::string TextOf(int64_t id) { return "text " + std::to_string(id % 3000); }

  void AddRows(LocalFileTable& table, int count) {
    for (int i = 0; i < count; i++) {
      rownum_t row = table.GetNumRows();
      // Writing null to the autoIncrement column makes the table assign an id, which is read back
      // because the other cells depend on it.
      table.SetIntCell(row, 0, nullInt);
      int64_t id = table.GetIntCell(row, 0);
      table.SetIntCell(row, 1, NumberOf(id));
      table.SetCellText(row, 2, TextOf(id));
      // Below 10 the id repeats its last digit: id 3 gives 3, 8 and 3, so the set has two values,
      // while id 12 gives 2, 7 and 12.
      for (int64_t value : {id % 10, id % 10 + 5, id}) {
        if (table.GetColumnType(3) == tct_set) table.AddSetValue(row, 3, static_cast<int32_t>(value));
      }
      table.SetIntCell(row, table.GetNumColumns() - 1, id);
    }
  }
  // Each round opens the table anew, appends rows and then perhaps searches, sorts, filters or
  // replaces it, so that a kill can hit any of these. An error ends the process with status 1,
  // which KillWriter tells apart from death by a signal.
  [[noreturn]] void WriteForEver() try {
    while (true) {
      auto table = Open(false);
      AddRows(*table, random() % 5000);  // up to two pieces of the buffer
      if (random() % 3 == 0) table->GetIndices().FindRows(1, {7});
      if (random() % 3 == 0) table->Sort({{.column = 1, .ascending = random() % 2 == 0}});
      if (random() % 3 == 0) table->KeepRows([&](rownum_t) { return random() % 2 == 0; });
      // The new table keeps the type of column 3, because a test's choice of set or int must hold
      // for its whole run.
      if (random() % 20 == 0) CreateTable(table->GetColumnType(3) == tct_set);
      table->Close();
    }
  } catch (const Error& error) {
    std::cerr << "The writer failed: " << error.what() << error.GetTraceback() << std::endl;
    _exit(1);
  }
  void StartWriter() {
    writer = fork();
    // The child does not come back from this call, so it cannot go on to run the rest of the test
    // a second time.
    if (writer == 0) WriteForEver();
  }
  bool IsWriterAtWork() {
    siginfo_t ended = {};
    // WNOHANG leaves si_pid at zero while the child runs. WNOWAIT leaves an ended child to be
    // collected, so that the later waitpid still gets its status.
    waitid(P_PID, writer, &ended, WEXITED | WNOHANG | WNOWAIT);
    return ended.si_pid == 0;
  }
  void KillWriter() {
    kill(writer, SIGKILL);
    int status;
    waitpid(writer, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status)) << "it ended by itself";
    writer = 0;
  }
  void TearDown() override {
    // A failed assertion can leave a test before it has stopped its writer.
    if (writer != 0) KillWriter();
  }

  void ExpectRowsAreWhole(LocalFileTable& table) {
    std::set<int64_t> ids;
    std::vector<rownum_t> withNumber7;
    for (rownum_t row = 0; row < table.GetNumRows(); row++) {
      int64_t id = table.GetIntCell(row, 0);
      ASSERT_GT(id, 0) << "row " << row << " of " << table.GetNumRows();
      ASSERT_TRUE(ids.insert(id).second) << "number " << id << " was given twice";
      ASSERT_EQ(table.GetIntCell(row, 1), NumberOf(id));
      // Rows are visited in ascending order, so the index has to return them in ascending order
      // too.
      if (NumberOf(id) == 7) withNumber7.push_back(row);
      const char* text = table.GetColumnItemNums(2).GetItemFromNum(table.GetIntCell(row, 2));
      ASSERT_STREQ(text, TextOf(id).c_str());
      ASSERT_EQ(table.GetIntCell(row, table.GetNumColumns() - 1), id);
      if (table.GetColumnType(3) != tct_set) continue;
      // The integer cell of a set column holds the count of distinct values. The largest is not
      // always the id: id 7 gives 7 and 12.
      ASSERT_EQ(table.GetIntCell(row, 3), std::set({id % 10, id % 10 + 5, id}).size());
      ASSERT_EQ(table.GetSetColumnIntegerLists(3).GetMaxValue(table.GetSetCellListNum(row, 3)),
                std::max(id, id % 10 + 5));
    }
    auto found = table.GetIndices().FindRows(1, {7});
    // The index may decline to answer, but an answer must be exact.
    ASSERT_TRUE(!found || *found == withNumber7);
  }
};

TEST_F(SharedTablesTest, OutliveTheirWriters) {
  CreateTable(true);
  for (int round = 0; round < 60; round++) {
    // The test does not make the table anew between rounds, so each writer goes on from what the
    // last one left behind.
    ASSERT_TRUE(RunUntilCall(random() % 500, [&] { WriteForEver(); }));
    ASSERT_NO_FATAL_FAILURE(ExpectRowsAreWhole(*Open())) << "round " << round;
  }
}

TEST_F(SharedTablesTest, ShowReadersWholeRows) {
  CreateTable(false);
  StartWriter();
  // A failed assertion in ExpectRowsAreWhole returns only from that method, so the loop has to ask
  // for it. Empty tables do not count towards the hundred, as they prove nothing about rows.
  for (int versions = 0; versions < 100 && IsWriterAtWork() && !HasFatalFailure();) {
    std::unique_ptr<LocalFileTable> table = Open();
    ExpectRowsAreWhole(*table);
    versions += table->GetNumRows() > 0;
  }
  KillWriter();
}

TEST_F(SharedTablesTest, CanBeDroppedWhileReadersUseTheirIndices) {
  constexpr rownum_t enoughToUseAnIndex = 10'001;
  for (int round = 0; round < 200 && !HasFailure(); round++) {
    CreateTable(false);
    auto table = Open(false);
    // With 10,001 rows the value 0 stands in rows 0, 1000 and so on up to 10,000, which makes the
    // 11 hits expected below.
    for (rownum_t row = 0; row < enoughToUseAnIndex; row++) table->SetIntCell(row, 1, row % 1000);
    table->Close();
    table = Open();
    writer = fork();
    if (writer == 0) {
      Table::DropTable(*database, "t", true);
      // Leaves at once, without the destructors and test reports that belong to the parent.
      _exit(0);
    }
    while (IsWriterAtWork()) {
      auto found = table->GetIndices().FindRows(1, {0});
      EXPECT_TRUE(!found || found->size() == 11);
    }
    // Clears the field, so that TearDown does not signal a process that is already collected.
    waitpid(std::exchange(writer, 0), nullptr, 0);
  }
}

TEST_F(SharedTablesTest, AreDeletedWhenTheirProcessWasKilled) {
  RunAndKill(
      [&](const Report& report) {
        auto result = NewTable({{"n", "int"}}, NewTemporaryTableName().c_str());
        result->SetDropOnClose(true);
        // Reports only once the table exists and is marked for dropping, then waits for the kill,
        // so its own clean-up does not run.
        report(1);
        pause();
      },
      1);
  auto own = NewTable({{"n", "int"}}, NewTemporaryTableName().c_str());
  own->SetDropOnClose(true);
  CreateTable(false);
  const std::string tables = directory + "Tables";
  auto count = [&] { return std::distance(std::filesystem::directory_iterator(tables), {}); };
  RemoveAbandonedTables(*database);
  EXPECT_EQ(count(), 3) << "they may just have been made";
  // With all three an hour old, age no longer spares any. Only the killed process's table may go:
  // the owner of "own" is still alive, and "t" is an ordinary table.
  for (const auto& table : std::filesystem::directory_iterator(tables))
    std::filesystem::last_write_time(table, std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  RemoveAbandonedTables(*database);
  EXPECT_EQ(count(), 2);
  own->SetIntCell(0, 0, 1);
}

TEST_F(SharedTablesTest, CanBeMadeByTwoAtOnce) {
  auto makeAll = [&] {
    for (int i = 0; i < 500; i++) {
      std::string name = "t" + std::to_string(i);
      // The check and the creation are two steps, so both processes can find a name missing and
      // then both make the table.
      if (!Table::TableExists(*database, name)) NewTable({{"n", "int"}}, name.c_str())->Close();
    }
  };
  pid_t other = fork();
  // The exit status carries the child's result: 1 if anything was thrown, otherwise 0.
  if (other == 0) _exit(ErrorOf(makeAll) != "no error");
  EXPECT_EQ(ErrorOf(makeAll), "no error");
  int status;
  waitpid(other, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
