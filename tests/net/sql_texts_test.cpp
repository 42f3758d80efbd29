/*
 * Checks the SQL and the load files meant for MySQL, Microsoft SQL Server and Oracle without
 * connecting to any of them. The fixture turns options of a test profile into an SQLServer; a fake
 * connection made from it keeps the statements and the content of the file that a statement
 * quotes. For Oracle a shell script takes the place of sqlldr and copies what it is given. Texts
 * compared with EXPECT_EQ must match to the byte, spaces and line ends included.
 */
#include <gmock/gmock.h>

#include <cstdlib>

#include "config/encrypted_values.h"
#include "net/sql/create_table.h"
#include "net/sql/sql_table_loader.h"
#include "support/error_of.h"
#include "support/shipped_data.h"
#include "support/test_context.h"
#include "support/test_profile.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// What servers that cannot run here would be told.
class SQLTextsTest : public testing::Test {
 protected:
  SQLTextsTest() {
    AddShippedData(ctx, "language/english/lang_messages", ctx.processState.currentLanguage);
    AddShippedData(ctx, "sql_keywords");
  }

  SQLServer GetServer(std::initializer_list<std::pair<std::string_view, std::string_view>> options) {
    Profile& profile = SetUpTestProfile(ctx, {});
    for (auto& [name, value] : options) {
      SetNodeString(profile.GetNode(), "database.options.server." + std::string(name), value);
    }
    return GetSQLServer(profile);
  }

  TestContext context;
  // Refers into context, which has to be declared first because members are initialised in order
  // of declaration.
  RunContext& ctx = context.ctx;
  ScratchDirectory directory;
};

// Remembers statements, and reads the file that one of them names, as a server would.
class FakeConnection : public SQLConnection {
 public:
  FakeConnection(const SQLServer& server) : SQLConnection(server) {}
  uint64_t Run(std::string_view text) override {
    statements.emplace_back(text);
    // Without a quote find() gives npos, and adding 1 wraps that to 0, so 0 means that no file is
    // named. The file is read at once because the loader has removed it by the time the test
    // looks.
    const size_t begin = text.find('\'') + 1;
    if (begin > 0) file = ReadTestFile(std::string(text.substr(begin, text.find('\'', begin) - begin)));
    return 2;
  }
  std::unique_ptr<SQLQueryResult> Query(std::string_view) override { return nullptr; }
  void BeginTransaction() override {}
  void Commit() override {}

  std::vector<std::string> statements;
  std::string file;
};

const std::vector<SQLColumn> columns = {{"loadorder", SQLColumn::Int, 8},
                                        {"a time", SQLColumn::Time},
                                        {"date", SQLColumn::Text, 9},
                                        {"size", SQLColumn::Float}};

// Gives one value per column, in the order of columns; no call ends a row. The time is 2024-03-05
// 14:23:09 in UTC. The first text holds the characters that separate columns and rows, which must
// arrive as spaces, and the second row tells an empty text from a null.
void AddTwoRows(SQLTableLoader& loader) {
  loader.AddInt(1);
  loader.AddTime(1709648589);
  loader.AddText("ä\tb\r\n");
  loader.AddFloat(0.5);
  loader.AddInt(2);
  loader.AddNull();
  loader.AddText("");
  loader.AddNull();
  loader.Finish();
}

}  // namespace

// One definition must fit all three servers. A text of 20000 characters is too long for a plain
// index, so MySQL indexes its first 190 characters and the others leave the index iu out. MySQL
// takes the indexes within the create statement, the others in a second one.
TEST_F(SQLTextsTest, EachServerHasItsTypesAndQuotes) {
  struct {
    SQLServerType type;
    std::vector<std::string> statements;
  } cases[] = {
      {SQLServerType::MySQL,
       {"create table `my table` (`_i` smallint, `size` double precision, `date` datetime, t text character set "
        "utf8mb4 "
        "collate utf8mb4_bin, u mediumtext character set utf8mb4 collate utf8mb4_bin, primary key (`_i`), "
        "index ix (`size`), index iu (u(190)))"}},
      {SQLServerType::MSSQL,
       {"create table \"my table\" (\"_i\" smallint, \"size\" double precision, \"date\" datetime, t nvarchar(4000), "
        "u nvarchar(max), primary key (\"_i\"))",
        "create index ix on \"my table\" (\"size\")"}},
      {SQLServerType::Oracle,
       {"create table \"my table\" (\"_i\" number(5), \"size\" double precision, \"date\" timestamp, t clob, u clob, "
        "primary key (\"_i\"))",
        "create index ix on \"my table\" (\"size\")"}},
  };
  for (auto& [type, statements] : cases) {
    // The keywords are in capitals and the columns in small letters, so the expected quotes also
    // show that case is ignored.
    FakeConnection connection({.type = type, .keywords = {"DATE", "SIZE"}});
    CreateTable(connection, "My Table",
                {{"_i", SQLColumn::Int, 2},
                 {"size", SQLColumn::Float},
                 {"date", SQLColumn::Time},
                 {"t", SQLColumn::Text, 2000},
                 {"u", SQLColumn::Text, 20000}},
                true, {{"ix", "size"}, {"iu", "u"}});
    EXPECT_EQ(connection.statements, statements);
  }
  EXPECT_EQ(SQLServer{}.QuoteName("a`; drop"), "`a``; drop`");
  // The backslash is an escape character in MySQL strings and has to be doubled there; for SQL
  // Server it is an ordinary character.
  EXPECT_EQ(QuoteText(SQLServerType::MySQL, "it's \\"), "'it''s \\\\'");
  EXPECT_EQ(QuoteText(SQLServerType::MSSQL, "it's \\"), "'it''s \\'");
}

