/*
 * Takes databases in the older layout through an export folder into the current database and
 * compares the text of a query. One test writes item files and binary segments of the main table
 * by hand, the other fills tables on a MariaDB server. Both then export, import and call Show, and
 * both contain an entry whose item number has no text, which must be counted and shown by its
 * number.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "database/database.h"
#include "database/moving/database_import.h"
#include "database/moving/older_export.h"
#include "engine/items/item_nums.h"
#include "support/error_of.h"
#include "support/mariadb_server.h"
#include "support/shipped_data.h"
#include "support/test_context.h"
#include "support/test_profile.h"

using testing::HasSubstr;

namespace {

constexpr int64_t march = 1'709'251'200;  // 1 March 2024

struct OlderDatabaseTest : testing::Test, TestContext {
  OlderDatabaseTest()
      : profile(SetUpTestProfile(ctx, {{"log.fields.page.type", "page"},
                                       {"log.fields.page.hierarchy_dividers", "/"},
                                       {"log.fields.date_time.type", "date_time"},
                                       {"log.fields.host.type", "host"},
                                       {"database.fields.date_time.suppress_bottom", "3"},
                                       {"database.fields.page.suppress_bottom", "9"},
                                       {"database.fields.host.suppress_bottom", "9"},
                                       {"database.fields.size.type", "float"},
                                       {"database.fields.visitors.type", "unique"},
                                       {"database.fields.visitors.log_field", "host"},
                                       {"database.fields.hits.type", "int"},
                                       {"database.fields.ssession_duration.type", "int"}})) {
    AddShippedData(ctx, "sql_keywords");
    AddShippedData(ctx, "language/english/lang_messages");
    AddItems("page", {"/docs/a", "/b", "/docs/"});  // a level above others comes last
    AddItems("host", {"10.0.0.1", "www.example.com"});
    AddItems("visitors", {"www.example.com", "10.0.0.1"});
  }

  void AddItems(const std::string& field, const std::vector<const char*>& texts) {
    // Numbers are given in the order of the texts and begin with 2 here, so "/docs/a" is page 2,
    // "/b" is 3 and "/docs/" is 4.
    ItemNums items(directory + "main/items/" + field, {.packsIpAddresses = field == "host"}, false);
    for (const char* text : texts) items.GetNumFromItem(text, true);
    items.Save();
  }

  struct Entry {
    uint32_t page, host;
    double size;
    uint32_t visitor;
  };
  static constexpr Entry first{2, 2, 0.5, 3}, second{3, 3, 7, 2};

  // Writes the entries as raw bytes without any header. The time, page and host take 12 bytes, 4
  // more align the size at 16, the visitor and its list follow at 24, and the hits at 32. An entry
  // thus has 36 bytes, or 40 with the session field. `rest` goes behind the last entry.
  void WriteSegment(int number, const std::vector<Entry>& entries, bool hasSessionFields, const char* rest = "") {
    std::string bytes;
    // The type of the argument decides how many bytes are added, which is why the constants below
    // name theirs.
    const auto add = [&](auto value) { bytes.append(reinterpret_cast<const char*>(&value), sizeof value); };
    std::string all;
    for (const Entry& entry : entries) {
      bytes.clear();
      // Each segment is a day later than the one before: number 1 gives 1709337600, the start of 2
      // March.
      add(static_cast<uint32_t>(march + number * 86'400));
      add(entry.page);
      add(entry.host);
      add(uint32_t{0});  // up to a multiple of 8
      add(entry.size);
      add(entry.visitor);
      add(uint32_t{0});  // of its list
      add(int32_t{1});
      if (hasSessionFields) add(int32_t{0});
      all += bytes;
    }
    installation.Write("old/main/main_table/" + std::to_string(number) + "/table.dat", all + rest);
  }

  // Opens the database anew, so it shows what the import has stored and not what some open object
  // remembers.
  std::string Show() {
    SQLDatabase database(profile, DatabaseFiles::ReadOnly);
    auto table = database.Query("select bottomleveldate, page, host, size, visitors, hits from main_table");
    std::string text;
    for (rownum_t row = 0; row < table->GetNumRows(); row++) {
      for (colnum_t col = 0; col < table->GetNumColumns(); col++)
        text += table->GetCellText(row, col, ItemsAs::Texts) + "|";
      text += '\n';
    }
    return text;
  }

  Profile& profile;
  // Members are initialised before the body of the constructor runs, which already needs this path
  // in AddItems.
  const std::string directory = installation.Path() + "old/";
  const std::string exportFolder = installation.Path() + "export";
};

TEST_F(OlderDatabaseTest, GivesItsEntriesWhetherOrNotTheyHaveFieldsOfSessions) {
  // Both rounds use the same paths and expect the same text, so the width of an entry has to be
  // recognised and nothing of the first round may remain in the second.
  for (const bool hasSessionFields : {false, true}) {
    SCOPED_TRACE(hasSessionFields);
    WriteSegment(0, {first, second}, hasSessionFields);
    // Page 99 is not among the items, which makes the one missing item. The 16 bytes at the end
    // are less than an entry and must not become a row, so the import has 2 + 3 = 5 rows.
    WriteSegment(1, {second, first, {99, 2, 1, 3}}, hasSessionFields, "half of an entry");
    const OlderExportResult result = ExportOlderDatabase(profile, directory, exportFolder);
    EXPECT_EQ(result.numMissingItems, 1);
    EXPECT_FALSE(result.knowsLogData);
    EXPECT_EQ(ImportDatabase(profile, exportFolder).numRows, 5);
    EXPECT_EQ(Show(),
              "01/Mar/2024 __:__:__|/docs/a|10.0.0.1|0.5|10.0.0.1|1|\n"
              "01/Mar/2024 __:__:__|/b|www.example.com|7|www.example.com|1|\n"
              "02/Mar/2024 __:__:__|/b|www.example.com|7|www.example.com|1|\n"
              "02/Mar/2024 __:__:__|/docs/a|10.0.0.1|0.5|10.0.0.1|1|\n"
              "02/Mar/2024 __:__:__|item#99|10.0.0.1|1|10.0.0.1|1|\n");
  }
  // Segment 1 is still there, so a gap in the segments must be an error and not just a smaller
  // export.
  std::filesystem::remove(directory + "main/main_table/0/table.dat");
  EXPECT_THAT(ErrorOf([&] { ExportOlderDatabase(profile, directory, exportFolder); }),
              HasSubstr("ERROR_OLDER_FILE_MISSING"));
}

TEST_F(OlderDatabaseTest, ComesFromAServer) {
  // Makes the statements for one table of items, such as "pageitemnum". Number 1 is the empty
  // item, and the given values follow it.
  const auto items = [](const std::string& name, const std::string& values) {
    return "create table " + name + "itemnum (itemnum int, item varchar(99)); insert into " + name +
           "itemnum values (1, ''), " + values + ";";
  };
  MariaDBServer::Get().Run(
      "drop database if exists old7; create database old7; use old7;" +
      items("bottomleveldate", "(4, '01/Mar/2024 __:__:__')") + items("page", "(3, '/b'), (2, '/docs/a')") +
      items("host", "(2, '10.0.0.1')") + items("visitors", "(2, '10.0.0.1')") +
      "create table logfile (date_time int, bottomleveldate int, page int, host int, size double, visitors int, hits "
      "int);"
      "insert into logfile values (1709251200, 4, 3, 2, 1234567.25, 2, 1), (1709251201, 4, 5, 2, 0, 2, 1);");
  SetNodeString(state.profile, "database.options.server.type", "mysql");
  SetNodeString(state.profile, "database.options.server.hostname", MariaDBServer::GetHostName());
  // The second entry has page 5, which "pageitemnum" lacks; it is exported all the same and
  // appears as item#5.
  EXPECT_EQ(ExportOlderServerDatabase(profile, directory, "old7", exportFolder).numMissingItems, 1);
  // The server was only the source. The type has to change back before the import, so that the
  // entries go into the internal database that Show then reads.
  SetNodeString(state.profile, "database.options.server.type", "internal_sql");
  ImportDatabase(profile, exportFolder);
  EXPECT_EQ(Show(),
            "01/Mar/2024 __:__:__|/b|10.0.0.1|1234567.25|10.0.0.1|1|\n"
            "01/Mar/2024 __:__:__|item#5|10.0.0.1|0|10.0.0.1|1|\n");
}

}  // namespace
