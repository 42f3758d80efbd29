/*
 * Feeds KSQL statements to the parser and checks what comes out. Each pair in the table holds two
 * spellings of one statement; both are parsed and the resulting queries compared, so no expected
 * structure is written out by hand. Mistakes are compared with the whole error text, including the
 * place that it points to. The last test is about size: long conditions have to be read and deeply
 * nested ones refused.
 */
#include "engine/sql/ksql_query.h"

#include <gmock/gmock.h>

#include <sstream>

#include "support/error_of.h"

using testing::HasSubstr;

namespace {

struct KSQLQueryTest : testing::Test {
  std::string ErrorOf(const std::string& text) {
    // The leading :: is needed, since the plain name would find this member, which takes a text
    // and no function. Parsing happens in the constructor, so making the query is enough to get
    // its error.
    return ::ErrorOf([&] { KSQLQuery query(text); });
  }
};

// Both spellings are real KSQL and have to parse; the second one is not an output of the parser.
struct Statement {
  const char* text;
  const char* plain;  // the same, as it is understood
};

// The second spelling settles what the first leaves open. A datetime column equals an int one, !=
// equals <>, "order by" without a direction ascends, and "limit 5" means "LIMIT 1, 5", as rows are
// counted from 1. Names lose their capitals even in double quotes, and behind a dot a keyword such
// as Group is a name without any quotes.
constexpr Statement statements[] = {
    // Tables and indices
    {"use Bob's \"best\" site", "use bob's \"best\" site"},
    {"create table mine (loadorder int, date_time datetime, page int32, \"user\" int16, bytes int64, time_taken double "
     "precision, visitors set)",
     "CREATE TABLE mine (loadorder int, date_time int, page int32, user int16, bytes int64, time_taken float, visitors "
     "set)"},
    {"create temporary table My_Table ( id int auto_increment ,\n\tSize float )",
     "CREATE TEMPORARY TABLE my_table (id int auto_increment, size float)"},
    {"create unique index by_page on mine (page)", "CREATE UNIQUE INDEX by_page ON mine (page)"},
    {"create index by_user on mine (\"left\")", "CREATE INDEX by_user ON mine ( \"LEFT\" )"},
    {"drop index by_user on mine", "DROP INDEX by_user ON mine"},
    {"drop table \"my-site_main_table\"", "DROP TABLE \"my-site_main_table\""},
    {"show tables like 'xref*'", "SHOW TABLES LIKE xref*"},

    // Selections
    {"create table hours (page int, hits int, visitors set) select p.superitem page, sum(x.hits) as hits, "
     "set(x.visitors) from main_table x inner join pagesubitem p on p.subitem = x.page and page != 1 group by "
     "p.superitem",
     "CREATE TABLE hours (page int, hits int, visitors set) SELECT p.superitem AS page, SUM(x.hits) AS hits, "
     "SET(x.visitors) FROM main_table AS x join pagesubitem p on p.subitem = x.page and page <> 1 GROUP BY "
     "p.superitem"},
    {"insert into mine  select page, hits, -5 from xref1 order by page, hits desc",
     "INSERT INTO mine SELECT page, hits, -5 FROM xref1 ORDER BY page ASC, hits DESC"},
    {"delete from mine m left join users u on m.user = u.user where u.user is not null",
     "DELETE FROM mine m left join users u on m.user = u.user WHERE not (u.user IS NULL)"},
    {"select x.\"date\", x.bytes from main_table x where (x.date_time  >= '2010-03-01 12:00:00') LIMIT 11,10",
     "SELECT x.date, x.bytes FROM main_table x WHERE x.date_time >= '2010-03-01 12:00:00' LIMIT 11, 10"},
    {"select *  from t limit 5", "SELECT * FROM t  LIMIT 1, 5"},

    // "and" binds before "or", and "not" before both.
    {"delete from t where a=1 or b=2 and c=3", "DELETE FROM t  WHERE a = 1 OR (b = 2 AND c = 3)"},
    {"delete from t where a=1 and b=2 or c=3 and d=4", "DELETE FROM t  WHERE (a = 1 AND b = 2) OR (c = 3 AND d = 4)"},
    {"delete from t where not a = 1 and !(b is null) or not (true)",
     "DELETE FROM t  WHERE  (NOT (a = 1) AND b IS NOT NULL) OR NOT true"},

    // Names and texts of all kinds
    {"SELECT \"Order\", x.Group as \"Select\", 7 as seven FROM \"From\" X WHERE \"not\" != x.\"a.b \"\"c\"\"\"",
     "SELECT \"order\", x.\"group\" AS \"select\", 7 AS seven FROM \"from\" x WHERE \"not\" != x.\"a.b \"\"c\"\"\""},
    {"select a from t where p = \"/a\" or p != \"404\"", "SELECT a FROM t WHERE p = '/a' OR p != '404'"},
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
    // The query keeps its own text, which differs between the spellings. It is made equal here so
    // that the parsed parts alone decide, and that is why plain is not const.
    plain.queryText = query.queryText;
    EXPECT_TRUE(plain == query);
  }
}

