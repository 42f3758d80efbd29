/*
 * Runs the program with profiles whose log entries are in tables on a MariaDB server and looks at
 * the rows, the errors and the script results. AddServerProfile writes a profile around a group of
 * server options, the program builds or updates its database, and CountRows asks the server
 * through the same profile. Between those steps the tests change the log, the options or, past the
 * program, the tables themselves. What the server holds therefore has to agree with what the
 * profile's folder remembers of it.
 */
#include <filesystem>

#include "program/program_test.h"
#include "support/database_types.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Profiles that keep their log entries on a MariaDB server.
class DatabaseServerTest : public ProgramTest {
 protected:
  // Two lines to begin with, hence the count of 2 after a first build.
  DatabaseServerTest() { WriteFile("logs/access.log", Line("/a") + Line("/b")); }

  static std::string Line(const std::string& page) {
    return "192.0.2.1 - - [05/Mar/2024:04:05:06 +0000] \"GET " + page + " HTTP/1.1\" 200 9 \"-\" \"x\"\n";
  }
  // The server group goes into the profile as it is, so it needs its own braces. Calling this
  // again with the same name gives a profile other options while its database stays.
  void AddServerProfile(const std::string& name, const std::string& serverGroup, const std::string& prefix = "") {
    AddProfile(name, R"(log = { inherit = "log_formats.apache_combined.log"
                          fields = { hits.type = "integer" page_views.type = "integer" }
                          source.0 = { type = "local" pathname = ")" +
                         logAnalysisInfo + R"(logs/access.log" } }
                        database.fields = { date_time = "" page = "" hits.type = "int" }
                        database.options.server = )" +
                         serverGroup + R"(
                        database.options.server.sql_table_name_prefix = ")" +
                         prefix + "\"");
  }
  // The result has the column's name before the number, as in "n\n2\n". The table is put behind
  // "from" unchanged, so it may bring a where clause along.
  std::string CountRows(const std::string& profile, const std::string& table = "main_table") {
    return Output({"-p", profile, "-a", "esq", "-sq", "select count(*) as n from " + table});
  }
  // One newline means one line of error. The expectations do not stop the test, so the caller gets
  // the text even when they fail.
  std::string GetError(const std::string& profile, const std::string& action) {
    const RunResult result = Run({"-p", profile, "-a", action});
    EXPECT_EQ(result.status, 255);
    EXPECT_EQ(std::ranges::count(result.errors, '\n'), 1) << result.errors;
    return result.errors;
  }
};

TEST_F(DatabaseServerTest, IsMissedInOneLine) {
  AddServerProfile("unnamed", "{ type = \"mysql\" }");
  EXPECT_THAT(GetError("unnamed", "build_database"), HasSubstr("set database.options.server.hostname"));
  const std::string nobody = GetOwnAddress() + ":3398";
  AddServerProfile("away", "{ type = \"mysql\" hostname = \"" + nobody + "\" password = \"secret\" }");
  // The message names the address that was tried, but the password from the same group must not
  // get into it.
  EXPECT_THAT(GetError("away", "build_database"), AllOf(HasSubstr(nobody), Not(HasSubstr("secret"))));
}

// A page asks before there is a profile, and thus a name for the database.
TEST_F(DatabaseServerTest, IsTriedBeforeThereIsAProfile) {
  std::string script = "volatile.s.type = 'mysql'; ";
  for (const auto& [option, value] : GetServerOptions("mysql")) {
    // The database's name is left out because it would come from a profile, and the script is
    // evaluated without one.
    if (option != "database_name") script += "volatile.s." + option + " = '" + value + "'; ";
  }
  EXPECT_EQ(Evaluate(script + "verify_database_server_connection('volatile.s')"), "true");
  // The later assignment replaces the host name set in the script. A server that does not answer
  // gives false, not an error that ends the script.
  EXPECT_EQ(Evaluate(script + "volatile.s.hostname = '127.0.0.1:1'; verify_database_server_connection('volatile.s')"),
            "false");
}

