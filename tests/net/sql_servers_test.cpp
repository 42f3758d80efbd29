#include <gmock/gmock.h>

#include "config/config_node.h"
#include "net/sql/create_table.h"
#include "net/sql/sql_table_loader.h"
#include "support/error_of.h"
#include "support/odbc_sources.h"
#include "support/shipped_data.h"
#include "support/test_context.h"
#include "support/test_profile.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// MariaDB understands the words of the other servers, too, when it is told to.
class SQLServersTest : public testing::TestWithParam<std::string> {
 protected:
  SQLServersTest() {
    AddShippedData(ctx, "language/english/lang_messages", ctx.processState.currentLanguage);
    AddShippedData(ctx, "sql_keywords");
    MariaDBServer::Get().Run("drop database if exists test");
    // In Oracle each user has a database.
    if (GetParam() == "odbc_oracle") {
      MariaDBServer::Get().Run(
          "create database test character set utf8mb4; create view test.user_tables as select upper(table_name) as "
          "table_name from information_schema.tables where table_schema = 'test'; create view test.user_views as "
          "select "
          "table_name as view_name from information_schema.views where table_schema = 'none'");
    }
  }

  SQLServer GetServer(std::initializer_list<std::pair<std::string_view, std::string_view>> options = {}) {
    Profile& profile = SetUpTestProfile(ctx, {{"database.options.server.type", GetParam()},
                                              {"database.options.server.hostname", MariaDBServer::GetHostName()},
                                              {"database.options.server.dsn", GetParam()},
                                              {"database.options.server.username", "root"},
                                              {"database.options.server.password", "hush"}});
    for (auto& [name, value] : options) {
      SetNodeString(profile.GetNode(), "database.options.server." + std::string(name), value);
    }
    return GetSQLServer(profile);
  }
  std::unique_ptr<SQLConnection> Connect() {
    return SQLConnection::Connect(GetServer(), SQLConnection::CreateDatabase);
  }

  const OdbcSources sources{{"odbc_mssql", "INITSTMT=set sql_mode='MSSQL,STRICT_ALL_TABLES'\n"},
                            {"odbc_oracle", "DATABASE=test\nINITSTMT=set sql_mode='ORACLE,STRICT_ALL_TABLES'\n"}};
  TestContext context;
  RunContext& ctx = context.ctx;
};

INSTANTIATE_TEST_SUITE_P(, SQLServersTest, testing::Values("mysql", "odbc_mssql", "odbc_oracle"),
                         [](auto& type) { return type.param; });

class MySQLTest : public SQLServersTest {};
INSTANTIATE_TEST_SUITE_P(, MySQLTest, testing::Values("mysql"));

}  // namespace

TEST_P(SQLServersTest, ValuesOfEveryTypeComeBackAsTheyWere) {
  const std::string nul("a\0b", 3), longText(5000, 'x');
  struct {
    std::string given, stored;
  } texts[] = {{"/docs/", "/docs/"},
               {"", ""},
               {"\\N", "\\N"},
               {"tab\t line\n\r\n back\\slash \\t '\"`$ ", "tab\t line\n\r\n back\\slash \\t '\"`$ "},
               {nul, nul},
               {"Grüße 🦊", "Grüße 🦊"},
               {"a\xFC\tb\xE2\x82", "a\uFFFD\tb\uFFFD\uFFFD"},
               {"🦊🦊🦊" + longText, "🦊🦊🦊" + longText.substr(0, 97)}};
  struct {
    int64_t integer, time;
    double number;
  } values[] = {{INT64_MAX, 1709648589, 0.1}, {INT64_MIN, 86400, -1e300}, {-1, 2147483646, 1e-7}, {0, 1000000000, 0}};

  auto connection = Connect();
  const std::vector<SQLColumn> columns = {{"n", SQLColumn::Int, 4},       {"integer", SQLColumn::Int, 8},
                                          {"number", SQLColumn::Float},   {"a time", SQLColumn::Time},
                                          {"text", SQLColumn::Text, 100}, {"longtext", SQLColumn::Text, 1000}};
  CreateTable(*connection, "all types", columns, true, {{"i", "a time"}, {"j", "text"}, {"k", "longtext"}});
  if (GetParam() == "odbc_mssql") {  // whose nvarchar has all characters
    connection->Run("alter table \"all types\" convert to character set utf8mb4");
  }
  auto loader = SQLTableLoader::New(*connection, "all types", columns);
  int n = 0;
  for (auto& text : texts) {
    auto& value = values[n % std::size(values)];
    loader->AddInt(n++);
    loader->AddInt(value.integer);
    loader->AddFloat(value.number);
    loader->AddTime(value.time);
    loader->AddText(text.given);
    loader->AddText(text.given);
  }
  loader->AddInt(n);
  for (int i = 0; i < 5; i++) loader->AddNull();
  loader->Finish();

  auto rows = connection->Query("select * from " + connection->GetTableName("all types") + " order by n");
  EXPECT_EQ(rows->GetNumColumns(), 6u);
  EXPECT_EQ(rows->GetColumnName(3), "a time");
  for (size_t i = 0; i < columns.size(); i++) EXPECT_EQ(rows->GetColumnType(i), columns[i].type);
  for (n = 0; n < static_cast<int>(std::size(texts)); n++) {
    auto& value = values[n % std::size(values)];
    ASSERT_TRUE(rows->FetchNextRow());
    EXPECT_EQ(rows->GetInt(0), n);
    EXPECT_EQ(rows->GetInt(1), value.integer);
    EXPECT_EQ(rows->GetFloat(2), value.number);
    EXPECT_EQ(rows->GetTime(3), value.time);
    EXPECT_FALSE(rows->IsNull(4));
    EXPECT_EQ(rows->GetText(4), texts[n].stored);
    EXPECT_THAT(rows->GetText(5), testing::StartsWith(texts[n].stored));
  }
  ASSERT_TRUE(rows->FetchNextRow());
  for (int column = 1; column < 6; column++) EXPECT_TRUE(rows->IsNull(column));
  EXPECT_THAT(ErrorOf(ctx, [&] { rows->GetText(6); }), HasSubstr("lacks columns"));
  EXPECT_FALSE(rows->FetchNextRow());
}