TEST_F(SQLTextsTest, OptionsOfAProfileNameItsServer) {
  // The brackets keep the colons of the address apart from the one before the port.
  const SQLServer server =
      GetServer({{"type", "mysql"}, {"hostname", "[::1]:3307"}, {"password", EncryptText("hush")}, {"timeout", "5"}});
  EXPECT_EQ(server.host, "::1");
  EXPECT_EQ(server.port, 3307);
  EXPECT_EQ(server.password, "hush");
  EXPECT_EQ(server.database, "test") << "the name of the profile";
  EXPECT_EQ(server.timeout, 5u);

  auto errorOf = [&](auto... options) { return ErrorOf(ctx, [&] { GetServer({options...}); }); };
  using Option = std::pair<std::string_view, std::string_view>;
  EXPECT_THAT(errorOf(Option("type", "mysql")), HasSubstr("set database.options.server.hostname"));
  EXPECT_THAT(errorOf(Option("type", "odbc_oracle")), HasSubstr("set database.options.server.dsn"));
  EXPECT_THAT(errorOf(Option("type", "mysql"), Option("hostname", "a:b:c=d")), HasSubstr("'a:b:c=d'"));
  EXPECT_THAT(errorOf(Option("type", "odbc_mssql"), Option("dsn", "x"), Option("bulk_import_method", "bulk_insert")),
              HasSubstr("set database.options.server.load_data_directory"));
}

TEST_F(SQLTextsTest, MSSQLReadsRowsFromAFile) {
  FakeConnection connection(GetServer({{"type", "odbc_mssql"},
                                       {"dsn", "x"},
                                       {"bulk_import_method", "bulk_insert"},
                                       {"load_data_directory", directory.Path()}}));
  AddTwoRows(*SQLTableLoader::New(connection, "main_table", columns));
  EXPECT_THAT(connection.statements.at(1), AllOf(HasSubstr("bulk insert main_table from '" + directory.Path()),
                                                 HasSubstr("with (datafiletype = 'widechar', maxerrors = 0)")));
  // The file is in UTF-16. An empty text is written as one zero character, since an empty field
  // stands for null. That character is made by a constructor because a conversion from a literal
  // would stop at it.
  const std::u16string rows = u"1\t2024-03-05 14:23:09\tä b  \t0.5\r\n2\t\t" + std::u16string(1, u'\0') + u"\t\r\n";
  EXPECT_EQ(connection.file, std::string(reinterpret_cast<const char*>(rows.data()), 2 * rows.size()));
  EXPECT_EQ(directory.Count(), 0u);
}

TEST_F(SQLTextsTest, SqlldrGetsRowsAndPasswordInFiles) {
  // The script copies both files while they exist, and its last test sets the exit status: 0 until
  // a file named "broken" appears.
  directory.Write(
      "sqlldr",
      "#!/bin/sh\nD=" + directory.Path() +
          "\necho \"$NLS_LANG $*\" >$D/arguments; cp ${1#parfile=} $D/parameters; cp ${2#control=} $D/control\n"
          "[ ! -e $D/broken ]\n");
  ASSERT_EQ(std::system(("chmod +x " + directory.Path() + "sqlldr").c_str()), 0);
  // This has to be a copy, as setenv may change what getenv points to, and the old value is needed
  // at the end.
  const std::string path = getenv("PATH");
  setenv("PATH", (directory.Path() + ":" + path).c_str(), 1);
  FakeConnection connection(GetServer({{"type", "odbc_oracle"},
                                       {"dsn", "x"},
                                       {"username", "scott"},
                                       {"password", "hush"},
                                       {"bulk_import_method", "sqlldr"}}));
  auto load = [&] { AddTwoRows(*SQLTableLoader::New(connection, "main_table", columns)); };
  load();
  // A column of 9 characters becomes CHAR(36), 4 bytes for each. Here empty text and null look the
  // same.
  EXPECT_EQ(directory.Read("control"),
            "LOAD DATA\nCHARACTERSET AL32UTF8\nINFILE *\nAPPEND INTO TABLE main_table\nFIELDS TERMINATED BY X'09'\n"
            "TRAILING NULLCOLS\n  ( loadorder, \"a time\" TIMESTAMP \"YYYY-MM-DD HH24:MI:SS\", \"date\" CHAR(36), "
            "\"size\" )\n"
            "BEGINDATA\n1\t2024-03-05 14:23:09\tä b  \t0.5\n2\t\t\t\n");
  EXPECT_EQ(directory.Read("parameters"), "userid=scott/\"hush\"\n");
  EXPECT_THAT(directory.Read("arguments"), AllOf(HasSubstr("AMERICA.AL32UTF8 parfile="), Not(HasSubstr("hush"))));

  directory.Write("broken", "");
  EXPECT_THAT(ErrorOf(ctx, load), HasSubstr("Its log says why: "));
  // PATH belongs to the whole process, so later tests would search this folder too.
  setenv("PATH", path.c_str(), 1);
}