TEST_F(DatabaseServerTest, HasNotWhatBelongsToOtherKindsOfDatabases) {
  AddServerProfile("server", GetServerGroup("mysql"));
  AddServerProfile("files", "{ type = \"internal_sql\" }");
  AddServerProfile("indexed_files", "{ type = \"internal\" }");
  // No database has been built yet, so a message that merely asked for a build would not match.
  // The errors have to come from the kind of database or, in the last case, from the option that
  // is lacking.
  const struct {
    const char* profile;
    const char* action;
    const char* error;
  } cases[] = {
      {"server", "print_database_statistics", "Database statistics are not available for MySQL databases"},
      {"server", "check_main_table_integrity", "Database main table integrity checking is not available for MySQL"},
      {"server", "check_cross_reference_tables_integrity", "Database xref integrity checking is not available"},
      {"server", "check_itemnums_integrity", "Database itemnums integrity checking is not available for MySQL"},
      {"server", "merge_database", "Database merge is not supported in SQL"},
      {"files", "merge_database", "Database merge is not supported in SQL"},
      {"indexed_files", "merge_database", "Internal: MergeDatabase() called, but is obsolete"},
      {"files", "convert_70_database", "only necessary) when using MySQL"},
      {"files", "convert_database_7_to_8", "You must specify the directory of the database to convert with -d"},
  };
  for (const auto& [profile, action, error] : cases) EXPECT_THAT(GetError(profile, action), HasSubstr(error));

  // The tables of version 7 are in the place of the new ones.
  MariaDBServer::Get().Run("create database test; create table test.pageitemnum (itemnum int, page text)");
  // The old tables are read from the database old7 and the new ones go to the database test of the
  // profile. The table made above is in the way there, so the first run must refuse.
  const std::vector<std::string> convert = {
      "-p", "server", "-a", "convert_database_7_to_8", "-d", logAnalysisInfo, "-sql_database_name", "old7"};
  EXPECT_THAT(Run(convert).errors, HasSubstr("has a table pageitemnum already"));
  // Dropping test clears the way, and old7 gets two equal entries for the page with number 2.
  // Their time, 1709251200, is the start of 1 March 2024 in UTC. Both have to arrive: equal rows
  // are separate hits.
  MariaDBServer::Get().Run(
      "drop database test; drop database if exists old7; create database old7; use old7;"
      "create table bottomleveldateitemnum (itemnum int, item text); create table pageitemnum (itemnum int, item text);"
      "insert into pageitemnum values (2, '/a'); create table logfile (date_time int, bottomleveldate int, page int, "
      "hits int); insert into logfile values (1709251200, 0, 2, 1), (1709251200, 0, 2, 1)");
  // This message does not mean that nothing was converted, as the count of 2 below shows.
  EXPECT_THAT(Run(convert).errors, HasSubstr("does not say which log data its entries come from"));
  EXPECT_EQ(CountRows("server"), "n\n2\n");
}

TEST_F(DatabaseServerTest, ServesSeveralProfilesThatKeepTheirTablesApart) {
  const std::string server = GetServerGroup("mysql");
  AddServerProfile("one", server);
  AddServerProfile("two", server);
  AddServerProfile("three", server, "three_");
  Output({"-p", "one", "-a", "build_database"});
  // Both profiles use the same names without a prefix. A build replaces its own tables but not
  // those of another profile, so this one stops.
  EXPECT_THAT(GetError("two", "build_database"), HasSubstr("has a table main_table already"));
  Output({"-p", "three", "-a", "build_database"});

  // Just the profile with the prefix is updated. It gets 3 entries, while the other keeps its 2
  // although its log has grown as well.
  WriteFile("logs/access.log", Line("/a") + Line("/b") + Line("/c"));
  Output({"-p", "three", "-a", "update_database"});
  EXPECT_EQ(CountRows("one"), "n\n2\n");
  EXPECT_EQ(CountRows("three", "three_main_table"), "n\n3\n");
  // Three pages make four rows: the table has one row besides those of the pages.
  EXPECT_EQ(CountRows("three", "three_pageitemnum"), "n\n4\n");
  // This profile may build again over its own tables, and now takes in the third line.
  Output({"-p", "one", "-a", "build_database"});
  EXPECT_EQ(CountRows("one"), "n\n3\n");

  // Deleting the database and deleting the whole profile must both remove the tables from the
  // server. Each round builds them first, and deleting the profile comes last because no build is
  // possible after it.
  for (const char* deletion : {"erase_database('three')", "delete_node('profiles.three')"}) {
    Output({"-p", "three", "-a", "build_database"});
    Evaluate(deletion);
    // The question goes through the other profile, since the deleted one may be gone. The text
    // passed as a table brings its own condition.
    EXPECT_EQ(CountRows("one", "information_schema.tables where table_name like 'three%'"), "n\n0\n") << deletion;
  }
  EXPECT_EQ(CountRows("one"), "n\n3\n");
}

