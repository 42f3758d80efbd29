/*
 * Runs whole loads, from log files written by the tests to a database on disk, and checks what can
 * be read back. The fixture's AddLines extends the log and keeps its own sums, Load reads the log
 * and then brings the derived tables and the server's tables up to date, and CountDatabase opens
 * the database anew to compare. Some tests kill, cancel or starve a load on the way and expect the
 * old entries or the new ones, but no mixture. Others load the same log in different ways and
 * expect the same rows.
 */
#include "loading/database_loader.h"

#include <sys/resource.h>

#include <array>
#include <fstream>
#include <map>

#include "base/debug_output.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/threads.h"
#include "config/profile.h"
#include "database/derived_tables.h"
#include "database/server/server_tables.h"
#include "loading/log_reading.h"
#include "loading/log_run_fixture.h"
#include "loading/parser_pool.h"
#include "logs/geoip_file.h"
#include "net/fake_dns_server.h"
#include "support/child_process.h"
#include "support/database_types.h"
#include "support/error_of.h"
#include "support/killed_writer.h"
#include "support/shipped_data.h"
#include "tasks/safe_points.h"

// Loads a log that grows into a database, and counts the log by itself.
class DatabaseLoaderTest : public LogRunTest {
 protected:
  DatabaseLoaderTest() {
    EnableThreads();
    installation.Write("sql_keywords.cfg", "sql_keywords = { }\n");  // which they read
    AddShippedData(ctx, "sql_keywords");
    SetUpProfile({{"log.fields.date.index", "1"},
                  {"log.fields.time.index", "2"},
                  {"log.fields.page.type", "page"},
                  {"log.fields.page.index", "3"},
                  {"log.fields.page.hierarchy_dividers", "/"},
                  {"log.fields.size.index", "4"},
                  {"database.fields.date_time.suppress_bottom", "3"},
                  {"database.fields.page.suppress_bottom", "9"},
                  {"database.fields.size.type", "int"}});
  }

  void AddLines(int count) {
    std::ofstream file(directory + "a.log", std::ios::app);
    for (int i = 0; i < count; i++) {
      std::string page = "/" + std::to_string(lines % 7) + "/" + std::to_string(lines % 1000);
      file << "2024-03-0" << 1 + lines / 5000 % 9 << " 04:05:06 " << page << ' ' << lines << '\n';
      sizeOfPage[page] += lines++;
    }
  }
  // The order matters: the blocks still in the packer go to the loader before Finish, and the
  // derived tables are made from the finished database.
  void Load(ReadMode mode, const std::function<void()>& atSafePoint = {}) {
    struct ReportingPacker : LoadingPacker {
      using LoadingPacker::LoadingPacker;
      void ReachSafePoint() override {
        // The packer does its own work at the safe point first, so a process killed at the report
        // has that work behind it.
        LoadingPacker::ReachSafePoint();
        if (report) report();
      }
      std::function<void()> report;
    };
    DatabaseLoader loader(GetCurrentProfile(ctx), mode);
    ReportingPacker packer(loader);
    packer.report = atSafePoint;
    ReadAllLogSources(GetCurrentProfile(ctx), packer, mode);
    loader.Add(packer.TakeBlocks(), 0);
    SQLDatabase& database = loader.Finish();
    UpdateDerivedTables(database);
    UpdateServerTables(database);
  }

  // Opens the files again instead of using the loader's database, so it sees what a later process
  // would see. The page has to be the second database field of the profile, as its items are taken
  // from field 1.
  std::map<std::string, int64_t> CountDatabase() {
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
    auto rows = database.Query("select page, sum(size), min(loadorder) from main_table group by page");
    std::map<std::string, int64_t> counted;
    for (rownum_t row = 0; row < rows->GetNumRows(); row++) {
      const char* page = database.GetItems(1).GetItemFromNum(rows->GetIntCell(row, 0));
      counted[page] = rows->GetIntCell(row, 1);
    }
    return counted;
  }

  int64_t lines = 0;
  std::map<std::string, int64_t> sizeOfPage;
};

