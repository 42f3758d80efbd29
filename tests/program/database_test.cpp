/*
 * Runs the same tests against each kind of database that the parameter names, from writing web
 * logs to asking for entries with SQL. The constructor sets up a profile for every file in the
 * logs folder, the tests write or rotate those files, and the program builds or updates the
 * database. Query and HitsOfPages then show what it holds. Where the program's own SQL and that of
 * a server differ, isOwn chooses the statement or the expected text.
 */
#include <filesystem>

#include "program/program_test.h"
#include "support/database_types.h"

using testing::HasSubstr;

// Loads web logs into the database of a profile, and asks it for them.
class DatabaseTest : public ProgramTest, public testing::WithParamInterface<const char*> {
 protected:
  // The source is a wildcard, so a rotated access.log.1 belongs to it as soon as it exists. The
  // parameter decides the server group alone; fields and log are the same for each kind.
  DatabaseTest() {
    AddProfile("web", R"(
      log = {
        inherit = "log_formats.apache_combined.log"
        fields = { hits.type = "integer" page_views.type = "integer" }
        source.0 = { type = "local" pathname = ")" +
                          logAnalysisInfo + R"(logs/*" pattern_is_regular_expression = "false" }
      }
      database.fields = {
        date_time = { suppress_bottom = "3" }
        page = { suppress_bottom = "9" }
        hostname = { suppress_top = "99" suppress_bottom = "99" always_include_leaves = "true" }
        hits = { type = "int" entries_field = "true" }
        size = { type = "float" }
      }
      database.options.server = )" +
                          GetServerGroup(GetParam()));
  }

  // A zero is put before the day, so it has to be from 1 to 9.
  static std::string Line(int day, const std::string& page, int size) {
    return "192.0.2.1 - - [0" + std::to_string(day) + "/Mar/2024:04:05:06 +0000] \"GET " + page + " HTTP/1.1\" 200 " +
           std::to_string(size) + " \"-\" \"x\"\n";
  }
  // With the numbers of items resolved, the output shows texts such as /a/{default} where the
  // tables hold numbers.
  std::string Query(const std::string& query) {
    return Output({"-p", "web", "-a", "esq", "-resolve_sql_itemnums", "true", "-sq", query});
  }
  // On a server the page is a number, and ordering by it would not follow the text. The join with
  // the table of items brings in the text to sort by. The program's own SQL sorts by page
  // directly.
  std::string HitsOfPages() {
    return Query(isOwn ? "select page, sum(hits) as hits, sum(size) as size from main_table group by page order by page"
                       : "select m.page, sum(hits) as hits, sum(size) as size from main_table m join pageitemnum i "
                         "on m.page = i.itemnum group by m.page order by i.page");
  }

  const bool isOwn = GetParam() == std::string("internal_sql");
};
INSTANTIATE_FOR_DATABASE_TYPES(DatabaseTest);

TEST_P(DatabaseTest, HasEachLogLineOnceWhateverBecomesOfTheFiles) {
  WriteFile("logs/access.log", Line(1, "/", 10) + Line(2, "/a/", 20) + Line(2, "/a/", 30));
  EXPECT_THAT(Run({"-p", "web", "-a", "esq", "-sq", "select * from main_table"}).errors,
              HasSubstr("'web' has no complete database yet"));
  Output({"-p", "web", "-a", "update_database"});
  // The page / is shown as /{default} and comes last, because the brace sorts after the letters in
  // ASCII.
  EXPECT_EQ(HitsOfPages(), "page, hits, size\n/a/{default}, 2, 50\n/{default}, 1, 10\n");
  // The log has not changed. Lines counted twice here would show in the sums after the next
  // update.
  Output({"-p", "web", "-a", "update_database"});

  // The log is rotated, and the new one has begun.
  WriteFile("logs/access.log.1", ReadFile("logs/access.log") + Line(3, "/b,c", 40));
  WriteFile("logs/access.log", Line(4, "/b,c", 50));
  const std::filesystem::path older = logAnalysisInfo + "logs/access.log.1";
  // Both files were written just now, while a rotated log is older than its successor. The entry
  // of 3 March is expected as number 4 and that of 4 March as number 5.
  std::filesystem::last_write_time(older, std::filesystem::last_write_time(older) - std::chrono::hours(1));
  Output({"-p", "web", "-a", "update_database"});
  // The rotated file begins with the three lines already loaded, so two of its and the new file's
  // five lines are new. Their sizes, 40 and 50, make 90 for /b,c, which is quoted for its comma.
  EXPECT_EQ(HitsOfPages(), "page, hits, size\n/a/{default}, 2, 50\n\"/b,c\", 2, 90\n/{default}, 1, 10\n");
  // The same moment is shown in two ways: 1709438706 seconds since 1970 are 2024-03-03 04:05:06 in
  // UTC.
  EXPECT_EQ(Query("select loadorder, date_time, bottomleveldate from main_table where loadorder > 3"),
            isOwn ? "loadorder, date_time, bottomleveldate\n4, 1709438706, 03/Mar/2024 __:__:__\n"
                    "5, 1709525106, 04/Mar/2024 __:__:__\n"
                  : "loadorder, date_time, bottomleveldate\n4, 2024-03-03 04:05:06, 03/Mar/2024 __:__:__\n"
                    "5, 2024-03-04 04:05:06, 04/Mar/2024 __:__:__\n");

  // Building from both files must give the same sums as the updates did step by step.
  Output({"-p", "web", "-a", "build_database"});
  EXPECT_EQ(HitsOfPages(), "page, hits, size\n/a/{default}, 2, 50\n\"/b,c\", 2, 90\n/{default}, 1, 10\n");
}