TEST_F(DatabaseServerTest, KeepsItsPlaceUntilTheDatabaseIsBuiltAnew) {
  AddServerProfile("web", GetServerGroup("mysql"));
  Output({"-p", "web", "-a", "build_database"});
  // These options come from the command line and hold for one run; the profile's file keeps the
  // old place. One changes the names of the tables, the other the kind of database.
  const std::vector<std::pair<std::string, std::string>> otherPlaces = {
      {"-database.options.server.sql_table_name_prefix", "new_"}, {"-database.options.server.type", "internal_sql"}};
  for (const auto& [option, value] : otherPlaces) {
    SCOPED_TRACE(option);
    // Reading is refused like updating, because a report from the new place would lack the entries
    // that are in the old one.
    for (const char* action : {"update_database", "print_values"}) {
      const RunResult run = Run({"-p", "web", "-a", action, option, value});
      EXPECT_EQ(run.status, 255);
      EXPECT_THAT(run.errors, HasSubstr("are in the database test on the server " + MariaDBServer::GetHostName()));
    }
  }
  // That deletes the tables in the old place.
  const auto& [option, prefix] = otherPlaces[0];
  // The options are given again in the queries below, as the profile itself still has no prefix.
  // The first answer is a heading without rows, so the old table is gone, and the new one has both
  // entries.
  Output({"-p", "web", "-a", "build_database", option, prefix});
  EXPECT_EQ(Output({"-p", "web", "-a", "esq", "-sq", "show tables like 'main_table'", option, prefix}),
            "Tables_in_test (main_table)\n");
  EXPECT_EQ(Output({"-p", "web", "-a", "esq", "-sq", "select count(*) as n from new_main_table", option, prefix}),
            "n\n2\n");
}

TEST_F(DatabaseServerTest, IsNoticedWhenItHasLostRows) {
  AddServerProfile("web", GetServerGroup("mysql"));
  // The losses grow from the rows to the table to the whole database. The build at the start of
  // each round makes up for the one before, so a build must also manage without the database.
  for (const char* loss : {"delete from main_table", "drop table main_table", "drop database test"}) {
    SCOPED_TRACE(loss);
    Output({"-p", "web", "-a", "build_database"});
    MariaDBServer::Get().Run(std::string("use test; ") + loss);
    // The log is unchanged, so an update that looked for new lines alone would end without
    // noticing.
    EXPECT_THAT(GetError("web", "update_database"), HasSubstr("lacks log entries that it had"));
  }
  Output({"-p", "web", "-a", "build_database"});
  // These two tables are lost or emptied while the entries stay. Here the update does not refuse
  // but fills them again, with the older pages as well as the new one, so the counts are 4 and 3.
  MariaDBServer::Get().Run("use test; drop table pageitemnum; delete from pagesubitem");
  WriteFile("logs/access.log", Line("/a") + Line("/b") + Line("/c"));
  Output({"-p", "web", "-a", "update_database"});
  EXPECT_EQ(CountRows("web", "pageitemnum"), "n\n4\n");
  EXPECT_EQ(CountRows("web", "pagesubitem"), "n\n3\n");
}

TEST_F(DatabaseServerTest, IsKnownAgainByItsTables) {
  AddServerProfile("web", GetServerGroup("mysql"));
  Output({"-p", "web", "-a", "build_database"});
  WriteFile("logs/access.log", Line("/a") + Line("/b") + Line("/c"));
  // It is reached by another address.
  AddServerProfile(
      "web", "{ type = \"mysql\" socket = \"" + MariaDBServer::Get().GetSocket() + "\" database_name = \"test\" }");
  // A report comes first, so that reading and updating both have to accept the new address. The
  // update then adds one line to the two entries instead of starting again.
  Output({"-p", "web", "-a", "print_values", "-fn", "page"});
  Output({"-p", "web", "-a", "update_database"});
  EXPECT_EQ(CountRows("web"), "n\n3\n");

  // The folder of the profile is lost: only a build may replace what the server has.
  std::filesystem::remove_all(logAnalysisInfo + "Databases/web");
  // The log is now shorter than what the server holds. The count of 1 after the build shows that
  // the three old rows were replaced and not added to.
  WriteFile("logs/access.log", Line("/a"));
  EXPECT_THAT(GetError("web", "update_database"), HasSubstr("Databases/web/main/', without which"));
  Output({"-p", "web", "-a", "build_database"});
  EXPECT_EQ(CountRows("web"), "n\n1\n");
}

