/*
 * Writes rows with awkward values through SQLTableLoader into a real MariaDB server and reads them
 * back with a query. The fixture drops the database "test" before each test and describes the
 * server in a profile, from which Connect() opens a connection that may create the database. The
 * test then creates a table, loads it, finishes the loader and compares row by row.
 */
#include <gmock/gmock.h>

#include "sql/sql_table_loader.h"
#include "support/error_of.h"
#include "support/mariadb_server.h"
#include "support/shipped_data.h"
#include "support/test_context.h"
#include "support/test_profile.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

class MySQLTest : public testing::Test {
 protected:
  MySQLTest() {
    AddShippedData(ctx, "language/english/lang_messages", ctx.processState.currentLanguage);
    AddShippedData(ctx, "sql_keywords");
    MariaDBServer::Get().Run("drop database if exists test");
  }

  SQLServer GetServer(std::initializer_list<std::pair<std::string_view, std::string_view>> options = {}) {
    Profile& profile = SetUpTestProfile(ctx, {{"database.options.server.type", "mysql"},
                                              {"database.options.server.hostname", MariaDBServer::GetHostName()},
                                              {"database.options.server.username", "root"},
                                              {"database.options.server.password", "hush"}});
    // These come after the defaults, so an option of the same name replaces its default.
    for (auto& [name, value] : options) {
      SetNodeString(ctx, profile.GetNode(), "database.options.server." + std::string(name), value);
    }
    return GetSQLServer(ctx, profile);
  }
  std::unique_ptr<SQLConnection> Connect() {
    return SQLConnection::Connect(ctx, GetServer(), SQLConnection::CreateDatabase);
  }

  TestContext context;
  // Refers into context, which must therefore be declared before it.
  RunContext& ctx = context.ctx;
};

}  // namespace

TEST_F(MySQLTest, ValuesOfEveryTypeComeBackAsTheyWere) {
  // The length is given because the text would otherwise end at its zero byte.
  const std::string nul("a\0b", 3), longText(5000, 'x');
  // What the column of 100 characters must hold. Each invalid byte becomes one U+FFFD, so the
  // cut-off E2 82 gives two. The limit counts characters, not bytes: 3 foxes and 97 x make 100.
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
  // The bounds of 64-bit integers, and times of which two do not fit into a signed 32-bit number.
  struct {
    int64_t integer, time;
    double number;
  } values[] = {{INT64_MAX, 1709648589, 0.1}, {INT64_MIN, 0, -1e300}, {-1, 253402300799, 1e-7}, {0, 4102444800, 0}};

  auto connection = Connect();
  // The table and one column have a space in their names, which works only if the statements quote
  // them.
  const std::vector<SQLColumn> columns = {{"n", SQLColumn::Int, 4},       {"integer", SQLColumn::Int, 8},
                                          {"number", SQLColumn::Float},   {"a time", SQLColumn::Time},
                                          {"text", SQLColumn::Text, 100}, {"longtext", SQLColumn::Text, 20000}};
  connection->Run(MakeCreateTableStatement(ctx, connection->GetServer(), "all types", columns, true));
  auto loader = SQLTableLoader::New(ctx, *connection, "all types", columns);
  int n = 0;
  for (auto& text : texts) {
    // Eight texts share four values, so text 4 gets values[0] again. The loop that reads must
    // choose in the same way.
    auto& value = values[n % std::size(values)];
    loader->AddInt(n++);
    loader->AddInt(value.integer);
    loader->AddFloat(value.number);
    loader->AddTime(value.time);
    loader->AddText(text.given);
    loader->AddText(text.given);
  }
  // n is now 8, the number of a last row that is NULL in its other five columns. Values are added
  // in the order of the columns.
  loader->AddInt(n);
  for (int i = 0; i < 5; i++) loader->AddNull();
  loader->Finish();

  // Without an order the server may return rows in any sequence, and row n would not belong to
  // texts[n].
  auto rows = connection->Query("select * from " + connection->GetTableName("all types") + " order by n");
  EXPECT_EQ(rows->GetNumColumns(), 6u);
  EXPECT_EQ(rows->GetColumnName(3), "a time");
  for (n = 0; n < static_cast<int>(std::size(texts)); n++) {
    auto& value = values[n % std::size(values)];
    ASSERT_TRUE(rows->FetchNextRow());
    EXPECT_EQ(rows->GetInt(0), n);
    EXPECT_EQ(rows->GetInt(1), value.integer);
    EXPECT_EQ(rows->GetFloat(2), value.number);
    EXPECT_EQ(rows->GetTime(3), value.time);
    // Neither the empty text nor \N, which MySQL's load format uses for NULL, may turn into NULL.
    EXPECT_FALSE(rows->IsNull(4));
    EXPECT_EQ(rows->GetText(4), texts[n].stored);
    // The wider column keeps more of the long text than the 100 characters in stored, so only the
    // beginning is compared.
    EXPECT_THAT(rows->GetText(5), testing::StartsWith(texts[n].stored));
  }
  ASSERT_TRUE(rows->FetchNextRow());
  for (int column = 1; column < 6; column++) EXPECT_TRUE(rows->IsNull(column));
  EXPECT_FALSE(rows->FetchNextRow());
}
