/*
 * Checks joins over two small tables, each query going from its text through GetJoinedTable to a
 * table that reads like any other. The left table sets the rows and their order, and the key
 * column of the right table must be unique, so a row finds one partner or none. Rows turns the
 * result into one string, in which the expected values can be compared at a glance.
 */
#include "engine/tables/join_table.h"

#include <gmock/gmock.h>

#include <sstream>

#include "engine/items/integer_lists.h"
#include "engine/sql/ksql_query.h"
#include "engine/sql/ksql_tables.h"
#include "engine/table_fixture.h"

using testing::HasSubstr;

namespace {

// In hits, row r has loadorder 100 + r and the visitors 1 to r, so a set shown by its size also
// tells which row it came from. The pages cover a repeated key, a null, a 9 that has no partner
// and a -1 that is an ordinary key. Two null keys in sizes show that nulls neither match nor count
// as duplicates.
struct JoinTableTest : TableFixture {
  JoinTableTest() {
    auto hits = NewTable({{"loadorder", "int64"}, {"page", "database_itemnum"}, {"visitors", "set"}}, "hits");
    const int64_t pages[] = {2, 3, nullInt, 9, 2, -1};
    for (rownum_t row = 0; row < std::size(pages); row++) {
      hits->SetIntCell(row, 0, 100 + row);
      hits->SetIntCell(row, 1, pages[row]);
      for (rownum_t visitor = 0; visitor < row; visitor++) hits->AddSetValue(row, 2, 1 + visitor);
    }
    hits->Close();

    auto sizes = NewTable({{"itemnum", "int"}, {"size", "float"}, {"parent", "int"}}, "sizes");
    // nullInt passes through a double and back, which needs a value that a double holds exactly.
    const double cells[][3] = {{2, 0.5, 3}, {3, 20, 1}, {nullInt, 30, 1}, {-1, 40, 1}, {nullInt, 50, 1}};
    for (rownum_t row = 0; row < std::size(cells); row++) {
      sizes->SetIntCell(row, 0, static_cast<int64_t>(cells[row][0]));
      sizes->SetFloatCell(row, 1, cells[row][1]);
      sizes->SetIntCell(row, 2, static_cast<int64_t>(cells[row][2]));
    }
    sizes->Close();
  }

  std::unique_ptr<Table> Join(const std::string& from) {
    return GetJoinedTable(*database, KSQLQuery("select * from " + from));
  }

  // The cells, row by row, with "-" for null.
  std::string Rows(Table& table, std::initializer_list<const char*> columns) {
    std::ostringstream text;
    for (rownum_t row = 0; row < table.GetNumRows(); row++) {
      for (const char* name : columns) {
        std::string_view column = name;
        // Names need an alias and a dot. Without one, the whole name would serve as both alias and
        // column.
        size_t dot = column.find('.');
        colnum_t col = FindKSQLColumn(table, {std::string(column.substr(0, dot)), std::string(column.substr(dot + 1))});
        std::string cell = table.GetCellText(row, col, ItemsAs::Numbers);
        text << (cell == "NULL" ? "-" : cell.c_str()) << (name == *(columns.end() - 1) ? "|" : " ");
      }
    }
    return text.str();
  }
};

TEST_F(JoinTableTest, FindsPartnersByKey) {
  auto table = Join("hits h left join sizes s on h.page = s.itemnum");
  EXPECT_STREQ(table->GetName(), "hits_join_sizes");
  // Loadorder 102 has a null page and 103 has page 9; a left join keeps both with nulls. The
  // second table answers to its own name as well as to its alias.
  EXPECT_EQ(Rows(*table, {"h.loadorder", "h.visitors", "s.itemnum", "sizes.size"}),
            "100 0 2 0.5|101 1 3 20|102 2 - -|103 3 - -|104 4 2 0.5|105 5 -1 40|");

  // The other way round, and without the rows that find nothing
  table = Join("hits h join sizes s on s.itemnum = h.page");
  EXPECT_EQ(Rows(*table, {"h.loadorder", "h.visitors", "s.size"}), "100 0 0.5|101 1 20|104 4 0.5|105 5 40|");

  // Conditions may ask for columns of both tables.
  const std::string on = "sizes s on h.page = s.itemnum and (s.size > 1 or loadorder = 104)";
  EXPECT_EQ(Rows(*Join("hits h left join " + on), {"h.loadorder", "s.size"}),
            "100 -|101 20|102 -|103 -|104 0.5|105 40|");
  EXPECT_EQ(Rows(*Join("hits h join " + on), {"h.loadorder", "s.size"}), "101 20|104 0.5|105 40|");
}

TEST_F(JoinTableTest, JoinsJoinedTables) {
  // The last alias, sizes, is also the name of another table in the query; sizes.visitors must
  // follow the alias and lead to hits.
  auto table = Join(
      "hits h inner join sizes s on h.page = s.itemnum left join sizes p on s.parent = p.itemnum "
      "left join hits sizes on sizes.loadorder = h.loadorder and sizes.loadorder > 100");
  EXPECT_EQ(Rows(*table, {"h.loadorder", "s.size", "p.size", "sizes.visitors"}),
            "100 0.5 20 -|101 20 - 1|104 0.5 20 4|105 40 - 5|");
  EXPECT_EQ(table->GetNumColumns(), 12u);
  // Both s and p have a size. Without an alias the first match counts: three columns of h, then
  // itemnum, then size at 4.
  EXPECT_EQ(FindColumnNumFromTableAliasAndFieldName(*table, "", "size"), 4u);
  EXPECT_EQ(FindColumnNumFromTableAliasAndFieldName(*table, "H", "Page"), 1u);
  EXPECT_EQ(FindColumnNumFromTableAliasAndFieldName(*table, "x", "page"), noColumn);

  colnum_t visitors = FindColumnNumFromTableAliasAndFieldName(*table, "sizes", "visitors");
  // Loadorder 100 fails the last condition and has no partner, so its set is list 0. Row 2 is
  // loadorder 104, with four visitors.
  EXPECT_EQ(table->GetSetCellListNum(0, visitors), 0u);
  IntegerLists& lists = table->GetSetColumnIntegerLists(visitors);
  EXPECT_EQ(lists.CountValues(table->GetSetCellListNum(2, visitors)), 4u);
}

TEST_F(JoinTableTest, RefusesWhatCannotBeJoined) {
  EXPECT_THAT(ErrorOf([&] { Join("hits h join sizes s on h.page = h.loadorder"); }),
              HasSubstr("ERROR_KSQL_JOIN_COLUMNS"));
  EXPECT_THAT(ErrorOf([&] { Join("hits h join hits l on page = loadorder"); }), HasSubstr("ERROR_KSQL_JOIN_COLUMNS"));
  // Page 2 occurs twice in hits, so a row would have two partners.
  EXPECT_THAT(ErrorOf([&] { Join("hits h join hits l on h.page = l.page"); }),
              HasSubstr("ERROR_KSQL_SEVERAL_PARTNERS: hits, page"));
  EXPECT_THAT(ErrorOf([&] { Join("hits h join sizes s on h.page = s.size"); }), HasSubstr("ERROR_CANNOT_JOIN_COLUMN"));
  EXPECT_THAT(ErrorOf([&] { Join("hits h join nothing s on h.page = s.size"); }),
              HasSubstr("ERROR_TABLE_DOES_NOT_EXIST"));
  auto table = Join("hits h join sizes s on h.page = s.itemnum");
  EXPECT_THAT(ErrorOf([&] { table->SetIntCell(0, 0, 1); }),
              HasSubstr("Attempt to set integer cell in read-only join table"));
}

}  // namespace
