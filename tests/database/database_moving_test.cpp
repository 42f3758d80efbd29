/*
 * Exports a database to a folder of text files and imports it again, and expects either every
 * value back or the old database untouched. The usual path is Build with all entries, Export,
 * Build(1) to put a different database in place, then Import. Show and ShowEntries turn the
 * database into text, so that states can be compared as strings. Between these steps the tests
 * damage files, kill the process, limit the file size or move the entries to a MariaDB server.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "config/config_node.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/moving/database_export.h"
#include "database/moving/database_import.h"
#include "support/error_of.h"
#include "support/full_disk.h"
#include "support/killed_run.h"
#include "support/mariadb_server.h"
#include "support/shipped_data.h"
#include "support/test_context.h"
#include "support/test_profile.h"

namespace {

struct Entry {
  int64_t time;
  const char* page;
  int64_t size;
  double seconds;
};
constexpr int64_t march = 1'709'251'200;  // 1 March 2024
// Values that a text format easily loses: separators, quotes and a trailing space, real line ends
// beside a literal %0A, a number beyond 32 bits, a very large float, an empty page and a missing
// size.
constexpr Entry entries[] = {
    {march, "/a,b=\"c\"/ ü@x ", 5'000'000'000, 0.1},
    {march + 1, "/two\r\nlines%0A%", 0, 1234567.5},
    {march + 2, "/two%0Alines", -1, 1e300},
    {march + 86'400, "", nullInt, -2},
};

struct DatabaseMovingTest : testing::Test, TestContext {
  DatabaseMovingTest()
      : profile(SetUpTestProfile(ctx, {{"log.fields.page.type", "page"},
                                       {"log.fields.page.hierarchy_dividers", "/"},
                                       {"log.fields.date_time.type", "date_time"},
                                       {"database.fields.date_time.suppress_bottom", "3"},
                                       {"database.fields.page.suppress_bottom", "9"},
                                       {"database.fields.page.always_include_leaves", "true"},
                                       {"database.fields.readers.type", "unique"},
                                       {"database.fields.readers.log_field", "page"},
                                       {"database.fields.size.type", "int"},
                                       {"database.fields.size.integer_bits", "64"},
                                       {"database.fields.seconds.type", "float"},
                                       {"database.cross_reference_groups.0.fields.page", ""},
                                       {"database.cross_reference_groups.0.fields.size", ""}})) {
    // Queries need the SQL keywords, and the tests compare error messages in their English
    // wording.
    AddShippedData(ctx, "sql_keywords");
    AddShippedData(ctx, "language/english/lang_messages");
  }

  // Replaces the database of the profile with one of the first numEntries entries. Build(1) gives
  // a valid database that differs from the full one.
  void Build(size_t numEntries = std::size(entries)) {
    auto database = SQLDatabase::Create(profile);
    auto table = OpenLocalFileTable(database->GetFiles(), "main_table", false);
    SQLDatabase::Extent extent;
    for (const Entry& entry : std::span(entries).first(numEntries)) {
      // The row is the count before this entry and loadorder the count after it, so the first
      // entry has row 0 and loadorder 1.
      const rownum_t row = extent.numRows++;
      extent.IncludeTimes(entry.time, entry.time);
      auto set = [&](const char* column, int64_t value) {
        table->SetIntCell(row, table->GetColumnNumber(column), value);
      };
      set("loadorder", static_cast<int64_t>(extent.numRows));
      set("date_time", entry.time);
      set("bottomleveldate",
          database->AddItem(0, entry.time < march + 86'400 ? "01/Mar/2024 __:__:__" : "02/Mar/2024 __:__:__"));
      set("page", database->AddItem(1, entry.page));
      set("readers", database->AddItem(2, entry.page));
      set("size", entry.size);
      // Set apart from the others because the helper above takes integers, which would cut 0.1
      // down to 0.
      table->SetFloatCell(row, table->GetColumnNumber("seconds"), entry.seconds);
    }
    table->Close();
    database->GetFiles().SaveItems();
    database->SetExtent(extent);
    ConfigNode* info = profile.GetDatabaseInfo().GetNode();
    SetNodeBool(info, "initial_build_done", true);
    // This text and the entries below contain what looks like template code. It has to come back
    // as plain text, neither evaluated nor escaped once more.
    SetNodeString(info, "seen_data.0.log_filename", "$x {=1=}");
    profile.GetDatabaseInfo().SaveCollectedEntries(
        "collected_entries = {\n  key = \"\\{=1=}\"\n} # collected_entries\n");
    profile.GetDatabaseInfo().Write();
    // Comes last, as it derives the tables from the rows, items and extent stored above.
    // ShowEntries reads one of them, xref0.
    UpdateDerivedTables(*database);
  }

  // Its rows with the texts of their items, and totals
  std::string ShowEntries() {
    // Opened afresh on every call, so that the text shows what is stored and not what an earlier
    // object remembers.
    SQLDatabase database(profile, DatabaseFiles::ReadOnly);
    std::string text;
    for (const char* query : {"select * from main_table", "select page, sum(size) as size from xref0 group by page"}) {
      auto table = database.Query(query);
      for (rownum_t row = 0; row < table->GetNumRows(); row++) {
        for (colnum_t col = 0; col < table->GetNumColumns(); col++)
          text += table->GetCellText(row, col, ItemsAs::Texts) + "|";
        text += '\n';
      }
    }
    return text;
  }
  // All that it holds: also the log data that it knows
  std::string Show() {
    const SQLDatabase::Extent extent = SQLDatabase(profile, DatabaseFiles::ReadOnly).GetExtent();
    return ShowEntries() + std::to_string(extent.numRows) + " " + std::to_string(extent.firstTime) + " " +
           std::to_string(extent.lastTime) + " " +
           std::string(OptionText(profile.GetDatabaseInfo().GetNode(), "seen_data.0.log_filename")) +
           profile.GetDatabaseInfo().ReadCollectedEntries();
  }

  void Export() {
    SQLDatabase database(profile, DatabaseFiles::ReadOnly);
    ExportDatabase(database, folder);
  }
  ImportResult Import() { return ImportDatabase(profile, folder); }

  // Replaces the first occurrence in an exported file. If the old text is missing the test fails,
  // so a case cannot pass without its damage. The assertion leaves just this function, and the
  // caller goes on.
  void Change(const std::string& name, const std::string& old, const std::string& text) {
    std::string content = installation.Read("out/" + name);
    const size_t at = content.find(old);
    ASSERT_NE(at, content.npos) << name << ": " << old;
    installation.Write("out/" + name, content.replace(at, old.size(), text));
  }

  Profile& profile;
  const std::string folder = installation + "out";
};

TEST_F(DatabaseMovingTest, BringsBackEveryValue) {
  Build();
  const std::string whole = Show();
  EXPECT_THAT(whole, testing::HasSubstr("$x {=1=}"));
  Export();
  // Without this, an import that did nothing would pass. The next line makes sure that the
  // database really differs now.
  Build(1);
  EXPECT_NE(Show(), whole);
  const ImportResult result = Import();
  EXPECT_EQ(result.numRows, std::size(entries));
  EXPECT_TRUE(result.knowsLogData);
  EXPECT_EQ(Show(), whole);
}

// Whoever imports a folder with a mistake is told where it is, and keeps the old database.
TEST_F(DatabaseMovingTest, RefusesWhatIsDamagedOrDoesNotFit) {
  const std::string table = "main_table.txt", pages = "itemnums/dbfieldnum_1.txt", fields = "database_fields.cfg";
  struct {
    std::string file, old, text, error;
    bool isDescribed = true;  // else without export.cfg, which would tell of any change
  } cases[] = {
      {table, "1709251201,", "1709251202,", "main_table.txt' is not as it was exported"},
      {table, "5000000000", "5000000000x", "Line 2 of '" + folder + "/main_table.txt' has no valid value for 'size'"},
      {table, ",1234567.5,\n", ",\n", "Line 3 of '" + folder + "/main_table.txt' has no valid value for 'seconds'"},
      {table, ",1234567.5,\n", ",1,2,\n", "Line 3 of '" + folder + "/main_table.txt' is damaged"},
      {table, "1709251201,4,", "1709251201,44,",
       "Line 3 of '" + folder + "/main_table.txt' has no valid value for 'bottom"},
      {table, "page,", "host,", "Line 1 of '" + folder + "/main_table.txt' has no valid value for 'page'", false},
      {table, ",-2,\n", ",-2,", "Line 5 of '" + folder + "/main_table.txt' is damaged", false},
      {pages, "3=", "3", "Line 3 of '" + folder + "/itemnums/dbfieldnum_1.txt' is damaged"},
      {pages, "3=", "2=", "Line 3 of '" + folder + "/itemnums/dbfieldnum_1.txt' is damaged", false},
      {pages, "3=", "3000000000=", "Line 3 of '" + folder + "/itemnums/dbfieldnum_1.txt' is damaged", false},
      {pages, "/two", "/tvo", "dbfieldnum_1.txt' is not as it was exported"},
      {fields, "page = {", "page = ", "database_fields.cfg", false},
      {fields, "size = {", "bytes = {", "Database field 4 is 'bytes' in", false},
      {fields, "\"9\"", "\"2\"",
       "The database field 'page' in '" + folder +
           "/database_fields.cfg' does not fit that of the profile 'test': 'levels' differs",
       false},
      {fields, "\"float\"", "\"string\"", "The database field 'seconds'", false},
      {"export.cfg", "type = \"page\"", "type = \"flat\"", "The database field 'page'"},
      {"export.cfg", "sha256 =", "", "export.cfg"},
  };
  Build();
  Export();
  Build(1);
  const std::string old = Show();
  for (const auto& [file, from, to, error, isDescribed] : cases) {
    SCOPED_TRACE(file + ": " + to);
    // Each case damages a fresh export: the copy is put back at the end of the pass.
    std::filesystem::copy(folder, installation + "whole", std::filesystem::copy_options::recursive);
    Change(file, from, to);
    if (!isDescribed) std::filesystem::remove(folder + "/export.cfg");
    const std::string message = ErrorOf(ctx, [&] { Import(); });
    EXPECT_THAT(message, testing::HasSubstr(error));
    // A refused import must not have replaced anything, not even when the mistake is in the last
    // line.
    EXPECT_EQ(Show(), old);
    std::filesystem::remove_all(folder);
    std::filesystem::rename(installation + "whole", folder);
  }
  // A missing file must be named in the message with its full path.
  for (const std::string& file : {table, pages, fields}) {
    std::filesystem::rename(folder + "/" + file, folder + "/away");
    EXPECT_THAT(ErrorOf(ctx, [&] { Import(); }), testing::HasSubstr(folder + "/" + file));
    std::filesystem::rename(folder + "/away", folder + "/" + file);
  }
  EXPECT_EQ(Show(), old);
}

// An export of another program: without a description, the items of the days, and those above others.
TEST_F(DatabaseMovingTest, AcceptsPlainExports) {
  Build();
  const std::string whole = ShowEntries();
  Export();
  std::filesystem::remove(folder + "/export.cfg");
  // Takes the day item from the last entry, whose time is march plus 86,400 seconds. The import
  // has to find the day from the time.
  Change("main_table.txt", "1709337600,5,", "1709337600,0,");
  // Removes the directory item above the first page, which the import has to create again from the
  // page itself.
  Change("itemnums/dbfieldnum_1.txt", "2=/a,b=\"c\"/\n", "");
  Build(1);
  EXPECT_FALSE(Import().knowsLogData);
  // A page with line ends is exported with %0D%0A for them and %25 for its percent signs. The page
  // /two%0Alines has none and is exported as it is. Without export.cfg the two kinds cannot be
  // told apart, so the escaped form stays.
  EXPECT_EQ(ShowEntries(),
            ReplaceAll(whole, "\r\nlines%0A%", "%0D%0Alines%250A%25"));  // nothing says which had line ends
}

TEST_F(DatabaseMovingTest, ReplacesOnlyExports) {
  Build();
  // This name belongs to an export, so the file may be replaced whatever it contains. The next one
  // does not, and blocks the whole export.
  installation.Write("out/main_table.txt", "old");
  installation.Write("out/thesis.txt", "old");
  EXPECT_THAT(ErrorOf(ctx, [&] { Export(); }), testing::HasSubstr("it holds other things, such as 'thesis.txt'"));
  EXPECT_EQ(installation.Read("out/thesis.txt"), "old");
  std::filesystem::remove(folder + "/thesis.txt");
  Export();
  EXPECT_NE(installation.Read("out/main_table.txt"), "old");
}

TEST_F(DatabaseMovingTest, LosesNothingWheneverItIsKilled) {
  Build();
  const std::string whole = Show();
  Export();
  const std::string table = installation.Read("out/main_table.txt");
  Build(1);
  const std::string old = Show();
  // Starts as true so that the loop runs at all. It ends with the first run that gets through
  // without being killed.
  bool isKilled = true;
  for (int systemCall = 0; isKilled; systemCall += 53) {
    isKilled = RunUntilCall(systemCall, [&] { Import(); });
    // A killed import may have got as far as the exchange, so the old and the new database are
    // both right, but no mixture. A completed one must show the new. It is listed twice because
    // both branches need the same type.
    EXPECT_THAT(Show(), isKilled ? testing::AnyOf(old, whole) : testing::AnyOf(whole, whole)) << systemCall;
    // Puts the old database back after a successful exchange, so that the next run starts from the
    // same state.
    if (Show() == whole) Build(1);
  }
  // The exports below need the full database, as their table is compared with the first export.
  Import();
  isKilled = true;
  for (int systemCall = 0; isKilled; systemCall += 53) {
    isKilled = RunUntilCall(systemCall, [&] { Export(); });
    // The earlier export and the new one have the same table, so it must be there unchanged
    // wherever the run was stopped.
    EXPECT_EQ(installation.Read("out/main_table.txt"), table) << systemCall;
  }
  // Shows that the folder is still a complete export after all the killed runs, not just that its
  // table is intact.
  Build(1);
  Import();
  EXPECT_EQ(Show(), whole);
  // What the killed ones left is gone.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(installation + "Databases/test"), {}), 2);
}

TEST_F(DatabaseMovingTest, KeepsTheOldOnesOnAFullDisk) {
  Build();
  Export();
  const std::string description = installation.Read("out/export.cfg");
  Build(1);
  const std::string old = Show();
  // Two limits, so that writing fails at different points.
  for (rlim_t largestFile : {100, 1000}) {
    // In force until the end of the pass, so the comparisons after the loop read without the
    // limit.
    const FullDisk fullDisk(largestFile);
    EXPECT_NE(ErrorOf(ctx, [&] { Import(); }), "no error");
    EXPECT_NE(ErrorOf(ctx, [&] { Export(); }), "no error");
  }
  EXPECT_EQ(Show(), old);
  EXPECT_EQ(installation.Read("out/export.cfg"), description);
}

// The entries lie on the server, where an import replaces them.
TEST_F(DatabaseMovingTest, MovesToAServerAndBack) {
  Build();
  Export();
  const std::string table = installation.Read("out/main_table.txt");
  Build(1);
  // An earlier run may have left this database on the server.
  MariaDBServer::Get().Run("drop database if exists moving");
  installation.Write("sql_keywords.cfg", "sql_keywords = { }\n");  // for other threads
  ConfigNode* options = profile.GetNode()->GetSubnodeByPath("database.options.server", IfMissing::Create);
  SetNodeString(options, "type", "mysql");
  SetNodeString(options, "hostname", MariaDBServer::GetHostName());
  SetNodeString(options, "database_name", "moving");
  // The first pass fills an empty server and the second replaces what is there. If it added rows
  // instead, the count would be 8, not 4.
  for (int i = 0; i < 2; i++) {
    Import();
    SQLDatabase database(profile, DatabaseFiles::ReadOnly);
    // The first row kept locally comes after all entries, so none of them is stored here.
    EXPECT_EQ(database.GetFirstRowHere(), std::size(entries));
    auto result = database.ConnectToServer().Query("select count(*), sum(size) from main_table");
    ASSERT_TRUE(result->FetchNextRow());
    EXPECT_EQ(result->GetInt(0), std::size(entries));
    // The sum of 5,000,000,000, 0 and -1. The missing size must arrive as a null, which sum leaves
    // out.
    EXPECT_EQ(result->GetInt(1), 4'999'999'999);
    result.reset();
    // Removed so that the comparison below cannot be met by the file of the earlier export. Rows
    // read from the server must give the same text as local ones.
    std::filesystem::remove_all(folder + "/main_table.txt");
    ExportDatabase(database, folder);
    EXPECT_EQ(installation.Read("out/main_table.txt"), table);
  }
}

}  // namespace
