/*
 * Runs KSQL conditions against tables and compares the numbers of the matching rows. A condition
 * is written as text, parsed as part of a query and given to a RowFilter, which hands out rows
 * until none are left. Two tests also check EstimateMatchCount, the number of rows that the filter
 * expects to look at, which shows whether it could leave rows out beforehand. Such shortcuts must
 * not change the matches.
 */
#include "engine/sql/row_filter.h"

#include <gmock/gmock.h>

#include "engine/sql/ksql_query.h"
#include "engine/sql/ksql_tables.h"
#include "engine/table_fixture.h"
#include "engine/tables/table_cells.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using Rows = std::vector<rownum_t>;

struct RowFilterTest : TableFixture {
  // NextRows returns a reference to a batch of rows, and an empty batch means the end. The rows
  // are copied before the next call.
  Rows All(RowFilter& filter) {
    Rows matches;
    for (const Rows* rows = &filter.NextRows(); !rows->empty(); rows = &filter.NextRows())
      matches.insert(matches.end(), rows->begin(), rows->end());
    return matches;
  }
  Rows Match(Table& table, const KSQLCondition& condition) {
    RowFilter filter(condition, table);
    return All(filter);
  }
  // The parser takes whole statements, so the condition gets a query around it. The rows come from
  // the table passed in, whatever the query names.
  Rows Match(Table& table, const std::string& condition) {
    return Match(table, KSQLQuery("select a from t where " + condition).whereCondition);
  }