// Pages show this of each profile.
TEST_P(DatabaseTest, TellsWhatItHoldsAndHowItGotThere) {
  // The bars keep the values apart, so that a match such as |2|done| cannot mix up the count and
  // the state. The last two values have no bar between them and read truetrue when both nodes
  // exist.
  AddAction("describe",
            "get_database_info('web', 'volatile.d', true); '|' . volatile.d.entries . '|' . "
            "volatile.d.outcome.state . '|' . volatile.d.outcome.text . '|' . "
            "?('volatile.d.removal') . ?('volatile.d.earliest_date_time')");
  auto describe = [&] { return Run({"-a", "describe"}).output; };
  EXPECT_EQ(Evaluate("get_database_info('web', 'volatile.d', true); length(volatile.d.last_modification_time)"), "20");
  // There is no log file yet. The failed build still leaves an outcome behind, with 0 entries.
  RunResult build = Run({"-p", "web", "-a", "build_database"});
  EXPECT_EQ(build.status, 255);
  EXPECT_THAT(describe(), HasSubstr("|0|failed|"));

  // The nonsense counts as a line read but gives no entry, hence 3 and 2.
  WriteFile("logs/access.log", Line(1, "/", 10) + "nonsense\n" + Line(2, "/a/", 20));
  EXPECT_THAT(Run({"-p", "web", "-a", "build_database"}).errors, HasSubstr("Lines read: 3, entries: 2"));
  EXPECT_THAT(describe(), HasSubstr("|2|done|The database was built"));

  // Without log data a build changes nothing.
  WriteFile("logs/access.log", "");
  EXPECT_EQ(Run({"-p", "web", "-a", "build_database"}).status, 255);
  EXPECT_THAT(describe(), HasSubstr("|2|failed|The log source has no data."));
  // Nor does a removal make a failed update good.
  Output({"-p", "web", "-a", "remove_database_data", "-f", "date_time < now() - 36500 * 86400", "-v", "0"});
  EXPECT_THAT(describe(), AllOf(HasSubstr("|2|failed|The log source has no data."), HasSubstr("truetrue")));
  EXPECT_THAT(HitsOfPages(), HasSubstr("/a/{default}, 1, 20\n"));
}

// As a disk may leave it when the power fails.
TEST_P(DatabaseTest, NoticesThatEntriesAreLost) {
  WriteFile("logs/access.log", Line(1, "/", 10) + Line(2, "/a/", 20));
  Output({"-p", "web", "-a", "build_database"});
  const std::string rows = logAnalysisInfo + "Databases/web/main/Tables/main_table/data.tbl";
  // Half of the file is one of its two entries. The third log line gives the update something to
  // add, but it must stop first.
  std::filesystem::resize_file(rows, std::filesystem::file_size(rows) / 2);
  WriteFile("logs/access.log", Line(1, "/", 10) + Line(2, "/a/", 20) + Line(3, "/b/", 20));
  EXPECT_THAT(Run({"-p", "web", "-a", "update_database"}).errors, HasSubstr("lacks entries that it had"));
  if (isOwn) {  // a server looks after its rows itself
    // The repair accepts the loss and goes on with the one entry left. The update then adds just
    // the third line, so there are 2; the lost entry comes back with the build below, which reads
    // the whole log.
    EXPECT_THAT(Output({"-p", "web", "-a", "check_main_table_integrity", "-volatile.repair", "true"}),
                HasSubstr("the disk has lost: 1\n"));
    Output({"-p", "web", "-a", "update_database"});
    EXPECT_EQ(Query("select count(hits) as n from main_table"), "n\n2\n");
  }
  Output({"-p", "web", "-a", "build_database"});
  EXPECT_EQ(Query("select count(hits) as n from main_table"), "n\n3\n");
}

