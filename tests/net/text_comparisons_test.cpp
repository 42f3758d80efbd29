/*
 * Checks that FindTextComparison names the column with numbers that a statement compares with a
 * text, and gives an empty string if there is none. Names may carry an alias, a database, quotes
 * or capitals, and must be traced to the right table.
 */
#include "net/sql/text_comparisons.h"

#include <gtest/gtest.h>

TEST(TextComparisons, AreFoundWhereAColumnHasNumbers) {
  // Only these two columns count as numbers. The page of pageitemnum is another column, so
  // comparing it with '/a' is no finding, even inside a query on main_table; but m.page in an
  // inner query still means the outer table.
  const TableColumns columns = {{"main_table", {"page", "host"}}};
  const struct {
    const char* statement;
    const char* column;
  } cases[] = {
      {"select count(*) from main_table where page = '/a'", "page"},
      {"select count(*) from main_table where '/a' <> main_table.page", "page"},
      {"select count(*) from test.`main_table` as m where hits > 5 and (m.Page in ('/a', '/b'))", "page"},
      {"select count(*) from mine, main_table m where m.host not like \"10.%\"", "host"},
      {"select sum(page = '/a') from main_table", "page"},
      {"select count(*) from main_table where lower(page) = '/a'", "page"},
      {"select 1 from mine where page in (select page from main_table where host = '200')", "host"},
      {"select 1 from mine union select 1 from main_table where page = '/a'", "page"},
      {"select 1 from main_table m where exists (select 1 from mine where m.page = '/a')", "page"},

      {"select count(*) from main_table where page = 5 and date_time >= '2024-03-01'", ""},
      {"select count(*) from main_table m join pageitemnum i on i.itemnum = m.page where i.page = '/a'", ""},
      {"select count(*) from main_table where page in (select itemnum from pageitemnum where page = '/a')", ""},
      {"select 1 from main_table union select 1 from pageitemnum where page = '/a'", ""},
      {"select '/a', page from main_table order by page desc limit 5", ""},
      {"select 1)) from main_table", ""},
  };
  for (const auto& [statement, column] : cases) {
    EXPECT_EQ(FindTextComparison(SQLServerType::MySQL, statement, columns), column) << statement;
  }
}
