#include "engine/sql/ksql_query.h"

#include <gmock/gmock.h>

#include <sstream>

#include "support/error_of.h"

using testing::HasSubstr;

namespace {

struct KSQLQueryTest : testing::Test {
  std::string ErrorOf(const std::string& text) {
    return ::ErrorOf([&] { KSQLQuery query(text); });
  }
};

struct Statement {
  const char* text;
  const char* plain;  // the same, as it is understood
};

// What the database, the sessions and the reports say to the internal engine, and what people may write.
constexpr Statement statements[] = {
    // Tables and indices
    {"use Bob's \"best\" site", "use bob's \"best\" site"},
    {"create table main_table (loadorder int, date_time datetime, bottomleveldate int, page int32, \"user\" int16, "
     "bytes int64, time_taken double precision, visitors set)",
     "CREATE TABLE main_table (loadorder int, date_time int, bottomleveldate int, page int32, user int16, bytes int64, "
     "time_taken float, visitors set)"},
    {"create temporary table My_Table ( id int auto_increment ,\n\tSize float )",
     "CREATE TEMPORARY TABLE my_table (id int auto_increment, size float)"},
    {"create unique index loadorder on sessions_join (loadorder)",
     "CREATE UNIQUE INDEX loadorder ON sessions_join (loadorder)"},
    {"create index x3_5xbx3_7xb on x3l0_0ux3 (\"left\", page)", "CREATE INDEX x3_5xbx3_7xb ON x3l0_0ux3 (\"left\")"},
    {"drop index sui5 on pagesubitem", "DROP INDEX sui5 ON pagesubitem"},
    {"drop table \"my-site_main_table\"", "DROP TABLE \"my-site_main_table\""},
    {"show tables like 'xref*'", "SHOW TABLES LIKE 'xref*'"},
    {"show tables like xref*", "SHOW TABLES LIKE 'xref*'"},

    // Cross-reference tables and hierarchies
    {"create temporary table x3l0_0ux3 (page int, \"user\" int, hits int, visitors set) select x.page, x.\"user\", "
     "sum(x.hits) as hits, set(x.visitors) as visitors from main_table x left join sessions_join s on s.loadorder = "
     "x.loadorder where x.loadorder >= 1 and x.loadorder <= 5000 group by x.page, x.\"user\"",
     "CREATE TEMPORARY TABLE x3l0_0ux3 (page int, user int, hits int, visitors set) SELECT x.page, x.user, SUM(x.hits) "
     "AS hits, SET(x.visitors) AS visitors FROM main_table x left join sessions_join s on s.loadorder = x.loadorder "
     "WHERE x.loadorder >= 1 AND x.loadorder <= 5000 GROUP BY x.page, x.user"},
    {"select count(*) from x3l0_0 where page != 1", "SELECT COUNT(*) FROM x3l0_0  WHERE page != 1"},
    {"create table x3l1_0 (page int, hits int, visitors int) select p.superitem page, sum(x.hits) as hits, "
     "count(distinct x.visitors) from x3l0_0 x inner join pagesubitem p on p.subitem = x.page and page != 1 group by "
     "p.superitem",
     "CREATE TABLE x3l1_0 (page int, hits int, visitors int) SELECT p.superitem AS page, SUM(x.hits) AS hits, "
     "SET(x.visitors) FROM x3l0_0 x inner join pagesubitem p on p.subitem = x.page and page != 1 GROUP BY p.superitem"},
    {"insert into xref3  select page, sum(hits) as hits, visitors from x3l0_0 group by page",
     "INSERT INTO xref3 SELECT page, SUM(hits) AS hits, visitors FROM x3l0_0  GROUP BY page"},
    {"select x.bottomleveldate, count(x.bottomleveldate) from main_table x inner join bottomleveldatebottomlevelitem b "
     "on x.bottomleveldate = b.bottomlevelitem group by x.bottomleveldate",
     "SELECT x.bottomleveldate, COUNT(x.bottomleveldate) FROM main_table x inner join bottomleveldatebottomlevelitem b "
     "on x.bottomleveldate = b.bottomlevelitem GROUP BY x.bottomleveldate"},

    // Sessions
    {"create table session_events_update (loadorder int, ssession_date_time datetime) select x.loadorder as loadorder, "
     "x.date_time as ssession_date_time from main_table  x where page_views = 1 and (loadorder >= 1) and (x.loadorder "
     "<= 18446744073709551615)",
     "CREATE TABLE session_events_update (loadorder int, ssession_date_time int) SELECT x.loadorder AS loadorder, "
     "x.date_time AS ssession_date_time FROM main_table x WHERE page_views = 1 AND loadorder >= 1 AND x.loadorder <= "
     "18446744073709551615"},
    {"delete from sessions s left join session_users u on s.ssession_user = u.ssession_user where !(u.ssession_user is "
     "null)",
     "DELETE FROM sessions s left join session_users u on s.ssession_user = u.ssession_user WHERE  NOT "
     "(u.ssession_user "
     "IS NULL)"},
    {"select loadorder, ssession_date_time from session_events_update order by ssession_user, ssession_date_time",
     "SELECT loadorder, ssession_date_time FROM session_events_update  ORDER BY ssession_user, ssession_date_time"},

    // Reports
    {"select rows_0_812x.row_itemnum as page, sum(x.hits) as hits from xref3 x left join rows_0_812x on "
     "rows_0_812x.bottomlevel_itemnum = x.page  left join filtertmp_812_0 on x.\"user\" = filtertmp_812_0.itemnum "
     "where "
     "((not (filtertmp_812_0.itemnum IS NULL) AND (x.bytes  >  \"1000\")) OR (x.time_taken  <=  '-0.5')) and not "
     "(rows_0_812x.bottomlevel_itemnum IS NULL) and x.server = 1 group by rows_0_812x.row_itemnum",
     "SELECT rows_0_812x.row_itemnum AS page, SUM(x.hits) AS hits FROM xref3 x left join rows_0_812x  on "
     "rows_0_812x.bottomlevel_itemnum = x.page left join filtertmp_812_0  on x.user = filtertmp_812_0.itemnum WHERE "
     "(( NOT (filtertmp_812_0.itemnum IS NULL) AND x.bytes > '1000') OR x.time_taken <= '-0.5') AND  NOT "
     "(rows_0_812x.bottomlevel_itemnum IS NULL) AND x.server = 1 GROUP BY rows_0_812x.row_itemnum"},
    {"select x.\"date\", x.bytes from main_table x right join sessions_join s on s.loadorder = x.loadorder left join "
     "sctmp812 sc on s.ssession_id = sc.ssession_id where (x.date_time  >= '2010-03-01 12:00:00') and x.loadorder = "
     "s.loadorder LIMIT 11,10",
     "SELECT x.date, x.bytes FROM main_table x inner join sessions_join s on s.loadorder = x.loadorder left join "
     "sctmp812 sc on s.ssession_id = sc.ssession_id WHERE x.date_time >= '2010-03-01 12:00:00' AND x.loadorder = "
     "s.loadorder LIMIT 11, 10"},
    {"select sum(*) from t where (1=0)", "SELECT SUM(*) FROM t  WHERE 1 = 0"},
    {"select *  from t limit 5", "SELECT * FROM t  LIMIT 1, 5"},

    // And and or bind equally and group to the right.
    {"delete from t where a=1 or b=2 and c=3", "DELETE FROM t  WHERE a = 1 OR (b = 2 AND c = 3)"},
    {"delete from t where (a=1 or b=2) and c=3 and d=4", "DELETE FROM t  WHERE (a = 1 OR b = 2) AND c = 3 AND d = 4"},
    {"delete from t where ((a=1 or b=2) or c=3) or (d=4 or e=5)",
     "DELETE FROM t  WHERE a = 1 OR b = 2 OR c = 3 OR (d = 4 OR e = 5)"},
    {"delete from t where not a = 1 and ! not b is null or not (true)",
     "DELETE FROM t  WHERE  NOT (a = 1) AND (b IS NULL OR  NOT (true))"},

    // Names and texts of all kinds
    {"SELECT \"Order\", x.Group as \"Select\", 7 as seven FROM \"From\" X WHERE \"not\" != x.\"a.b \"\"c\"\"\"",
     "SELECT \"order\", x.\"group\" AS \"select\", 7 AS seven FROM \"from\" x WHERE \"not\" != x.\"a.b \"\"c\"\"\""},
    {"select a from t where p = 'It''s C:\\Dir\\' or p = '{=write_file(''x'',''y'')=}' or p = '$volatile.x, "
     "\"\xff\xc3'",
     "SELECT a FROM t  WHERE p = 'It''s C:\\Dir\\' OR p = '{=write_file(''x'',''y'')=}' OR p = '$volatile.x, "
     "\"\xff\xc3'"},
    {"select x.gr\xc3\xb6\xc3\x9f"
     "e from %main_table x order by x.gr\xc3\xb6\xc3\x9f"
     "e desc itemnum, b itemnum",
     "SELECT x.gr\xc3\xb6\xc3\x9f"
     "e FROM %main_table x ORDER BY x.gr\xc3\xb6\xc3\x9f"
     "e DESC ITEMNUM, b ITEMNUM"},
};

TEST_F(KSQLQueryTest, UnderstandsAllWaysOfWriting) {
  for (const Statement& statement : statements) {
    SCOPED_TRACE(statement.text);
    const KSQLQuery query(statement.text);
    KSQLQuery plain(statement.plain);
    plain.queryText = query.queryText;
    EXPECT_TRUE(plain == query);
  }
}

TEST_F(KSQLQueryTest, NamesThePlaceOfAMistake) {
  struct Case {
    const char* text;
    const char* error;
  } cases[] = {
      {"", "Unknown KSQL query type:  at the end of: "},
      {"update t set a = 1", "Unknown KSQL query type: update at character 1: [update] t set a = 1"},
      {"select a fro t", "Error parsing KSQL query; expected 'from'; found 't' at character 14: select a fro [t]"},
      {"select a", "Error parsing KSQL query; expected 'from'; found '' at the end of: select a"},
      {"select a, from t",
       "Error parsing KSQL query; expected a name; found 'from' at character 11: select a, [from] t"},
      {"select distinct a from t",
       "KSQL: DISTINCT is supported only with COUNT() at character 8: select [distinct] a from t"},
      {"select min(*) from t",
       "KSQL does not support * within aggregation operators (e.g., MIN(*)) at character 12: "
       "select min([*]) from t"},
      {"select a from t;", "Unexpected text at end of KSQL query: ';' at character 16: select a from t[;]"},
      {"select a from t where b = -5",
       "Error parsing KSQL query; expected a column or value; found '-' at character 27: "
       "select a from t where b = [-]5"},
      {"select a from t where b",
       "Error parsing KSQL query; expected a comparison; found '' at the end of: select a from "
       "t where b"},
      {"select a from t where b is not null",
       "Error parsing KSQL query; expected 'null'; found 'not' at character 28: "
       "select a from t where b is [not] null"},
      {"select a from t where (b = 'x",
       "Error parsing KSQL query; missing closing ' at character 28: "
       "select a from t where (b = ['x]"},
      {"select a from t where (b = 1\n order by a",
       "Error parsing KSQL query; expected ')'; found 'order' at character "
       "31: select a from t where (b = 1  [order] by a"},
      {"select a from t x join u on x.a > u.b where a_rather_long_name_of_a_column = 1",
       "KSQL: The only supported syntaxes for JOIN ... ON clauses are 'x = y' or 'x = y and E' where E is conditional "
       "expression at character 29: select a from t x join u on [x].a > u.b where a_rather_long_name_of_a_c"},
      {"select a from t limit 0",
       "Invalid LIMIT; start of range must be > 0 at character 23: select a from t limit [0]"},
      {"create table t (a varchar(20))",
       "Unsupported field type in CREATE TABLE field list: 'varchar' at character 19: "
       "create table t (a [varchar](20))"},
      {"create table t",
       "Error parsing KSQL query; expected the columns of the table; found '' at the end of: create table t"},
      {"create table t (a int, \"A\" float)",
       "The column 'A' stands twice in the CREATE TABLE field list at character 24: create table t (a int, [\"A\"] "
       "float)"},
      {"delete from t", "Error parsing KSQL query; expected 'where'; found '' at the end of: delete from t"},
      {"delete from t where a = 1 b = 2",
       "Unexpected text at end of KSQL query: 'b' at character 27: delete from t where "
       "a = 1 [b] = 2"},
  };
  for (const Case& test : cases) EXPECT_EQ(ErrorOf(test.text), test.error) << test.text;
}

// A filter of a report comes with parentheses around each of its parts.
TEST_F(KSQLQueryTest, ReadsLongConditionsAndRefusesDeepOnes) {
  constexpr int count = 50'000;
  std::string flat = "a = 0", nested = "a = 0", alternating = "a = 0";
  for (int i = 1; i < count; i++) {
    std::string part = "a = " + std::to_string(i);
    flat += " or " + part;
    nested += " or " + part + ")";
    alternating += (i % 2 ? " or " : " and ") + part;
  }
  KSQLQuery query("select a from t where " + flat);
  EXPECT_EQ(query.whereCondition.parts.size(), size_t{count});
  KSQLQuery fromNested("select a from t where " + std::string(count - 1, '(') + nested);
  EXPECT_TRUE(fromNested.whereCondition == query.whereCondition);

  std::string depths[] = {alternating, std::string(count, '(') + "a = 1", "",
                          std::string(count, '(') + "a = 1" + std::string(count, ')')};
  for (int i = 0; i < count; i++) depths[2] += "not (";
  depths[2] += "a = 1" + std::string(count, ')');
  EXPECT_THAT(ErrorOf("select a from t where " + depths[0]), HasSubstr("nested too deeply"));
  EXPECT_THAT(ErrorOf("select a from t where " + depths[1]), HasSubstr("expected ')'"));
  EXPECT_THAT(ErrorOf("select a from t where " + depths[2]), HasSubstr("nested too deeply"));
  EXPECT_EQ(ErrorOf("select a from t where " + depths[3]), "no error");
}

}  // namespace
