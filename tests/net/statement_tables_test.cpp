/*
 * Checks which tables FindStatementTables reports as changed by a statement, in three dialects.
 * Its result has names that are changed directly, targets that may be names of parts of the
 * statement, and the tables that each part reads; the helper below joins these into one answer for
 * main_table. One list holds statements that must be recognised and the other similar ones that
 * must pass, so a change to the parsing has to satisfy both. The last tests cover whole databases
 * and comments that can be read in two ways.
 */
#include "net/sql/statement_tables.h"

#include <gmock/gmock.h>

#include "base/errors.h"

using testing::Contains;

namespace {

const SQLServerType mysql = SQLServerType::MySQL, mssql = SQLServerType::MSSQL, oracle = SQLServerType::Oracle;

// Whether it may change main_table or my-main_table_x, also by a part that reads one of them.
bool MayChangeMainTable(SQLServerType server, std::string_view statement) {
  const StatementTables tables = FindStatementTables(server, statement);
  // Names are compared as they are, so the result must have them in small letters, without quotes
  // and without the database: Test.`Main_Table` has to arrive as main_table.
  auto isMainTable = [](const std::string& name) { return name == "main_table" || name == "my-main_table_x"; };
  return std::ranges::any_of(tables.changed, isMainTable) ||
         std::ranges::any_of(tables.targets, [&](const std::string& target) {
           // With the target o, and main_table among what the part o reads, the answer is yes. A
           // target that is no part of the statement adds nothing here.
           auto part = tables.parts.find(target);
           return part != tables.parts.end() && std::ranges::any_of(part->second, isMainTable);
         });
}

}  // namespace

TEST(StatementTables, KnowsWhatChangesATable) {
  const struct {
    SQLServerType server;
    const char* statement;
  } cases[] = {
      {mysql, "delete from main_table"},
      {mysql, "DELETE QUICK FROM Test.`Main_Table` where page = 2"},
      {mysql, "delete m from main_table m join mine on mine.page = m.page"},
      {mysql, "delete from m using main_table as m join mine"},
      {mysql, "delete from main_table/**/where/**/1 = 1"},
      {mysql, "/* x */ truncate main_table"},
      {mysql, "-- x\ntruncate table main_table"},
      {mysql, "# x\ntruncate table main_table"},
      {mysql, "truncate /* select */ main_table"},
      {mysql, "truncate -- select \n main_table"},
      {mysql, "/*! truncate main_table */"},
      {mysql, "/*!50000truncate*/ main_table"},
      {mysql, "/*M!100100 truncate `my-main_table_x` */"},
      {mysql, "truncate /*!999999 select */ main_table"},
      {mysql, "insert /*!999999 ( */ into main_table values (1)"},
      {mysql, "delete from \"my-main_table_x\""},
      {mysql, "delete from `my-main_table_x`"},
      {mysql, "with o as (select page from mine) delete from main_table where page in (select page from o)"},
      {mysql, "insert into main_table select * from mine"},
      {mysql, "insert into main_table (page, hits) values (1, 2)"},
      {mysql, "replace main_table set page = 1"},
      {mysql, "load data infile 'x' into table main_table"},
      {mysql, "update mine, main_table set main_table.page = 1"},
      {mysql, "update (mine join main_table on mine.page = main_table.page) set hits = 1"},
      {mysql, "update mine set page = replace('select', 'a', 'b'); delete from main_table"},
      {mysql, "select 1; delete from main_table"},
      {mysql, "delete from mine where page = 'it\\'s select '; drop table main_table"},
      {mysql, "drop table if exists mine, test . main_table"},
      {mysql, "rename table main_table to mine"},
      {mysql, "create trigger t after insert on main_table for each row set @a = 1"},
      {mysql, "create procedure p() begin select 1; delete from main_table; end"},
      {mysql, "execute immediate 'truncate main_table'"},
      {mysql, "explain delete from main_table"},
      {mysql, "analyze delete from main_table"},
      {mssql, "select 1 delete from main_table"},
      {mssql, "select 1delete from main_table"},
      {mssql, "select 'show' delete from main_table"},
      {mssql, "select 1 /* a /* b */ select ' */ delete from [test].[dbo].[my-main_table_x] -- '"},
      {mssql, "delete from test..main_table"},
      {mssql, "select page from mine exec('truncate table main_table')"},
      {mssql, "with o (page) as (select page from main_table) delete top (5) from o"},
      {mssql, "delete o from (select page from main_table) as o"},
      {mssql, "update o set page = 1 from (select page from [main_table]) o"},
      {mssql, "merge into main_table using mine on 1 = 1 when matched then delete"},
      {oracle, "delete from \"my-main_table_x\""},
      {oracle, "begin select 1 into x from dual; delete from main_table; end;"},
  };
  for (const auto& [server, statement] : cases) EXPECT_TRUE(MayChangeMainTable(server, statement)) << statement;
}

