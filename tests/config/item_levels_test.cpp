/*
 * Checks how a database field turns the value of a log into the item it stores, and how that item
 * leads to the more general ones above it. Each row of a table is made into a profile with one log
 * field and one database field, whose levels are then asked. The chain starts with GetStoredItem()
 * and climbs with GetItemAbove() until an empty string stands for the root. Type, dividers and the
 * range of kept levels together decide which items appear on the way.
 */
#include <gmock/gmock.h>

#include "config/database_fields.h"
#include "support/test_context.h"
#include "support/test_profile.h"

using testing::ElementsAreArray;

class ItemLevelsTest : public testing::Test, protected TestContext {
 protected:
  // A field with this log field, which keeps the levels from `top` + 1 to `bottom`.
  const ItemLevels& LevelsOf(std::string_view type, std::string_view dividers, int top, int bottom,
                             bool always = false) {
    SetUpTestProfile(ctx, {{"log.fields.f.type", type},
                           {"log.fields.f.hierarchy_dividers", dividers},
                           {"log.fields.f.left_to_right", type == "host" ? "false" : "true"},
                           {"database.fields.f.suppress_top", std::to_string(top)},
                           {"database.fields.f.suppress_bottom", std::to_string(bottom)},
                           {"database.fields.f.always_include_bottom_level_items", always ? "true" : "false"}});
    return GetDatabaseFieldSet(ctx).GetField(0).GetLevels();
  }
};

TEST_F(ItemLevelsTest, LeadFromTheValueOfALogToTheRoot) {
  // For /docs/a/b.html the levels are /docs/, /docs/a/ and the page itself. With bottom 2 the page
  // is cut to /docs/a/; with `always` it is stored as well, below the same two. With bottom 1 and
  // `always` the chain jumps from the page right to /docs/. A value that ends where a group would,
  // such as /docs/, is stored as /docs/{default}, so that it differs from the group above it.
  struct Case {
    const char *type, *dividers;
    // For date_time, 1 and 4 leave out the year and keep month, day and hour, so 14:33:09 is
    // stored as 14:__:__.
    int top, bottom;
    const char* value;
    std::vector<std::string> items;  // the stored one, then those above it but for the root
    bool always = false;
  } cases[] = {
      {"page", "/?", 0, 9, "/docs/a/b.html", {"/docs/a/b.html", "/docs/a/", "/docs/"}},
      {"page", "/?", 0, 9, "/", {"/{default}"}},
      {"page", "/?", 0, 9, "/docs/", {"/docs/{default}", "/docs/"}},
      {"page", "/?", 0, 9, "/{default}", {"/{default}"}},
      {"page", "/?", 0, 2, "/docs/a/b.html", {"/docs/a/", "/docs/"}},
      {"page", "/?", 0, 2, "/docs/a/b.html", {"/docs/a/b.html", "/docs/a/", "/docs/"}, true},
      {"page", "/?", 0, 1, "/docs/a/b.html", {"/docs/a/b.html", "/docs/"}, true},
      {"page", "/?", 0, 9, "/a/?x=1", {"/a/?x=1", "/a/?", "/a/"}},
      {"page", "/?", 0, 9, "//a//b", {"//a//b", "//a//"}},
      {"url", "", 1, 3, "http://www.example.com/a/b?x=1", {"http://www.example.com/a/", "http://www.example.com/"}},
      {"url", "", 1, 3, "http://www.example.com/?q=1", {"http://www.example.com/?", "http://www.example.com/"}},
      {"url", "", 1, 3, "http://www.example.com/", {"http://www.example.com/{default}", "http://www.example.com/"}},
      {"url", "", 1, 3, "-", {"-"}},
      {"host", ".", 99, 99, "www.example.com", {"www.example.com"}, true},
      {"host", ".", 0, 9, "www.example.com", {"www.example.com", ".example.com", ".com"}},
      {"host", ".", 0, 9, ".example.com", {"{default}.example.com", ".example.com", ".com"}},
      {"host", ".", 0, 9, "10.0.2.1", {"10.0.2.1"}},
      {"date_time",
       "",
       0,
       3,
       "05/Mar/2024 14:33:09",
       {"05/Mar/2024 __:__:__", "__/Mar/2024 __:__:__", "__/___/2024 __:__:__"}},
      {"date_time",
       "",
       1,
       4,
       "05/Mar/2024 14:33:09",
       {"05/Mar/2024 14:__:__", "05/Mar/2024 __:__:__", "__/Mar/2024 __:__:__"}},
      {"date_time", "", 5, 9, "05/Mar/2024 14:33:09", {"05/Mar/2024 14:33:09"}},
      {"date_time", "", 0, 3, "(empty)", {"(empty)"}},
      {"hierarchical", "/.", 0, 2, "Firefox/123.0", {"Firefox/123.", "Firefox/"}},
      {"hierarchical", "/", 0, 3, "Germany/Berlin/Mitte", {"Germany/Berlin/Mitte", "Germany/Berlin/", "Germany/"}},
      {"hierarchical", "", 0, 3, "Germany/Berlin/Mitte", {"Germany/Berlin/Mitte"}},
      {"flat", "/", 0, 2, "a/b/c/", {"a/b/c/"}},
      {"response", "/", 0, 2, "200", {"200"}},
  };
  for (const Case& c : cases) {
    const ItemLevels& levels = LevelsOf(c.type, c.dividers, c.top, c.bottom, c.always);
    std::vector<std::string> items;
    for (std::string item = levels.GetStoredItem(c.value); !item.empty(); item = levels.GetItemAbove(item)) {
      items.push_back(item);
      // A GetItemAbove() that never reaches the root would loop for ever, so a chain of ten items
      // ends the test.
      ASSERT_LT(items.size(), 10u) << c.value;
    }
    EXPECT_THAT(items, ElementsAreArray(c.items)) << c.type << ' ' << c.top << '/' << c.bottom;
    // The stored item is the only one at the bottom. That has to be told from the text of the item
    // alone, which is why groups keep their divider at the end.
    for (const std::string& item : items) EXPECT_EQ(levels.IsBottomLevelItem(item), item == items[0]) << item;
    // The root has nothing above it, and it is no bottom item either.
    EXPECT_EQ(levels.GetItemAbove(""), "");
    EXPECT_FALSE(levels.IsBottomLevelItem(""));
  }
}