// With own tables, or with a database server.
class LoadedDatabaseTest : public DatabaseLoaderTest, public testing::WithParamInterface<const char*> {
 protected:
  LoadedDatabaseTest() {
    // The constructor of the base class has set up the profile by now, and these options are added
    // to it.
    for (const auto& [option, value] : GetServerOptions(GetParam())) Set("database.options.server." + option, value);
  }
};
INSTANTIATE_FOR_DATABASE_TYPES(LoadedDatabaseTest);

// Each round adds 20,000 lines and kills the update one report later than the round before. Lines
// that a killed update did not store stay in the log for the next one, so the last load must bring
// the database up to all 230,000 lines.
TEST_P(LoadedDatabaseTest, CountsEachLineOnceWhereverAnUpdateIsKilled) {
  AddLines(10'000);
  Load(ReadMode::All);
  EXPECT_EQ(CountDatabase(), sizeOfPage);
  for (size_t reports = 1; reports < 12; reports++) {
    auto before = CountDatabase();
    // Done in this process and not in the one that is killed, so sizeOfPage knows the new lines
    // whatever becomes of the update.
    AddLines(20'000);
    RunAndKill(
        [&](const Report& report) {
          Load(ReadMode::New, [&] { report(0); });
          // Goes on reporting after the load, so that the kill also comes when the load had fewer
          // safe points than reports asked for.
          for (;;) report(0);
        },
        reports);
    AwaitServer(GetParam());
    // The update had come to its end or changes nothing.
    auto after = CountDatabase();
    EXPECT_TRUE(after == before || after == sizeOfPage) << reports;
  }
  Load(ReadMode::New);
  EXPECT_EQ(CountDatabase(), sizeOfPage);
}

// Here the whole log is read again, so the old database has to last until the new one can take its
// place. The counts before are those of the first 10,000 lines in all rounds, and once a build has
// come to its end the new ones may stay.
TEST_P(LoadedDatabaseTest, HasTheOldEntriesOrTheNewOnesWhereverABuildIsKilled) {
  AddLines(10'000);
  Load(ReadMode::All);
  const auto before = CountDatabase();
  AddLines(40'000);
  for (size_t reports = 1; reports < 8; reports++) {
    RunAndKill(
        [&](const Report& report) {
          Load(ReadMode::All, [&] { report(0); });
          for (;;) report(0);
        },
        reports);
    AwaitServer(GetParam());
    const auto after = CountDatabase();
    EXPECT_TRUE(after == before || after == sizeOfPage) << reports;
  }
  Load(ReadMode::All);
  EXPECT_EQ(CountDatabase(), sizeOfPage);
  // Nothing that the killed builds had begun may be left beside the database.
  EXPECT_EQ(ListDirectory(GetCurrentProfile(ctx).GetDatabaseDirectory()),
            (std::vector<sstring>{"derived_tables_lock", "main"}));
}

TEST_P(LoadedDatabaseTest, CanBeCancelledWhenTheLogIsRead) {
  Set("database.cross_reference_groups.0.fields.page", "");
  AddLines(1'000);
  Load(ReadMode::All);
  SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadWrite);
  const auto before = CountDatabase();
  // The request holds for both calls below. The first would remove all rows, as its function keeps
  // none, so a cancellation that came too late would show in the counts.
  taskRequests.cancel = true;
  EXPECT_THROW(ChangeRowNumbers(database, [&] { database.KeepRows([](rownum_t) { return false; }); }), EndOfRun);
  EXPECT_THROW(UpdateDerivedTables(database), EndOfRun);
  taskRequests.cancel = false;
  EXPECT_EQ(CountDatabase(), before);
}

TEST_P(LoadedDatabaseTest, KeepsTheDatabaseWhenTheDiskIsFull) {
  AddLines(1'000);
  Load(ReadMode::All);
  auto before = CountDatabase();
  AddLines(200'000);
  std::string message;
  // The limit is set in a process of its own, since it would otherwise hold for the rest of the
  // tests. The log is written before, without a limit.
  pid_t process = StartProcess([&] {
    // By default this signal ends the process at the first write beyond the limit. When it is
    // ignored, the write fails with an error, as it does on a full disk.
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit{2'000'000, 2'000'000};
    setrlimit(RLIMIT_FSIZE, &limit);
    return ErrorOf([&] { Load(ReadMode::New); }).find("a.log") == std::string::npos ? 0 : 1;
  });
  WaitForProcess(process);
  EXPECT_EQ(CountDatabase(), before);
  // Without the limit the same lines are read again, and none may be missing or counted twice
  // after the failed update.
  Load(ReadMode::New);
  EXPECT_EQ(CountDatabase(), sizeOfPage);
}

TEST_F(DatabaseLoaderTest, GoesOnWithEntriesOfWhichAnUpdateReadOnlyTheFirstLines) {
  SetUpProfile({{"log.fields.id.index", "1"},
                {"log.fields.name.index", "2"},
                {"log.fields.page.index", "3"},
                {"log.fields.size.index", "0"},
                {"log.format.collected_entry_lifespan", "3"},
                {"log.parsing_filters.a",
                 "if (name eq 'done') then accept_collected_entry(id, false) else set_collected_field(id, name, page);"
                 "'reject'"},
                {"database.fields.size.type", "int"},
                {"database.fields.page", ""}});
  // The first run accepts b, whose size is 0, and ends with a still open. The second one accepts a
  // with the page and the size 7 from the first run, and leaves c open. In the third, six lines
  // without c exceed the lifespan of 3.
  for (const char* lines :
       {"a page /a\n", "b page /b\nb done\na size 7\n", "a done\nc page /c\n", "x\nx\nx\nx\nx\nx\nc done\n"}) {
    std::ofstream(directory + "a.log", std::ios::app) << lines;
    // The first round has no database to extend and builds it, and the others read what was added
    // to the log.
    Load(SQLDatabase::IsBuilt(GetCurrentProfile(ctx)) ? ReadMode::New : ReadMode::All);
  }
  // The last one was forgotten: no line has mentioned it for too long.
  EXPECT_EQ(CountDatabase(), (std::map<std::string, int64_t>{{"/a", 7}, {"/b", 0}}));
}

TEST_F(DatabaseLoaderTest, KnowsTheCountriesOfVisitorsWhoseNamesItLooksUp) {
  GeoIPFile cities(GEOIP_CITY_EDITION_REV1, 3);
  cities.AddCity("198.51.100.1", "DE", "02", "Bonn");
  installation.Write("GeoIPCity.dat", cities.Bytes());
  FakeDNSServer server([](const std::string& question, const std::string&) -> std::vector<std::string> {
    // Any question gets this name. It is not in the file of cities, so the country has to come
    // from the address, although the database shows the name.
    return {MakeDNSAnswer(question, "a.example")};
  });
  SetUpProfile({{"log.fields.host.type", "host"},
                {"log.fields.host.index", "1"},
                {"log.fields.country.derived_from_1", "host"},
                {"log.processing.look_up_location_with_geoip", "true"},
                {"network.look_up_ip_numbers", "true"},
                {"network.dns_timeout", "240"},
                {"network.dns_server", server.Address()},
                {"database.fields.host.type", "string"},
                {"database.fields.country.type", "string"}});
  directory.Write("a.log", "198.51.100.1\n");
  Load(ReadMode::All);
  SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
  auto row = database.Query("select host, country from main_table");
  EXPECT_STREQ(database.GetItems(0).GetItemFromNum(row->GetIntCell(0, 0)), "a.example");
  EXPECT_STREQ(database.GetItems(1).GetItemFromNum(row->GetIntCell(0, 1)), "Germany");
}

// One name may stand for addresses in several countries, and most of its lines are packed without the filter.
TEST_F(DatabaseLoaderTest, VisitorsStayInTheCountriesOfTheirAddressesWhenFiltersNameThem) {
  GeoIPFile cities(GEOIP_CITY_EDITION_REV1, 3);
  cities.AddCity("198.51.100.1", "DE", "02", "Bonn");
  cities.AddCity("203.0.113.1", "FR", "A8", "Paris");
  installation.Write("GeoIPCity.dat", cities.Bytes());
  SetUpProfile(
      {{"log.fields.host.type", "host"},
       {"log.fields.host.index", "1"},
       {"log.fields.client.index", "2"},
       {"log.fields.country.derived_from_1", "host"},
       {"log.processing.look_up_location_with_geoip", "true"},
       {"log.filters.a", "if (client eq 'office') then host = 'Office' else if (client ne '-') then host = client"},
       {"database.fields.host.type", "string"},
       {"database.fields.country.type", "string"}});
  std::string log;
  for (int i = 0; i < 3; i++) {
    log += "198.51.100.1 office\n203.0.113.1 office\n203.0.113.1 -\n203.0.113.1 198.51.100.1\n";
  }
  directory.Write("a.log", log);
  Load(ReadMode::All);
  SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
  const auto rows = database.Query("select host, country from main_table");
  const std::pair<const char*, const char*> expected[] = {
      {"Office", "Germany"}, {"Office", "France"}, {"203.0.113.1", "France"}, {"198.51.100.1", "Germany"}};
  ASSERT_EQ(rows->GetNumRows(), 12u);
  // The four lines come three times, and the repeated ones must give the same rows as the first.
  for (rownum_t row = 0; row < 12; row++) {
    EXPECT_STREQ(database.GetItems(0).GetItemFromNum(rows->GetIntCell(row, 0)), expected[row % 4].first) << row;
    EXPECT_STREQ(database.GetItems(1).GetItemFromNum(rows->GetIntCell(row, 1)), expected[row % 4].second) << row;
  }
}

// Also when header lines between the others change the columns, and whatever ends the lines.
TEST_F(DatabaseLoaderTest, MakesTheSameDatabaseWithAnyNumberOfParsers) {
  SetUpProfile({{"log.fields.date.index", "1"},
                {"log.fields.time.index", "2"},
                {"log.fields.c_ip.type", "host"},
                {"log.fields.cs_uri_stem.type", "page"},
                {"log.format.ignore_format_lines", "false"},
                {"log.processing.read_block_size", "4KB"},
                {"log.filters.a", "if (ends_with(cs_uri_stem, '7')) then 'reject'"},
                {"database.fields.date_time.suppress_bottom", "3"},
                {"database.fields.c_ip", ""},
                {"database.fields.cs_uri_stem.suppress_bottom", "9"}});
  for (const char* lineEnd : {"\n", "\r\n", "\r"}) {
    // Makes the names 1n.log, 2r.log and 1r.log, one file for each kind of line end.
    std::ofstream file(directory + std::to_string(strlen(lineEnd)) + (lineEnd[0] == '\r' ? "r.log" : "n.log"));
    for (int i = 0; i < 3000; i++) {
      // The columns change places every 400 lines. A block of 4KB holds about 100 lines, so most
      // blocks have no header and depend on one in a block before, which another parser may have
      // read.
      bool swapped = i / 400 % 2;
      if (i % 400 == 0) file << "#Fields: date time " << (swapped ? "cs-uri-stem c-ip" : "c-ip cs-uri-stem") << lineEnd;
      std::string page = "/a/" + std::to_string(i), host = "10.0.0." + std::to_string(i % 200);
      file << "2024-03-01 04:05:06 " << (swapped ? page : host) << ' ' << (swapped ? host : page) << lineEnd;
    }
  }
  std::vector<std::string> databases;
  for (const char* parsers : {"1", "2", "5"}) {
    Set("log.processing.distributed.method", "some_processors");
    Set("log.processing.distributed.number_of_servers", parsers);
    DatabaseLoader loader(GetCurrentProfile(ctx), ReadMode::All);
    LogReading reading(GetCurrentProfile(ctx), ReadMode::All);
    bool goesOn = true;
    LineCounts counts = ReadIntoDatabase(GetCurrentProfile(ctx), loader, reading, goesOn);
    // In each of the three files 300 of the 3000 pages end in 7.
    EXPECT_EQ(counts.rejectedByFilter, 900u);
    std::string& database = databases.emplace_back(loader.Finish().GetFiles().GetDirectory());
    // Keeps the directory and empties the entry, which then takes the contents of the files. They
    // are read now, before the next round builds its database.
    std::string main = std::exchange(database, "");
    for (const char* file : {"Tables/main_table/data.tbl", "items/c_ip/texts", "items/cs_uri_stem/texts"})
      database += ReadWholeFile(main + file);
  }
  // The bytes are compared, so the rows must have the same order and the texts the same numbers,
  // whichever parser met them first.
  EXPECT_TRUE(databases[0] == databases[1] && databases[0] == databases[2]);
}

TEST_F(DatabaseLoaderTest, LinesWithoutAnEndDoNotGatherInMemory) {
  DatabaseLoader loader(GetCurrentProfile(ctx), ReadMode::All);
  ParserPool pool(GetCurrentProfile(ctx), loader, std::vector<ParsingPlace>(2));
  pool.BeginLogFile("a.log", "");
  constexpr size_t blockSize = 1 << 20;
  std::vector<char> text;
  size_t waiting = 0;
  // Feeds one block more than the longest line, without a single line end, so the pool has to deal
  // with the text before it has seen the end.
  for (size_t blocks = 0; blocks * blockSize < LineCutter::longestLine + blockSize; blocks++) {
    text.resize(std::max(text.size(), waiting + blockSize));
    std::fill_n(text.begin() + static_cast<ptrdiff_t>(waiting), blockSize, 'x');
    // Returns how many bytes still wait at the start of the buffer. The next block is put behind
    // them, and the buffer grows if it is too small for both.
    waiting = pool.HandleText(text, waiting + blockSize, false);
    EXPECT_LT(waiting, LineCutter::longestLine);
  }
  // However it was cut, the text counts as one line, also without an end.
  EXPECT_EQ(pool.FinishLogProcessing().lines, 1u);
}

// Most lines are packed without the filters and without a look at their fields, unless a filter may do anything, or the
// run tells what becomes of each line.
TEST_F(DatabaseLoaderTest, TakesShortRoadsToTheSameDatabase) {
  SetUpProfile({{"log.fields.host.type", "host"},
                {"log.fields.host.index", "1"},
                {"log.fields.date_time.type", "date_time"},
                {"log.fields.date_time.index", "2"},
                {"log.fields.page.type", "page"},
                {"log.fields.page.index", "3"},
                {"log.fields.page.hierarchy_dividers", "/"},
                {"log.fields.agent.type", "agent"},
                {"log.fields.agent.index", "4"},
                {"log.fields.size.index", "5"},
                {"log.fields.kind", ""},
                {"log.fields.views", ""},
                {"log.format.treat_brackets_as_quotes", "true"},
                {"log.format.date_format", "dd/mmm/yyyy:hh:mm:ss"},
                {"log.format.time_format", "dd/mmm/yyyy:hh:mm:ss"},
                {"log.filters.a",
                 "views = 1; if (file_type eq 'GIF') then (kind = 'picture of ' . host; views = 0; agent = '-');"},
                {"log.filters.b", "if (host eq '-') then size = 5; if (contains(page, 'secret')) then 'reject'"},
                {"database.fields.date_time.suppress_bottom", "3"},
                {"database.fields.hour_of_day", ""},
                {"database.fields.host", ""},
                {"database.fields.page.suppress_bottom", "9"},
                {"database.fields.file_type", ""},
                {"database.fields.web_browser", ""},
                {"database.fields.kind", ""},
                {"database.fields.views.type", "int"},
                {"database.fields.size.type", "float"}});
  AddShippedData(ctx, "default/spiders");
  std::ofstream log(directory + "a.log");
  // The lists have 5, 5, 5, 3 and 6 entries and are stepped through at different speeds, so that
  // odd values meet in many combinations: quotes within quotes, a blank in a page, 61 seconds, a
  // time that is none and an empty size.
  const std::vector<std::string> hosts = {"10.0.0.1", "a.example.org", "a.example.org.", "-", "\"quoted\""},
                                 times = {"04:05:06", "04:59:59", "04:05:61", "23:00:00", "x"},
                                 pages = {"/a/", "/a/b.gif", "/secret.html", "-", "\"/with blank \""},
                                 agents = {"\"Mozilla/5.0 (X11) Firefox/121.0\"", "-", "\"say \"\"x\"\"\""},
                                 sizes = {"17", "-", "\"18\"", "1:02:03", "\"19\"\"\"", ""};
  for (size_t i = 0; i < 4000; i++) {
    log << hosts[i % 5] << " [0" << 1 + i / 2000 << "/Mar/2024:" << times[i / 5 % 5] << " +0100] " << pages[i / 25 % 5]
        << ' ' << agents[i % 3] << ' ' << sizes[i / 7 % 6] << '\n';
  }
  // Closed here, as the loads below must find all lines in the file.
  log.close();
  auto load = [&] {
    Load(ReadMode::All);
    SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
    auto table = database.OpenMainTable();
    std::vector<std::string> rows(table->GetNumRows());
    for (rownum_t row = 0; row < rows.size(); row++) {
      // Joins the texts of the cells and not their item numbers, which may differ between loads
      // without any harm to the rows.
      for (colnum_t col = 0; col < table->GetNumColumns(); col++)
        rows[row] += table->GetCellText(row, col, ItemsAs::Texts) + ' ';
    }
    return rows;
  };
  std::vector<std::string> rows = load();
  // Makes sure that the comparisons below have rows to compare. One page in five is rejected,
  // which takes 800 of the 4000 lines.
  EXPECT_GT(rows.size(), 1000u);
  // Changes no field of the database, so the rows must stay the same when this filter has to run.
  Set("log.filters.c", "volatile.x = 1;");
  EXPECT_THAT(rows, testing::ElementsAreArray(load()));
  // Behind a script that reads the line as a whole.
  Set("log.parsing_filters.a",
      "if (contains(entire_line, '17')) then (host = ''; page = page . 'x'; size = '\"17\"');"
      "if (contains(entire_line, 'say')) then host = '\"b\"';");
  const std::vector<std::string> rowsOfScript = load();
  // The script must have had an effect, or the comparison below would say nothing new.
  EXPECT_THAT(rowsOfScript, testing::Not(testing::ElementsAreArray(rows)));
  Set("log.filters.c", "1;");
  EXPECT_THAT(rowsOfScript, testing::ElementsAreArray(load()));
  // Without the script the first rows are expected again.
  Set("log.parsing_filters.a", "");
  AddShippedData(ctx, "language/english/lang_messages", state.currentLanguage);
  SetDebugCategories("v");
  // In this category the run writes about the lines, and the capture keeps that out of the output
  // of the test.
  testing::internal::CaptureStdout();
  EXPECT_THAT(rows, testing::ElementsAreArray(load()));
  testing::internal::GetCapturedStdout();
  SetDebugCategories("egbP");
}

// Parsers forget the texts of a field when they have met too many, and go on with those of the others.
TEST_F(DatabaseLoaderTest, TellsTextsApartInLogsWithAnyNumberOfThem) {
  SetUpProfile({{"log.fields.host.type", "host"},
                {"log.fields.host.index", "1"},
                {"log.fields.page.type", "page"},
                {"log.fields.page.index", "2"},
                {"log.fields.kind", ""},
                {"log.filters.a", "kind = file_type . ' for ' . host"},
                {"database.fields.host", ""},
                {"database.fields.page.suppress_bottom", "9"},
                {"database.fields.kind", ""}});
  constexpr int numLines = 150'000, numPages = 65'000;
  // Gives the two words of a line and the text that the filter makes of them. The log gets the
  // first two, and the database must return all three.
  const auto getWords = [](int line) -> std::array<std::string, 3> {
    const std::string host = "h" + std::to_string(line % 3), name = "/" + std::to_string(line % numPages);
    const bool isPicture = name.ends_with('7');
    return {host, name + (isPicture ? ".gif" : ".html"), (isPicture ? "GIF for " : "HTML for ") + host};
  };
  std::ofstream log(directory + "a.log");
  for (int i = 0; i < numLines; i++) log << getWords(i)[0] << ' ' << getWords(i)[1] << '\n';
  log.close();
  Load(ReadMode::All);
  SQLDatabase database(GetCurrentProfile(ctx), DatabaseFiles::ReadOnly);
  auto table = database.OpenMainTable();
  // One row for each line in the order of the log, so row i can be compared with line i.
  ASSERT_EQ(table->GetNumRows(), numLines);
  for (int i = 0; i < numLines; i++) {
    const auto getText = [&](const char* column) {
      return table->GetCellText(i, table->GetColumnNumber(column), ItemsAs::Texts);
    };
    ASSERT_EQ((std::array{getText("host"), getText("page"), getText("kind")}), getWords(i));
  }
}