TEST_P(SQLServersTest, ProfilesShareADatabase) {
  auto ours = SQLConnection::Connect(GetServer({{"sql_table_name_prefix", "My-"}, {"sql_table_name_suffix", "_x"}}),
                                     SQLConnection::CreateDatabase);
  auto others = Connect();
  for (auto* connection : {ours.get(), others.get()}) {
    CreateTable(*connection, "main_table", {{"date", SQLColumn::Int}}, false);
  }
  EXPECT_THAT(ours->ListTables(), ElementsAre("main_table"));
  EXPECT_TRUE(others->TableExists("my-main_table_x"));
  EXPECT_FALSE(others->TableExists("mainxtable"));
  ours->DropTableIfExists("main_table");
  ours->DropTableIfExists("main_table");
  EXPECT_THAT(ours->ListTables(), ElementsAre());
  EXPECT_TRUE(others->TableExists("main_table"));
}

TEST_P(SQLServersTest, RowsOfManyBlocksArriveOrTheLoaderSaysWhyNot) {
  auto connection = Connect();
  const std::vector<SQLColumn> columns = {{"n", SQLColumn::Int, 4}, {"word", SQLColumn::Text, 300}};
  CreateTable(*connection, "t", columns, true);
  auto load = [&](int64_t from, int64_t to) {
    return ErrorOf(ctx, [&] {
      auto loader = SQLTableLoader::New(*connection, "t", columns);
      for (int64_t n = from; n < to; n++) {
        loader->AddInt(n);
        loader->AddText(std::string(290, 'x'));
      }
      loader->Finish();
    });
  };
  EXPECT_EQ(load(0, 30'000), "no error");
  auto rows = connection->Query("select count(*), sum(n) from t");
  ASSERT_TRUE(rows->FetchNextRow());
  EXPECT_EQ(rows->GetInt(0), 30'000);
  EXPECT_EQ(rows->GetInt(1), 449'985'000);
  rows.reset();

  EXPECT_THAT(load(29'999, 30'001), HasSubstr("Duplicate entry '29999'"));
  EXPECT_THAT(load(INT64_MAX - 1, INT64_MAX), HasSubstr("Out of range"));
}

TEST_P(SQLServersTest, ATransactionCountsAllAtOnceOrNotAtAll) {
  auto watcher = Connect();
  CreateTable(*watcher, "t", {{"n", SQLColumn::Int}}, true);
  auto count = [&] {
    auto rows = watcher->Query("select count(*) from t");
    return rows->FetchNextRow() ? rows->GetInt(0) : -1;
  };
  for (bool isCommitted : {false, true}) {
    auto connection = Connect();
    connection->BeginTransaction();
    connection->Run("insert into t (n) values (1)");
    auto loader = SQLTableLoader::New(*connection, "t", {{"n", SQLColumn::Int}});
    loader->AddInt(2);
    loader->Finish();
    EXPECT_EQ(count(), 0);
    if (isCommitted) connection->Commit();
  }
  EXPECT_EQ(count(), 2);

  auto reader = Connect();
  reader->BeginReading();
  if (GetParam() == "odbc_mssql") {
    reader->Run("delete from t");
  } else {
    EXPECT_THROW(reader->Run("delete from t"), SQLStatementError);
  }
  reader.reset();
  EXPECT_EQ(count(), 2);
}

TEST_P(SQLServersTest, ErrorsTellWhatTheServerRefusesFromALostConnection) {
  auto connection = Connect();
  EXPECT_THROW(connection->Run("select nothing"), SQLStatementError);
  EXPECT_THAT(ErrorOf(ctx, [&] { connection->Query("select nothing"); }),
              AllOf(HasSubstr(connection->GetServer().GetName()), HasSubstr("Unknown column 'nothing'")));
  EXPECT_EQ(connection->Run("create table t (n int)"), 0u);
  EXPECT_EQ(connection->Run("insert into t (n) values (1), (2)"), 2u);
  EXPECT_EQ(connection->Run("delete from t where n = 3"), 0u);
  const SQLServer impatient = GetServer({{"timeout", "1"}});
  EXPECT_THROW(SQLConnection::Connect(impatient, SQLConnection::ExistingDatabase)->Run("select sleep(100)"),
               ConnectionLost);

  auto id = connection->Query("select connection_id()");
  ASSERT_TRUE(id->FetchNextRow());
  MariaDBServer::Get().Run("kill " + std::string(id->GetText(0)));
  id.reset();
  EXPECT_THROW(connection->Run("select 1"), ConnectionLost);
}

TEST_P(MySQLTest, TheTalkIsEncryptedWhereTheServerOffersIt) {
  auto connection = Connect();
  auto row = connection->Query("show status like 'ssl_cipher'");
  ASSERT_TRUE(row->FetchNextRow());
  EXPECT_NE(row->GetText(1), "");
}

TEST_P(MySQLTest, ChangesCountAtOnceWhateverTheServerIsSetTo) {
  const MariaDBServer& server = MariaDBServer::Get();
  server.Run("set global autocommit = 0, sql_select_limit = 1");
  auto writer = Connect(), reader = Connect();
  server.Run("set global autocommit = 1, sql_select_limit = default");
  CreateTable(*writer, "t", {{"n", SQLColumn::Int}}, true);
  writer->Run("insert into t (n) values (1), (2)");
  auto rows = reader->Query("select n from t order by n");
  EXPECT_TRUE(rows->FetchNextRow() && rows->FetchNextRow());
}

TEST_P(MySQLTest, AServerThatTakesNoRowsIsNoticedBeforeABuild) {
  const MariaDBServer& server = MariaDBServer::Get();
  auto connection = Connect();
  TryLoading(*connection);
  server.Run("set global local_infile = 0");
  EXPECT_THAT(ErrorOf(ctx, [&] { TryLoading(*Connect()); }), HasSubstr("set global local_infile = 1"));
  server.Run("set global local_infile = 1");
  EXPECT_TRUE(connection->ListTables().empty());
}

TEST_P(MySQLTest, TheServerGetsNoFileThatItAsksFor) {
  auto connection = Connect();
  connection->Run("create table t (word varchar(2000))");
  EXPECT_THAT(ErrorOf(ctx, [&] { connection->Run("load data local infile '/etc/passwd' into table t"); }),
              HasSubstr("The server asks for a file."));
  auto rows = connection->Query("select count(*) from t");
  ASSERT_TRUE(rows->FetchNextRow());
  EXPECT_EQ(rows->GetInt(0), 0);
}

TEST_P(MySQLTest, TheServerReadsRowsFromFilesWhereTheProfileSaysSo) {
  const ScratchDirectory directory;
  const SQLServer server =
      GetServer({{"bulk_import_method", "load_data_server_infile"}, {"load_data_directory", directory.Path()}});
  auto connection = SQLConnection::Connect(server, SQLConnection::CreateDatabase);
  connection->Run("create table t (word varchar(20))");
  auto loader = SQLTableLoader::New(*connection, "t", {{"word", SQLColumn::Text, 20}});
  loader->AddText("a\tb\n🦊");
  loader->Finish();
  auto rows = connection->Query("select word from t");
  ASSERT_TRUE(rows->FetchNextRow());
  EXPECT_EQ(rows->GetText(0), "a\tb\n🦊");
  EXPECT_EQ(directory.Count(), 0u);
}
