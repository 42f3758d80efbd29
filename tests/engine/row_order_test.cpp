/*
 * Checks the order in which rows and items are shown. Pages picked from a partial collection of
 * rows must match the same stretch of a full sort, so that no row is lost or repeated between
 * pages where ranks are equal. A second test compares the sort texts of neighbouring items, which
 * have to follow numeric, calendar and alphabetical order.
 */
#include "engine/tables/row_order.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

TEST(RowOrder, PagesFollowEachOtherThoughManyRowsAreEqual) {
  std::vector<RankedRow> rows;
  std::mt19937 random(1);
  for (uint64_t row = 0; row < 5000; row++) rows.push_back({static_cast<double>(random() % 3), row});
  // The row number makes each text unique, so equal ranks still leave only one right order. It is
  // not the order of the rows: "a26" for row 26 stands before "b1" for row 1.
  auto sortText = [](uint64_t row) { return std::string(1, static_cast<char>('a' + row % 26)) + std::to_string(row); };
  auto addSortText = [&](uint64_t row, std::string& text) { text += sortText(row); };
  for (RowOrder order : {RowOrder{true, false}, RowOrder{false, true}}) {
    std::vector<RankedRow> expected = rows;
    std::ranges::sort(expected, [&](const RankedRow& a, const RankedRow& b) {
      if (a.rank != b.rank) return order.largestFirst ? a.rank > b.rank : a.rank < b.rank;
      return order.textsDescend ? sortText(a.row) > sortText(b.row) : sortText(a.row) < sortText(b.row);
    });
    // The checked pages start at 0, 490 and so on up to 4900, which is every seventh page of 70
    // rows.
    for (size_t first = 0; first < 5100; first += 490) {
      FirstRows gathered(order.largestFirst, first + 70);
      for (const RankedRow& row : rows) gathered.Add(row);
      ASSERT_EQ(gathered.GetCount(), rows.size());
      std::vector<RankedRow> page = TakeRowsInOrder(gathered.Get(), order, first, first + 70, addSortText);
      for (size_t i = 0; i < page.size(); i++) ASSERT_EQ(page[i].row, expected[first + i].row) << first + i;
      ASSERT_EQ(page.size(), first < 5000 ? std::min<size_t>(70, 5000 - first) : 0);
    }
  }
}

static std::string GetSortText(std::string_view item, std::string_view label) {
  std::string text;
  AddSortText(item, label, text);
  return text;
}

TEST(RowOrder, ItemsStandAsPeopleExpectThem) {
  const char* items[] = {"-125.04", "-16.2",    "-16.14",  "-16",     "0.5",      "9",
                         "9.25",    "10",       "404",     "9.0.0.1", "10.0.0.1", "05/Mar/2024 __:__:__",
                         "alpha.x", "Beta.org", "gamma.x", "Gamma.x2"};
  // Numbers, addresses and dates are not mixed in one field.
  for (size_t i = 1; i < std::size(items); i++) {
    if (i == 9 || i == 11) continue;
    EXPECT_LT(GetSortText(items[i - 1], items[i - 1]), GetSortText(items[i], items[i])) << items[i];
  }
  EXPECT_LT(GetSortText("31/Jan/2024 __:__:__", "31/Jan/2024"), GetSortText("01/Feb/2024 __:__:__", "01/Feb/2024"));
  // In bytes "{" comes after "a", so the label has to decide here, not the item.
  EXPECT_LT(GetSortText("/docs/{default}", "/docs/"), GetSortText("/docs/a", "/docs/a"));
}
