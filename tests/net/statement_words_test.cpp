/*
 * Checks that IsQuestion accepts a text only if it is one statement that reads and does nothing
 * else. A semicolon may end it if just spaces or comments follow. Empty texts, lone brackets and
 * strings are no questions, nor is a select that writes a file.
 */
#include "net/sql/statement_words.h"

#include <gtest/gtest.h>

TEST(StatementWords, TellQuestionsFromOtherStatements) {
  const SQLServerType mysql = SQLServerType::MySQL, mssql = SQLServerType::MSSQL, oracle = SQLServerType::Oracle;
  // MySQL needs a space after "--" for a comment, so "--1" does not hide a line. In SQL Server
  // "select 1 commit truncate" is three statements without any semicolon.
  const struct {
    SQLServerType server;
    const char* statement;
    bool isQuestion;
  } cases[] = {
      {mysql, " (select page from mine) union (select ';' from `a;b`) ; ", true},
      {mysql, "-- the pages\nWITH o AS (select page from mine) select * from o # ;\n", true},
      {mysql, "show create table main_table", true},
      {mssql, "explain select [set] from mine where page = 'commit' /* /* */ exec */", true},
      {mysql, "", false},
      {mysql, "((", false},
      {mysql, "'select'", false},
      {mysql, "begin not atomic commit; truncate main_table; end", false},
      {mysql, "/*!999999 select */ truncate main_table", false},
      {mysql, "/*M!999999 select */ truncate main_table", false},
      {mysql, "select 1 /*!999999 ' */ into outfile '/tmp/x' -- '", false},
      {mysql, "--1\nselect 1", false},
      {mysql, "select 1; truncate main_table", false},
      {mysql, "select page into outfile '/tmp/x' from mine", false},
      {mssql, "select 1 commit truncate table main_table", false},
      {mssql, "select 1exec('truncate table main_table')", false},
      {oracle, "with function f return number is begin execute immediate 'truncate table t'; end; select f from dual",
       false},
  };
  for (const auto& [server, statement, isQuestion] : cases) {
    EXPECT_EQ(IsQuestion(server, statement), isQuestion) << statement;
  }
}
