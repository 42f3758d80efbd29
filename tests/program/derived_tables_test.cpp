/*
 * Runs the program on small web logs and checks its sessions and cross-reference tables through
 * the answers to SQL queries. The fixture turns a host, a time and a page into a log line, and two
 * fixed queries give the tables as text that the tests compare. A log must be written and a
 * profile made before a database is built, since each run works on what the last one left on disk.
 * One test compares an update with a build from nothing, one cuts or deletes table files between
 * queries, and one builds profiles that each lack a field.
 */
#include <filesystem>
#include <map>

#include "program/program_test.h"

using testing::HasSubstr;

// The tables that are made from the main table, in the database of a profile that the program made for a web log.
class DerivedTablesTest : public ProgramTest {
 protected:
  // The time is written as in 05/Mar/2024:23:50:00, with the zone fixed at +0000. The line ends
  // with a line break, so that results can be joined with + to make a log.
  static std::string Line(const std::string& host, const std::string& time, const std::string& page) {
    return host + " - - [" + time + " +0000] \"GET " + page + " HTTP/1.1\" 200 100 \"-\" \"x\"\n";
  }
  std::string Query(const std::string& query) {
    return Output({"-p", "site", "-a", "esq", "-resolve_sql_itemnums", "true", "-sq", query});
  }
  std::string GetSessions() {
    return Query(
        "select ssession_id, ssession_user, ssession_page, ssession_duration, ssession_entrances, ssession_exits from "
        "sessions");
  }
  // Hour 0 belongs to 06/Mar and hour 23 to 05/Mar in the first test, yet rows of both pass the
  // two conditions with = 1, so these do not pick a single day.
  std::string GetHours() {
    return Query(
        "select hour_of_day, sum(page_views) as page_views, count(distinct visitors) as visitors from xref0 where "
        "bottomleveldate = 1 and day_of_week = 1 and hour_of_day != 1 group by hour_of_day order by hour_of_day");
  }
};

TEST_F(DerivedTablesTest, FollowTheLogAndTheSettings) {
  // One visitor over midnight, who reloads a page, and another one whose session ends first.
  const std::string evening = Line("10.0.0.1", "05/Mar/2024:23:50:00", "/a") +
                              Line("10.0.0.2", "05/Mar/2024:23:51:00", "/b") +
                              Line("10.0.0.1", "05/Mar/2024:23:58:00", "/b");
  // The pause from 00:10 to 00:40 lasts 1800 seconds and still does not end the session under the
  // settings of a new profile. The hit on /x.png is no page view and gets no row among the
  // sessions.
  const std::string night =
      Line("10.0.0.1", "06/Mar/2024:00:05:00", "/c") + Line("10.0.0.1", "06/Mar/2024:00:06:00", "/x.png") +
      Line("10.0.0.1", "06/Mar/2024:00:10:00", "/c") + Line("10.0.0.1", "06/Mar/2024:00:40:00", "/a");
  // A duration runs to the next different page: /a from 23:50 to 23:58 gives 480, /b to 00:05
  // gives 420, and /c to 00:40 gives 2100. The reload of /c keeps a row of its own with 0, and the
  // last page has 0 because nothing follows it.
  const std::string sessions =
      "ssession_id, ssession_user, ssession_page, ssession_duration, ssession_entrances, ssession_exits\n"
      "1, 10.0.0.2, /b, 0, 1, 1\n2, 10.0.0.1, /a, 480, 1, 0\n2, 10.0.0.1, /b, 420, 0, 0\n"
      "2, 10.0.0.1, /c, 2100, 0, 0\n2, 10.0.0.1, /c, 0, 0, 0\n2, 10.0.0.1, /a, 0, 0, 1\n";
  const std::string hours = "hour_of_day, page_views, visitors\n0, 3, 1\n23, 3, 2\n";

  WriteFile("logs/access.log", evening);
  Output({"-a", "new_profile", "-name", "site", "-log", logAnalysisInfo + "logs/access.log"});
  Output({"-p", "site", "-a", "build_database"});
  // The night comes only after the first build, so the update has to carry on a session that the
  // database already holds in part. The full build further down must then give the same rows.
  WriteFile("logs/access.log", evening + night);
  Output({"-p", "site", "-a", "update_database"});
  EXPECT_EQ(GetSessions(), sessions);
  EXPECT_EQ(GetHours(), hours);
  Output({"-p", "site", "-a", "build_database"});
  EXPECT_EQ(GetSessions(), sessions);
  EXPECT_EQ(GetHours(), hours);
  EXPECT_THAT(Run({"-p", "site", "-a", "rebuild_database_indices", "-fn", "pge"}).errors, HasSubstr("'pge'"));
  EXPECT_THAT(Run({"-p", "site", "-a", "update_cross_reference_table", "-crt", "al"}).errors, HasSubstr("'al'"));

  // With a shorter time-out the long pause ends a session.
  const std::vector<std::string> count = {"-p",  "site", "-a",
                                          "esq", "-sq",  "select sum(ssession_entrances) as n from sessions"};
  EXPECT_EQ(Output(count), "n\n2\n");
  std::vector<std::string> withShortTimeout = count;
  // With 600 seconds only the pause of 1800 is too long, as the next longest is 480, so 2
  // entrances become 3. The query after this one, without the option, must give 2 again, because
  // the option holds for one run.
  withShortTimeout.insert(withShortTimeout.end(), {"-statistics.miscellaneous.session_timeout", "600"});
  EXPECT_EQ(Output(withShortTimeout), "n\n3\n");
  EXPECT_EQ(Output(count), "n\n2\n");
}

