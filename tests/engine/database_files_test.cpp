/*
 * Checks that fields with the same fieldOfItems share one set of numbered items, and that a
 * second, read-only DatabaseFiles on the same directory finds what the first has saved.
 */
#include "engine/items/database_files.h"

#include <gtest/gtest.h>

#include "support/scratch_directory.h"

namespace {

TEST(DatabaseFiles, KeepTheItemsOfEachFieldOnce) {
  ScratchDirectory directory;
  const DatabaseSettings settings = {.directory = directory.Path(),
                                     .fields = {{.name = "page", .fieldOfItems = 0},
                                                {.name = "host", .fieldOfItems = 1},
                                                {.name = "ssession_page", .fieldOfItems = 0}}};
  DatabaseFiles files(settings, DatabaseFiles::ReadWrite);
  ItemNums& pages = files.GetItems(files.FindField("page"));
  EXPECT_EQ(pages.GetNumFromItem("/a", true), 2u);
  EXPECT_EQ(&files.GetItems(files.FindField("ssession_page")), &pages);
  files.SaveItems();

  EXPECT_TRUE(std::filesystem::exists(directory + "items/page/texts"));
  DatabaseFiles others(settings, DatabaseFiles::ReadOnly);
  EXPECT_STREQ(others.GetItems(others.FindField("page")).GetItemFromNum(2), "/a");
  // With read-only files an unknown item gets the number 0, although the same argument true made
  // the writer above add "/a".
  EXPECT_EQ(others.GetItems(others.FindField("host")).GetNumFromItem("10.0.2.1", true), 0u);
}

}  // namespace