TEST_P(DatabaseTest, StatementsLeaveItWhole) {
  WriteFile("logs/access.log", Line(1, "/", 10) + Line(2, "/a/", 20) + Line(3, "/b", 30));
  Output({"-p", "web", "-a", "build_database"});
  if (!isOwn) {
    // The second statement puts its text together while it runs, so looking for the word truncate
    // would miss it. The third changes no table and is refused all the same.
    for (const char* statement :
         {"truncate main_table", "execute immediate concat('trunc', 'ate main', '_table')", "select 1 into @x"}) {
      EXPECT_THAT(Run({"-p", "web", "-a", "esq", "-sq", statement}).errors, HasSubstr("can only read here"));
    }
    EXPECT_EQ(Query("select count(*) as n from main_table"), "n\n3\n");
    return;
  }
  // The spelling Main_Table and the sign before %main_table must not get past the check. The
  // tables made from the entries are protected too.
  for (const char* statement :
       {"drop table main_table", "create table main_table (a int)",
        "create table Main_Table select page from main_table", "insert into main_table select * from main_table",
        "drop table %main_table", "drop table pagesubitem", "delete from sessions where page = 1"}) {
    EXPECT_THAT(Run({"-p", "web", "-a", "esq", "-sq", statement}).errors, HasSubstr("belongs to the database itself"));
  }
  // A table of the user's own may be filled from the entries, and deleting from it leaves them
  // alone.
  Query("create table mine select page from %main_table");
  Query("delete from mine where page = '/b'");
  EXPECT_EQ(Query("select page from mine order by page"), "page\n/a/{default}\n/{default}\n");
  // Deleting entries is allowed, unlike the statements above. The line of /b is still in the log,
  // but the update reads on from its place, so /b stays away and just /c is added.
  Query("delete from main_table where page = '/b'");
  WriteFile("logs/access.log", ReadFile("logs/access.log") + Line(4, "/c", 40));
  Output({"-p", "web", "-a", "update_database"});
  EXPECT_EQ(HitsOfPages(), "page, hits, size\n/a/{default}, 1, 20\n/c, 1, 40\n/{default}, 1, 10\n");
}

TEST_P(DatabaseTest, KeepsTheOldEntriesWhenTheNewLogIsOfAnotherKind) {
  WriteFile("logs/access.log", Line(1, "/", 10));
  Output({"-p", "web", "-a", "build_database"});
  // Neither line can be read as an entry. A build normally replaces what is there, so it has to
  // find this out before the old entry is gone.
  WriteFile("logs/access.log", "something\nelse\n");
  EXPECT_THAT(Run({"-p", "web", "-a", "build_database"}).errors, HasSubstr("the database stays as it was"));
  EXPECT_EQ(Query("select count(hits) as n from main_table"), "n\n1\n");
}

TEST_P(DatabaseTest, GoesOnWhenItsProfileHasGotAFieldOrAGroup) {
  std::string profile = ReadFile("profiles/web.cfga");
  const std::string fields = "database.fields = {";
  const std::string lost = "log.fields.lost.type = \"flat\"\ndatabase.fields.lost.log_field = \"lost\"\n";
  // The insertion works on a copy, so profile itself never gets the field lost. The database is
  // built with that field, and the profile written later lacks it while having a new field and a
  // new group.
  WriteFile("profiles/web.cfga", std::string(profile).insert(profile.find(fields), lost));
  WriteFile("logs/access.log", Line(1, "/", 10));
  Output({"-p", "web", "-a", "build_database"});
  profile.insert(profile.find(fields) + fields.size(), " referrer = { suppress_bottom = \"3\" }");
  profile.insert(profile.find(fields),
                 "database.cross_reference_groups.by_page.fields = { page = \"\" hits = \"\" }\n");
  WriteFile("profiles/web.cfga", profile);
  WriteFile("logs/access.log", Line(1, "/", 10) + Line(2, "/a/", 20));
  // The update goes on with status 0 and merely names what is newer than the database. The missing
  // field does not stop it either.
  const RunResult update = Run({"-p", "web", "-a", "update_database"});
  EXPECT_EQ(update.status, 0);
  EXPECT_THAT(update.errors, HasSubstr("fields are newer than the database: referrer."));
  EXPECT_THAT(update.errors, HasSubstr("groups are newer than the database: by_page."));
  EXPECT_EQ(HitsOfPages(), "page, hits, size\n/a/{default}, 1, 20\n/{default}, 1, 10\n");
  // A build takes in the new field, after which a query can name it as a column.
  Output({"-p", "web", "-a", "build_database"});
  EXPECT_THAT(Query("select referrer from main_table"), HasSubstr("referrer\n"));
}