// With the log entries on the server a script gets from it what the command line does.
TEST_F(DatabaseServerTest, AnswersScripts) {
  AddServerProfile("web", GetServerGroup("mysql"));
  Output({"-p", "web", "-a", "build_database"});
  // In the second case the columns are n, n and a.b. The header's nodes are named n, 1 and 2: the
  // repeated name and the one with a dot get their position instead, while the field names stay as
  // they were. Rows and columns count from 0, so row 1 of the third case is the second entry, /b.
  // The fourth uploads to Mine and reads from mine, where the greatest loadorder of two entries is
  // 2. A query without rows gives an empty value.
  const struct {
    const char* script;
    const char* value;
  } cases[] = {
      {"table t = database_sql_query(\"select upper('ab') as u, 7 as n, 0.5 as f\", true, false);"
       "table_get_cell_string_value(t, 0, 0) . table_get_cell_value(t, 0, 1) . table_get_cell_value(t, 0, 2)",
       "AB70.5"},
      {"node header = get_table_header(database_sql_query('select 7 as n, 8 as n, 1 as `a.b`', true, false));"
       "node column; foreach column header (node_name(column) . @column{'field_name'} . @column{'table_field_name'} . "
       "' ')",
       "nnn 1nn 2a.ba.b "},
      {"table t = database_sql_query('select page from main_table order by loadorder', true, true);"
       "table_get_cell_string_value(t, 1, 0) . table_get_num_rows(t)",
       "/b2"},
      {"ksql_query_upload_to_database('select x.loadorder as n from main_table x', 'Mine');"
       "table t = database_sql_query('select max(n) from mine', true, false); table_get_cell_value(t, 0, 0)",
       "2"},
      {"database_sql_query('select page from main_table where hits = 5', true, false)", ""},
      {"table t = database_sql_query('select 3 as n', false, false); string name = get_table_name(t); unload_table(t);"
       "t = load_table(name); table_get_cell_value(t, 0, 0)",
       "3"},
  };
  for (const auto& [script, value] : cases) EXPECT_EQ(Evaluate(script, {"-p", "web"}), value) << script;

  // As actions these scripts run from the command line, where GetError can look at their status
  // and errors. One would empty the entries; the other would upload over a table that the program
  // keeps.
  AddAction("empty", "database_sql_query('truncate main_table', true, false)");
  AddAction("replace", "ksql_query_upload_to_database('select x.loadorder as n from main_table x', 'Sessions')");
  EXPECT_THAT(GetError("web", "empty"), HasSubstr("can only read here"));
  EXPECT_THAT(GetError("web", "replace"), HasSubstr("only the program changes it"));
  // The page column holds numbers, so comparing it with a text would find nothing. The message
  // shows the way through the table of items.
  EXPECT_THAT(Run({"-p", "web", "-a", "esq", "-sq", "select count(*) from main_table where page = '/b'"}).errors,
              HasSubstr("Write: page in (select itemnum from pageitemnum where page = '...')"));
}

// Names that the server does not take get short ones there.
TEST_F(DatabaseServerTest, KeepsFieldsOfAnyName) {
  // This makes 88 characters, more than the 64 that MariaDB takes for the name of a column. The
  // other name, itemnum, is already that of the number column in the tables of items.
  const std::string longName = "a_field_" + std::string(80, 'x');
  AddServerProfile("web", GetServerGroup("mysql"));
  std::string profile = ReadFile("profiles/web.cfga");
  const std::string fields = "database.fields = {";
  // Both fields come right after the opening brace and take their values from the page, so the
  // same filter can be tried on each.
  profile.insert(profile.find(fields) + fields.size(), " itemnum = { log_field = \"page\" } " + longName +
                                                           " = { log_field = \"page\" suppress_bottom = \"9\" } ");
  WriteFile("profiles/web.cfga", profile);
  Output({"-p", "web", "-a", "build_database"});
  WriteFile("logs/access.log", Line("/a") + Line("/b") + Line("/c"));
  // The page /c arrives with the update, which therefore has to find the short names that the
  // build chose. The filter below still uses the long ones.
  Output({"-p", "web", "-a", "update_database"});
  for (const std::string& field : {std::string("itemnum"), longName}) {
    EXPECT_THAT(Output({"-p", "web", "-a", "print_values", "-f", field + " within '/c'"}), HasSubstr("hits: 1"));
  }
}