TEST_F(KSQLQueryTest, NamesThePlaceOfAMistake) {
  // Places count from 1, and brackets mark the offending word. In "select a fro t" the word fro
  // passes as another name for a, so the parser stumbles over t, the 14th character; "having b" is
  // reported at b for the same reason. Line breaks become spaces in the excerpt, and a long rest
  // is cut off 40 characters behind the marked word. If the text ends too early, there is no word
  // to mark and the message says "at the end of".
  struct Case {
    const char* text;
    const char* error;
  } cases[] = {
      {"", "Unknown KSQL query type:  (write SELECT, CREATE, INSERT, DELETE, DROP or SHOW) at the end of: "},
      {"select a fro t", "Error parsing KSQL query; expected 'from'; found 't' at character 14: select a fro [t]"},
      {"select a", "Error parsing KSQL query; expected 'from'; found '' at the end of: select a"},
      {"select a, from t",
       "Error parsing KSQL query; expected a name; found 'from' at character 11: select a, [from] t"},
      {"select distinct a from t",
       "KSQL: DISTINCT is supported only with COUNT() (write GROUP BY for distinct rows) at character 8: select "
       "[distinct] a from t"},
      {"select min(*) from t",
       "KSQL does not support * within aggregation operators (e.g., MIN(*)) at character 12: "
       "select min([*]) from t"},
      {"select a from t having b",
       "Error parsing KSQL query; expected JOIN, WHERE, GROUP BY, ORDER BY or LIMIT, in this order; found 'b' at "
       "character 24: select a from t having [b]"},
      {"select a from t full join u on a = b",
       "KSQL has no RIGHT or FULL JOIN (write LEFT JOIN, with the tables the other way round) at character 17: select "
       "a from t [full] join u on a = b"},
      {"select a from t order by sum(b)",
       "KSQL knows functions only behind SELECT (AS gives their results a name) at character 29: select a from t order "
       "by sum[(]b)"},
      {"select a from t where b = ",
       "Error parsing KSQL query; expected a column, a number or a text in single quotes; found '' at the end of: "
       "select a from t where b = "},
      {"select a from t where b in (1, 2)",
       "Error parsing KSQL query; expected a comparison (=, !=, <, <=, >, >= or 'is null'); found 'in' at character "
       "25: "
       "select a from t where b [in] (1, 2)"},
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
       "Invalid LIMIT; start of range must be > 0 (the first row has the number 1) at character 23: select a from t "
       "limit [0]"},
      {"create table t (a varchar(20))",
       "Unsupported field type in CREATE TABLE field list: 'varchar' (write int, int8, int16, int64, float or set; for "
       "texts write CREATE TABLE ... SELECT) at character 19: "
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
  // The whole message has to match, so a new wording in the parser needs a change here too.
  for (const Case& test : cases) EXPECT_EQ(ErrorOf(test.text), test.error) << test.text;
}

TEST_F(KSQLQueryTest, ReadsLongConditionsAndRefusesDeepOnes) {
  std::string list = "a = 0";
  for (int i = 1; i < 50'000; i++) list += " or a = " + std::to_string(i);
  // The first comparison and the 49,999 added ones lie side by side in one list. If each "or"
  // nested the rest one level deeper, this statement would be as deep as those refused below.
  EXPECT_EQ(KSQLQuery("select a from t where " + list).whereCondition.parts.size(), 50'000u);

  // Both beginnings used below open one parenthesis, so as many closing ones as depth says balance
  // them, and the depth remains the only reason for an error.
  auto nest = [](int depth, const char* begin) {
    std::string text;
    for (int i = 0; i < depth; i++) text += begin;
    return "select a from t where " + text + "a = 1" + std::string(depth, ')');
  };
  // The limit must not fall below this; where it lies between 499 and 50,000 is left open.
  EXPECT_EQ(ErrorOf(nest(499, "(")), "no error");
  EXPECT_THAT(ErrorOf(nest(50'000, "(")), HasSubstr("nested too deeply"));
  // Levels opened behind "not" have to count as well.
  EXPECT_THAT(ErrorOf(nest(50'000, "not (")), HasSubstr("nested too deeply"));
}

}  // namespace