// Here main_table is only read, or is the name of a column, or stands in a string or a comment. In
// the update of m, that name stands for mine, and the part o that reads main_table is joined but
// not changed.
TEST(StatementTables, LetsAllOthersRun) {
  const struct {
    SQLServerType server;
    const char* statement;
  } cases[] = {
      {mysql, "select * from main_table m join mine on mine.page = m.page group by page with rollup"},
      {mysql, "(select page from main_table) union (select page from main_table) order by page desc"},
      {mysql, "select /*!40001 sql_no_cache */ replace(page, 'a', 'b') from main_table for update"},
      {mysql, "SHOW CREATE TABLE main_table"},
      {mysql, "describe main_table"},
      {mysql, "explain select * from main_table"},
      {mysql, "insert into mine select * from main_table"},
      {mysql, "insert into mine (page, main_table) values ('delete from main_table', 1)"},
      {mysql, "insert into mine with o as (select page from main_table) select * from o"},
      {mysql, "create table mine (main_table int)"},
      {mysql, "create table mine as (select page, count(*) as n from main_table group by page)"},
      {mysql, "create or replace view mine as select * from main_table"},
      {mysql, "delete from mine where x in (select page from main_table) limit 5"},
      {mysql, "delete from mine where main_table = 1 or page = 'truncate main_table'"},
      {mysql,
       "update mine join (select page, count(*) as n from main_table group by page) c on c.page = mine.page "
       "set mine.n = c.n"},
      {mysql, "with o as (select * from main_table) select * from o"},
      {mysql, "truncate mine -- main_table"},
      {mysql, "truncate mine # main_table"},
      {mssql,
       "with o as (select page, count(*) n from main_table group by page) "
       "update m set n = o.n from mine m join o on o.page = m.page"},
      {mssql, "insert into mine with (tablock) select [page] from [test]..[main_table] with (nolock)"},
      {oracle,
       "merge into mine using (select * from main_table) s on (mine.page = s.page) "
       "when matched then update set mine.n = s.n when not matched then insert (page) values (s.page)"},
  };
  for (const auto& [server, statement] : cases) EXPECT_FALSE(MayChangeMainTable(server, statement)) << statement;
}

TEST(StatementTables, KnowsDatabases) {
  // Dropping a database takes its tables along without naming them, so the database is reported by
  // itself. One that only qualifies the name of a table is not.
  EXPECT_THAT(FindStatementTables(mysql, "drop database if exists `Test`").databases, Contains("test"));
  EXPECT_THAT(FindStatementTables(mysql, "create table test.mine select 1").databases, testing::IsEmpty());
}

// Whether the comment ends at the first "*/" depends on the version of the server.
TEST(StatementTables, RefusesCommentsThatItCannotTellFromStatements) {
  for (const char* statement :
       {"truncate /*!999999 ' */ main_table -- ' */", "truncate /*! # */ select \n main_table */"}) {
    EXPECT_THROW(FindStatementTables(mysql, statement), Error) << statement;
  }
}