  // Four rows; the last one holds nothing.
  std::unique_ptr<Table> MakeTable() {
    auto table = NewTable({{"n", "int"},
                           {"big", "int64"},
                           {"f", "float"},
                           {"page", "database_itemnum"},
                           {"own", "custom_itemnum"},
                           {"visitors", "set"}});
    // 5,000,000,000 needs more than 32 bits. 1267444800 is 2010-03-01 12:00:00 UTC in seconds
    // since 1970, which the conditions with dates look for.
    const int64_t numbers[][2] = {{0, 5'000'000'000}, {-5, 7}, {1267444800, -1}, {nullInt, nullInt}};
    const double floats[] = {0.5, 3.9, -3'000'000'000.5, nullFloat};
    const char* texts[] = {"/It's", "{=$x=}\\\"", "/a\xff"};
    for (int row = 0; row < 4; row++) {
      table->SetIntCell(row, 0, numbers[row][0]);
      table->SetIntCell(row, 1, numbers[row][1]);
      table->SetFloatCell(row, 2, floats[row]);
      for (colnum_t col : {3, 4}) {
        if (row == 3) {
          // Nothing is nullInt in the page column but 0 in the own one, and "is null" has to find
          // both.
          table->SetIntCell(row, col, col == 3 ? nullInt : 0);
        } else {
          table->SetCellText(row, col, texts[row]);
        }
      }
      // The number of visitors equals the number of the row, so "visitors >= 2" finds the rows 2
      // and 3.
      for (int visitor = 0; visitor < row; visitor++) table->AddSetValue(row, 5, 10 + visitor);
    }
    table->Close();
    return OpenKSQLTable(*database, "t", "x");
  }
};

TEST_F(RowFilterTest, ComparesAllKindsOfCells) {
  auto table = MakeTable();
  // Row 3 is missing even from "not (n = 0)", as a null fails a comparison and its opposite alike.
  // 3.9 is not cut to 3, so "f = 3" finds nothing. 18446744073709551615 must not turn into -1, or
  // "big <=" would find row 2 alone. "1=1" looks at no column and so takes in row 3.
  struct Case {
    const char* condition;
    Rows rows;
  } cases[] = {
      // Nulls match nothing.
      {"n >= '-5'", {0, 1, 2}},
      {"x.N < 1", {0, 1}},
      {"5 > t.n", {0, 1}},
      {"n != 7", {0, 1, 2}},
      {"not (n = 7 or n = 0)", {1, 2}},
      {"n = 2147483647", {}},
      {"n is null", {3}},
      {"not (n = 0)", {1, 2}},
      {"not (n is null or n < 0)", {0, 2}},
      {"n > 0.5", {2}},
      {"n = '2010-03-01 12:00:00'", {2}},
      {"n < '2010-03-01 12:00:01' and n > 0", {2}},
      {"n = '01/Mar/2010 12:00:00'", {2}},
      {"big > 4294967296", {0}},
      {"big <= 18446744073709551615", {0, 1, 2}},
      {"f = 3", {}},
      {"f > 3", {1}},
      {"f > 0.4", {0, 1}},
      {"f <= '-3000000000'", {2}},
      {"f is null", {3}},
      {"f < big", {0, 1, 2}},
      {"n < big", {0, 1}},
      {"page = '/It''s'", {0}},
      {"page = '{=$x=}\\\"' or own = '/a\xff'", {1, 2}},
      {"page = 3", {1}},
      {"page = 'nowhere'", {}},
      {"page != 'nowhere'", {0, 1, 2}},
      {"own != 'nowhere'", {0, 1, 2}},
      {"own = ''", {}},
      {"own is null", {3}},
      {"page = 0", {}},
      {"visitors >= 2", {2, 3}},
      {"n = 0 or n = '-5' or f = 3.9 or n = 9000000000000", {0, 1}},
      {"((n = 0 or n is null) and not (page is null)) or 1=0", {0}},
      {"1=1 and 0.5 < 1", {0, 1, 2, 3}},
      {"not true", {}},
  };
  for (const Case& test : cases) {
    EXPECT_EQ(Match(*table, test.condition), test.rows) << test.condition;
  }
  EXPECT_EQ(database->GetItems(0).GetNumItems(), 4u);  // looking for an item does not add it

  EXPECT_THAT(ErrorOf([&] { Match(*table, "x.m = 1"); }), HasSubstr("There is no x.m in the table t, which has: "));
  EXPECT_THAT(ErrorOf([&] { Match(*table, "n = 'abc'"); }), HasSubstr("ERROR_KSQL_NOT_A_NUMBER"));
  EXPECT_THAT(ErrorOf([&] { Match(*table, "n = '2010-13-01 12:00:00'"); }), HasSubstr("ERROR_KSQL_NOT_A_NUMBER"));
  EXPECT_THAT(ErrorOf([&] { Match(*table, "'page' = '/a'"); }), HasSubstr("ERROR_KSQL_NO_COLUMN"));
  EXPECT_THAT(ErrorOf([&] { Match(*table, "page > '404'"); }), HasSubstr("ERROR_KSQL_ITEMS_HAVE_NO_ORDER"));
  EXPECT_THAT(ErrorOf([&] { Match(*table, "page = 404"); }), HasSubstr("ERROR_KSQL_TEXT_WITHOUT_QUOTES"));
  EXPECT_THAT(ErrorOf([&] { Match(*table, "page = big"); }), HasSubstr("ERROR_KSQL_OTHER_TEXTS"));
}

// Texts have numbers, which scripts use. A text that is a number itself must not be taken for another one's.
TEST_F(RowFilterTest, TakesNoTextForTheNumberOfAnother) {
  // Both tables get the same rows, so different answers come from their names alone.
  for (const char* name : {"t", "xref0"}) {
    auto table =
        NewTable({{"page", "database_itemnum"}, {"own", "custom_itemnum"}, {"hour_of_day", "database_itemnum"}}, name);
    for (const char* text : {"0", "1", "2", "3"}) {
      const rownum_t row = table->GetNumRows();
      table->SetCellText(row, 0, text);
      table->SetCellText(row, 1, text);
      table->SetCellText(row, 2, "23");
    }
    table->SetIntCell(4, 0, 1);  // in tables of totals this stands for all
    table->Close();
  }
  auto table = OpenKSQLTable(*database, "t", "t"), totals = OpenKSQLTable(*database, "xref0", "x");
  // These numbers are also texts that were stored above, so they could mean either. A leading zero
  // or swapped sides make no difference.
  for (const char* condition : {"page = 3", "page != 1", "03 = page", "own = 2", "page = 0", "hour_of_day = 2"}) {
    EXPECT_THAT(ErrorOf([&] { Match(*table, condition); }), HasSubstr("ERROR_KSQL_TEXT_WITHOUT_QUOTES")) << condition;
  }
  // No text reads "4", so 4 can only be a number here; it belongs to the text "2" in row 2.
  EXPECT_EQ(Match(*table, "page = '3' or page = 4"), Rows({2, 3}));
  // Accepted although there is a text "1", and it finds the row that was set to the number 1, not
  // the one with the text.
  EXPECT_EQ(Match(*totals, "page = 1"), Rows({4}));
  EXPECT_THAT(ErrorOf([&] { Match(*totals, "page = 2"); }), HasSubstr("ERROR_KSQL_TEXT_WITHOUT_QUOTES"));
}

// Indices only leave out rows that cannot match.
TEST_F(RowFilterTest, FindsTheSameRowsWithIndices) {
  auto hits = NewTable({{"page", "int"}, {"server", "int"}, {"n", "int"}}, "hits");
  for (int row = 0; row < 20'000; row++) {
    // 7919 and 500 have no common factor, so the pages 0 to 499 come up 40 times each. Odd rows
    // get odd pages and server 1, which is why "server = 1" takes nothing away from the 80 rows of
    // pages 3 and 5.
    hits->SetIntCell(row, 0, row * 7919 % 500);
    hits->SetIntCell(row, 1, row % 2);
    hits->SetIntCell(row, 2, row);
  }
  hits->GetIndices().Add("pages", "page");
  hits->GetIndices().Add("servers", "server");
  hits->Close();
  auto chosen = NewTable({{"itemnum", "int"}, {"kind", "int"}}, "chosen");
  for (int row = 0; row < 10; row++) {
    // The pages 0, 3 and so on up to 24, and a null, which joins nothing. Thus 9 * 40 = 360 hits
    // find a partner and 491 * 40 = 19,640 do not.
    chosen->SetIntCell(row, 0, row == 9 ? nullInt : 3 * row);
    chosen->SetIntCell(row, 1, row % 3);
  }
  chosen->Close();

  const std::string left = "hits x left join chosen c on x.page = c.itemnum ";
  struct Case {
    std::string query;  // from "from" on
    // 20,000 means that the whole table is read. This happens if one side of an "or" has no index,
    // but also for "server = 1", where the index would still leave half of the rows.
    rownum_t matches, lookedAt;
  } cases[] = {
      {"hits where page = 3", 40, 40},
      {"hits where (page = 3 or page = 5 or page = 3) and server = 1", 80, 80},
      {"hits where server = 1 and n < 100", 50, 20'000},
      {"hits where n > 19000 and 19100 >= n and not (n = 19050)", 99, 20'000},
      {"hits where server = 3 or n < 10", 10, 20'000},
      {"hits where not (page = 3)", 19'960, 20'000},
      {"hits where page = 1000", 0, 0},
      {"hits where not (page != 3 or n < 1000)", 38, 40},
      {left + "where page = 3 and c.kind = 1", 40, 40},
      {left + "where page = 3 or c.kind = 1", 120, 20'000},
      {left + "where c.itemnum is null", 19'640, 20'000},
      {"hits x inner join chosen c on x.page = c.itemnum where page = 3", 40, 360},
  };
  // A second database that reads without indices supplies the rows to compare with.
  settings.usesIndices = false;
  DatabaseFiles withoutIndices(settings, DatabaseFiles::ReadOnly);
  for (const Case& test : cases) {
    KSQLQuery query("select a from " + test.query);
    auto table = GetJoinedTable(*database, query);
    EXPECT_EQ(RowFilter(query.whereCondition, *table).EstimateMatchCount(), test.lookedAt) << test.query;
    Rows matches = Match(*table, query.whereCondition);
    EXPECT_EQ(matches.size(), test.matches) << test.query;
    EXPECT_EQ(Match(*GetJoinedTable(withoutIndices, query), query.whereCondition), matches) << test.query;
  }
}

TEST_F(RowFilterTest, PassesOverRowsWithOtherTimes) {
  constexpr rownum_t count = 200'000, block = 65'536;
  auto table = NewTable({{"time", "int"}, {"server", "int"}});
  char* cells = table->AddRows(count);
  for (rownum_t row = 0; row < count; row++, cells += table->GetRowSize()) {
    WriteIntCell(cells, table->GetColumn(0), row);
    WriteIntCell(cells, table->GetColumn(1), 2 - row % 2);
  }
  table->Close();
  struct Case {
    const char* condition;
    // Counted in whole blocks. The times 65,001 to 66,000 lie on both sides of 65,536 and take
    // two. 5 and 140,000 are in the first and third block, and the one between them is counted
    // too. An "or" with server sets no limit to the time, so all rows count, while 1,000,000 lies
    // beyond the last time, 199,999.
    rownum_t matches, lookedAt;
  } cases[] = {
      {"time >= 1000 and 2000 > time and server = 1", 500, block},
      {"time > 65000 and time <= 66000", 1000, 2 * block},
      {"time = 5 or time = 140000", 2, 3 * block},
      {"time = 5 or server = 1", 100'000, count},
      {"time > 1000000", 0, 0},
  };
  for (const Case& test : cases) {
    KSQLQuery query(std::string("select time from t where ") + test.condition);
    auto reader = Open();
    EXPECT_EQ(RowFilter(query.whereCondition, *reader).EstimateMatchCount(), test.lookedAt) << test.condition;
    EXPECT_EQ(Match(*reader, query.whereCondition).size(), test.matches) << test.condition;
  }
}

}  // namespace