TEST_F(DerivedTablesTest, AreMadeAnewWhenTheyAreDamaged) {
  WriteFile("logs/access.log",
            Line("10.0.0.1", "05/Mar/2024:23:50:00", "/a") + Line("10.0.0.2", "05/Mar/2024:23:51:00", "/b"));
  Output({"-a", "new_profile", "-name", "site", "-log", logAnalysisInfo + "logs/access.log"});
  Output({"-p", "site", "-a", "build_database"});
  const std::string sessions = GetSessions(), hours = GetHours();
  const std::string tables = logAnalysisInfo + "Databases/site/main/Tables/";
  for (const char* table : {"sessions", "xref0", "pagesubitem", "pagebottomlevelitem"}) {
    SCOPED_TRACE(table);
    const std::string data = tables + table + "/data.tbl";
    const auto size = std::filesystem::file_size(data);
    // The query itself has to notice the damage and make the table anew. The size is compared as
    // well, since a right answer alone would not show that the file on disk is whole again.
    std::filesystem::resize_file(data, size / 2);
    EXPECT_EQ(GetSessions(), sessions);
    EXPECT_EQ(GetHours(), hours);
    EXPECT_EQ(std::filesystem::file_size(data), size);
    // The empty text removes the whole folder of the table, the other one only its header.
    for (const std::string lost : {"", "/header.cfg"}) {
      std::filesystem::remove_all(tables + table + lost);
      EXPECT_EQ(GetSessions(), sessions);
      EXPECT_EQ(GetHours(), hours);
      EXPECT_EQ(std::filesystem::file_size(data), size);
    }
  }
  const std::string visitors = tables + "xref0/sets/visitors";
  std::filesystem::resize_file(visitors + "/lists.dat", 0);
  EXPECT_EQ(GetHours(), hours);
  std::filesystem::remove_all(visitors);
  EXPECT_EQ(GetHours(), hours);

  // Lost texts come only from the log.
  std::filesystem::remove_all(logAnalysisInfo + "Databases/site/main/items/page");
  // The new line names a page that the database has not met, so the update has work to do that
  // involves the page texts.
  WriteFile("logs/access.log", ReadFile("logs/access.log") + Line("10.0.0.1", "05/Mar/2024:23:55:00", "/c"));
  EXPECT_THAT(Run({"-p", "site", "-a", "update_database"}).errors, HasSubstr("is damaged. Copy the database back"));
}

// Whoever makes a profile may leave out any field.
TEST_F(DerivedTablesTest, DoWithoutAnyField) {
  WriteFile("logs/access.log", Line("10.0.0.1", "05/Mar/2024:23:50:00", "/a"));
  const std::map<std::string, std::string> fields = {{"date_time", R"(suppress_bottom = "3")"},
                                                     {"page", ""},
                                                     {"hostname", ""},
                                                     {"hits", R"(type = "int")"},
                                                     {"page_views", R"(type = "int")"},
                                                     {"visitors", R"(type = "unique" log_field = "hostname")"}};
  for (const auto& [missing, itsOptions] : fields) {
    SCOPED_TRACE(missing);
    std::string inDatabase, inGroup;
    for (const auto& [name, options] : fields) {
      if (name == missing) continue;
      inDatabase += name + " = { " + options + " }\n";
      inGroup += name + " = \"\" ";
    }
    // The log part names page_views, hostname and page for the sessions even in the profile whose
    // database lacks that field. The groups hold no field, only the session events, and all the
    // fields that are left.
    AddProfile(missing,
               "log = { inherit = \"log_formats.apache_combined.log\"\n"
               "  fields = { hits.type = \"integer\" page_views.type = \"integer\" }\n"
               "  field_options = { sessions_event_field = \"page_views\" sessions_visitor_id_field = \"hostname\""
               "    sessions_page_field = \"page\" }\n"
               "  source.0 = { type = \"local\" pathname = \"" +
                   logAnalysisInfo +
                   "logs/access.log\" } }\n"
                   "database = { fields = { " +
                   inDatabase + R"(
                          ssession_events = { type = "int" log_field = "page_views" } }
                          cross_reference_groups = {
                            without_fields = { } of_sessions.fields = { ssession_events = "" } all.fields = { )" +
                   inGroup + "} } }");
    Output({"-p", missing, "-a", "build_database"});
    EXPECT_EQ(Output({"-p", missing, "-a", "esq", "-sq", "select count(loadorder) as n from main_table"}), "n\n1\n");
  }
}
