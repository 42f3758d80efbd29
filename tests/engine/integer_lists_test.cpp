/*
 * Checks IntegerLists, numbered sets of integers that keep runs of neighbours as ranges, in memory
 * and in the files header.dat and lists.dat. Large random tests compare them with standard
 * containers under memory limits so small that lists move to disk on the way. Others write or
 * patch the files byte by byte to pin down their format and the errors for bad ones. The last
 * tests run writers in other processes or on a full disk, and expect the lists to be as last
 * saved, or still complete in memory.
 */
#include "engine/items/integer_lists.h"

#include <gmock/gmock.h>

#include <map>
#include <set>

#include "base/errors.h"
#include "engine/items/item_nums.h"
#include "support/error_of.h"
#include "support/full_disk.h"
#include "support/killed_writer.h"
#include "support/scratch_directory.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

struct IntegerListsTest : testing::Test {
  // The lists leave the memory now and then.
  static constexpr ListLimits small = {.bytes = 1 << 20, .waitingValues = 100'000};

  ScratchDirectory scratch;
  std::string directory = scratch + "indices/page";

  std::vector<int32_t> Values(IntegerLists& lists, uint32_t listnum) {
    std::vector<int32_t> values;
    IntegerLists::Cursor cursor;
    // GetFirst sets up the cursor and GetNext moves it on. The end is a value of its own,
    // endOfList, because 0 can be in a list.
    for (int32_t v = lists.GetFirst(listnum, cursor); v != IntegerLists::endOfList; v = lists.GetNext(cursor))
      values.push_back(v);
    return values;
  }
  std::string Text(IntegerLists& lists, uint32_t listnum) {
    std::ostringstream out;
    lists.PrintValue(listnum, out);
    return out.str();
  }
};

// A range is written as its negated first value and then its last, so {6, 7, 8} gives "-6;8". As 0
// can't be negated, it stands alone: {0, 1, 2} gives "0;-1;2". Values may come twice or out of
// order, and one that fills a gap joins its neighbours: 3 turns 1, 2, 4, 5 into "-1;5".
TEST_F(IntegerListsTest, JoinNeighboursToRanges) {
  struct Case {
    std::vector<int32_t> values;
    const char* text;
  } cases[] = {
      {{1, 2, 4, 6, 7, 8, 10}, "-1;2;4;-6;8;10"},
      {{5, 5}, "5"},
      {{1, 2, 3, 4, 5, 3}, "-1;5"},
      {{0, 1}, "0;1"},
      {{0, 1, 2}, "0;-1;2"},
      {{1, 2, 0}, "0;-1;2"},
      {{1, 3, 2}, "-1;3"},
      {{5, 10, 11, 12, 9}, "5;-9;12"},
      {{1, 2, 4, 5, 3}, "-1;5"},
      {{0x7ffffffc, 0x7ffffffd}, "-2147483644;2147483645"},
  };
  for (const Case& c : cases) {
    IntegerLists lists;
    for (int32_t value : c.values) lists.Append(3, value);
    EXPECT_EQ(Text(lists, 3), c.text);
    EXPECT_EQ(lists.CountValues(3), std::set(c.values.begin(), c.values.end()).size());
  }
}

// Everything that changes lists, at random, against sets.
TEST_F(IntegerListsTest, HoldWhatWasPutIntoThem) {
  std::map<uint32_t, std::set<int32_t>> expected;
  srandom(1);
  auto lists = std::make_unique<IntegerLists>(directory, false, small);
  int32_t highest = 0;
  for (int i = 1; i <= 300'000; i++) {
    // Three of four values go to the lists 0 to 4, which become long. The others are spread over
    // 3,000 lists that stay short.
    uint32_t listnum = random() % 4 ? random() % 5 : random() % 3000 * 10;
    // Two of three values are a new highest one, the rest fall somewhere among the earlier ones or
    // repeat them.
    int32_t value = random() % 3 ? ++highest : random() % (highest + 1);
    lists->Append(listnum, value);
    expected[listnum].insert(value);
    if (i % 10'000 == 0) {
      uint32_t other = random() % 3000 * 10;
      lists->MergeListFrom(listnum, *lists, other);
      expected[listnum].insert(expected[other].begin(), expected[other].end());
      lists->ClearList(other);
      expected[other].clear();
    }
    if (i % 50'000 == 0) {
      lists->Save();
      // Closes the old lists before the new ones open the same directory. Assigning the new ones
      // directly would have both open for a moment.
      lists.reset();
      // Read-only at every second check, with the default limits otherwise.
      lists = std::make_unique<IntegerLists>(directory, i % 100'000 == 0);
      for (const auto& [n, values] : expected) {
        ASSERT_EQ(Values(*lists, n), std::vector<int32_t>(values.begin(), values.end())) << n;
        ASSERT_EQ(lists->GetMaxValue(n), values.empty() ? 0 : *values.rbegin());
      }
      // After 50,000, 150,000 and 250,000 values the lists opened for the check can be written and
      // go on being used.
      if (i % 100'000 != 0) continue;
      lists.reset();
      lists = std::make_unique<IntegerLists>(directory, false, small);
    }
  }
}

TEST_F(IntegerListsTest, ReadOneListWhileOthersChange) {
  IntegerLists lists(directory, false, small);
  // Even values have no neighbours, so nothing is joined and the list has 10,000 elements to step
  // over.
  for (int32_t value = 1; value <= 10'000; value++) lists.Append(1, value * 2);
  int32_t expected = 2;
  IntegerLists::Cursor cursor;
  for (int32_t v = lists.GetFirst(1, cursor); v != IntegerLists::endOfList; v = lists.GetNext(cursor)) {
    ASSERT_EQ(v, expected);
    expected += 2;
    // Up to 48 * 10,000 values of four bytes are more than the limit of 1 MB, so lists have to
    // leave the memory while the cursor is in use.
    for (uint32_t n = 2; n < 50; n++) lists.Append(n, v);
  }
  EXPECT_EQ(expected, 20'002);
  EXPECT_GT(lists.GetDiskSize(), 1'000'000u);
}

// So many values that some of them wait in a file for their lists.
TEST_F(IntegerListsTest, TakeManyValuesForThousandsOfLists) {
  constexpr int32_t count = 500'000;
  // 7919 has no common factor with 20,000, so each list gets 25 values that are 20,000 apart, and
  // neighbouring values go to different lists. The 64-bit product is needed: 500,000 * 7919 is too
  // large for an int32_t.
  auto listOf = [](int32_t value) { return static_cast<uint32_t>(value * uint64_t{7919} % 20'000); };
  IntegerLists lists(directory, false, small);
  for (int32_t value = 1; value <= count; value++) lists.Append(listOf(value), value);
  int32_t found = 0;
  for (uint32_t n = 0; n < 20'000; n++) {
    int32_t previous = 0;
    for (int32_t value : Values(lists, n)) {
      ASSERT_EQ(listOf(value), n);
      ASSERT_GT(value, previous);
      previous = value;
      found++;
    }
  }
  EXPECT_EQ(found, count);
  lists.Save();
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory.c_str()), {}), 3);
}

TEST_F(IntegerListsTest, WriteTheirFilesAsTheyAreDescribed) {
  IntegerLists(directory).Save();
  std::string header = scratch.Read("indices/page/header.dat");
  // An entry has 16 bytes: four for the number of elements, eight for their place and four more. A
  // place of all ones means that the list has no elements yet.
  const std::string emptyEntry = std::string(4, '\0') + std::string(8, '\xFF') + std::string(4, '\0');
  // 60 bytes of fixed part and five entries of 16 bytes.
  ASSERT_EQ(header.size(), 140u);
  EXPECT_EQ(header.substr(0, 24), std::string("\x3C\0\0\0\0\0\0\0\0\0\0\0\5\0\0\0\x14\0\0\0\0\0\0\0", 24));
  EXPECT_EQ(header.substr(48, 28), std::string("\xE8\3\0\0\0\0\0\0\0\0\0\0", 12) + emptyEntry);
  {
    IntegerLists lists(directory);
    EXPECT_EQ(lists.AllocateListNum(), 0u);
    EXPECT_EQ(lists.AllocateListNum(), 1u);
    for (int32_t value : {7, 9, 10}) lists.Append(100, value);
    lists.Save();
  }
  header = scratch.Read("indices/page/header.dat");
  // List 100 made the header grow to 2 * 100 + 1 entries, not just to the 101 that it needs.
  EXPECT_EQ(header.size(), 60u + 201 * 16);
  // The number that AllocateListNum gives out next, after 0 and 1.
  EXPECT_EQ(header.substr(56, 4), std::string("\2\0\0\0", 4));
  EXPECT_EQ(header.substr(60 + 100 * 16, 12), std::string("\3\0\0\0\0\0\0\0\0\0\0\0", 12));
  EXPECT_EQ(header.substr(60 + 200 * 16), emptyEntry);
  // Places count from behind the 36 bytes at the head of lists.dat. The elements are 7, -9 and 10,
  // that is 7 and the range 9 to 10.
  EXPECT_EQ(scratch.Read("indices/page/lists.dat").substr(36, 12),
            std::string("\7\0\0\0\xF7\xFF\xFF\xFF\x0A\0\0\0", 12));
}

TEST_F(IntegerListsTest, KeepTheFormatOfOlderFiles) {
  // Here the fixed part has nine words, 36 bytes, and an entry has three. List 0 has two elements
  // at place 0, the -1 and 3 written below, and list 1 is empty.
  std::string words;
  for (int32_t word : {36, 0, 2, 8, 16, 0, 8, 8, 5, /* list 0 */ 2, 0, 2, /* list 1 */ 0, -1, 0})
    words.append(reinterpret_cast<const char*>(&word), 4);
  scratch.Write("indices/page/header.dat", words);
  scratch.Write("indices/page/lists.dat", std::string(36, '\0') + std::string("\xFF\xFF\xFF\xFF\3\0\0\0", 8));
  {
    IntegerLists lists(directory);
    EXPECT_THAT(Values(lists, 0), ElementsAre(1, 2, 3));
    lists.Append(1, 9);
    lists.Save();
  }
  // Still 36 + 2 * 12 bytes, so saving has kept the short entries.
  EXPECT_EQ(scratch.Read("indices/page/header.dat").size(), 60u);
  IntegerLists lists(directory, true);
  EXPECT_THAT(Values(lists, 0), ElementsAre(1, 2, 3));
  EXPECT_THAT(Values(lists, 1), ElementsAre(9));
}

TEST_F(IntegerListsTest, GrowBeyondFourGigabytes) {
  IntegerLists(directory).Save();
  std::string header = scratch.Read("indices/page/header.dat");
  // Byte 44 is the fifth of a number that begins at byte 40 and counts in bytes, so the 2 stands
  // for 2 * 2^32.
  header[44] = 2;                  // the next area begins at 8 GB; the file takes no space
  // The old sum wouldn't fit the changed header, and opening it would be an error.
  header.replace(32, 8, 8, '\0');  // no sum
  scratch.Write("indices/page/header.dat", header);
  // Makes lists.dat as long as the header now says: 2^33 bytes behind its head of 36.
  std::filesystem::resize_file((directory + "/lists.dat").c_str(), (uint64_t{1} << 33) + 36);
  {
    IntegerLists lists(directory);
    for (int32_t value : {7, 9}) lists.Append(1, value);
    lists.Save();
  }
  IntegerLists lists(directory, true);
  EXPECT_THAT(Values(lists, 1), ElementsAre(7, 9));
  EXPECT_GT(lists.GetDiskSize(), uint64_t{1} << 33);
}

TEST_F(IntegerListsTest, TravelAsText) {
  struct Case {
    const char* text;
    const char* result;  // or the end of the error
  } cases[] = {
      {"{}", ""},
      {"{1;-3;5}", "1;-3;5"},
      {"{3;5;7;}", "3;5;7"},
      {"{-}", "0"},
      {"3}", "expected '{', found '3'"},
      {"{1;2", "expected ';' or '}' after integer; found ''"},
      {"{1;", "no further integers found, but no '}' found"},
      {"{1,2}", "expected ';' or '}' after integer; found ','"},
      {"{2147483646}", "found 2147483646, which is too large or out of order"},
      {"{99999999999999999999}", "found 99999999999999999999, which is too large or out of order"},
      {"{5;3}", "found 3, which is too large or out of order"},
      {"{1;-3}", "a range has no end"},
      {"{-3;-5;7}", "a range has no end"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.text);
    IntegerLists lists;
    // The text has to replace this 4, not add to it.
    lists.Append(2, 4);
    std::string message = ErrorOf([&] { lists.SetListFromString(2, c.text); });
    // Without an error the list itself is compared, otherwise the end of the message.
    EXPECT_THAT(message == "no error" ? Text(lists, 2) : message, testing::EndsWith(c.result));
  }
}

TEST_F(IntegerListsTest, TakeValuesUnderOtherNumbers) {
  const std::vector<int32_t> map = {0, 30, 10, 20, 0, 11};
  IntegerLists source, lists;
  for (int32_t value : {1, 2, 3, 5}) source.Append(1, value);
  source.Append(5000, 3);
  lists.Append(7, 20);
  // The values 1, 2, 3 and 5 become 30, 10, 20 and 11. They arrive out of order, and 20 is in the
  // list already.
  lists.AppendListFrom(7, source, 1, map);
  EXPECT_THAT(Values(lists, 7), ElementsAre(10, 11, 20, 30));
  // Five entries cover the values 0 to 4, so the 5 in the list has no new number.
  EXPECT_THROW(lists.AppendListFrom(7, source, 1, std::span(map).first(5)), Error);

  source.RenumberValues(map);
  EXPECT_THAT(Values(source, 1), ElementsAre(10, 11, 20, 30));
  EXPECT_THAT(Values(source, 5000), ElementsAre(20));
}

TEST_F(IntegerListsTest, HoldTreesOfItems) {
  ItemNums items("", {}, false);
  // The empty item has the number 1, so these get 2 to 6 in this order.
  for (const char* item : {"/a/", "/a/x", "/a/b/", "/a/b/y", "/z"}) items.GetNumFromItem(item, true);
  IntegerLists lists;
  lists.SetListFromString(1, "{2;6}");
  lists.SetListFromString(2, "{-3;4}");
  lists.SetListFromString(4, "{5}");
  // List n has the children of item n. With leavesOnly an item that has children is replaced by
  // the leaves below it: 2 and 6 become 3, 5 and 6, since 2 leads to 3 and 4, and 4 to 5. List 100
  // only holds the result.
  auto gather = [&](uint32_t listnum, bool leavesOnly) {
    std::vector<bool> flags(7);
    lists.GatherLeavesRecursive(listnum, flags, leavesOnly);
    lists.SetListFromFlags(100, flags);
    return Text(lists, 100);
  };
  EXPECT_EQ(gather(1, false), "2;6");
  EXPECT_EQ(gather(1, true), "3;-5;6");
  EXPECT_EQ(gather(2, true), "3;5");
  // 100 isn't the number of an item, so the list must not be there when the tree is printed.
  lists.ClearList(100);

  testing::internal::CaptureStdout();
  lists.PrintHierarchy("page", items);
  EXPECT_THAT(testing::internal::GetCapturedStdout(), testing::StartsWith("[*]: The subpages hierarchy:\n\n"
                                                                          "[*]: Subpages of \"\" (1):\n"
                                                                          "[*]:   \"/a/\" (2)\n"
                                                                          "[*]:   \"/z\" (6)\n"));
}

TEST_F(IntegerListsTest, MoveFromMemoryToADirectory) {
  {
    IntegerLists old(directory);
    for (uint32_t n : {3, 5, 100}) old.Append(n, 7);
    old.Save();
  }
  IntegerLists lists;
  for (int32_t value = 20'000; value > 0; value -= 2) lists.Append(3, value);
  lists.SaveToDirectory(directory);
  lists.Append(3, 1);
  // 10,000 even values and the 1. The 7 that list 3 had in the directory is gone, or there would
  // be one more.
  EXPECT_EQ(lists.CountValues(3), 10'001u);
  lists.Save();
  // Lists 5 and 100 of the old directory are gone too, so saving there replaces what it held.
  EXPECT_EQ(lists.CountNonEmptyLists(), 1u);
}

TEST_F(IntegerListsTest, TellWhatIsWrong) {
  EXPECT_THAT(ErrorOf([&] { IntegerLists(directory, true); }),
              HasSubstr("mapping '" + std::string(directory.c_str()) + "' read-only, but it does not exist"));
  IntegerLists(directory).Save();
  {
    IntegerLists lists(directory, true);
    EXPECT_THAT(ErrorOf([&] { lists.Append(1, 1); }), HasSubstr("Write attempted to read-only"));
    // A number far beyond the last entry is an empty list, not an error.
    EXPECT_EQ(lists.CountValues(4'000'000'000), 0u);
  }
  std::string header = scratch.Read("indices/page/header.dat");
  // Byte 59 is the highest one of the next list number, which becomes 5 * 2^24.
  header[59] = 5;  // the next list would make the file as large as its number
  scratch.Write("indices/page/header.dat", header);
  EXPECT_THROW(IntegerLists(directory).AllocateListNum(), Error);
  header[59] = 0;
  // List 0 now claims five elements, while its place still says that it has none.
  header[60] = 5;  // a list whose elements are not in the file
  scratch.Write("indices/page/header.dat", header);
  EXPECT_THROW(IntegerLists(directory).CountValues(0), Error);
  header.replace(64, 8, 8, '\0');  // the first elements of a file that is empty
  scratch.Write("indices/page/header.dat", header);
  scratch.Write("indices/page/lists.dat", "");
  EXPECT_THROW(IntegerLists(directory, true).CountValues(0), Error);
  // The header begins with the size of its fixed part, 60. With 59 it can't even be opened.
  scratch.Write("indices/page/header.dat", "\x3B" + header.substr(1));
  EXPECT_THROW(IntegerLists(directory, true), Error);
}

// Puts 1, 2, 3 ... into the lists. Reports before and after saving how many there are.
void AppendForever(const std::string& directory, const Report& report) {
  IntegerLists lists(directory, false, {.bytes = 100'000});
  int32_t value = 0;
  // Goes on after the highest value that is saved, so the lists hold 1 to value without gaps over
  // several writers.
  for (uint32_t n = 0; n < 7; n++) value = std::max(value, lists.GetMaxValue(n));
  for (;;) {
    // Now and then more than the memory has room for.
    for (int32_t end = value + 1 + random() % (random() % 8 ? 300 : 50'000); value < end;) {
      value++;
      // Three values in a row go to the same list, which makes ranges. As the list depends on the
      // value alone, the test can work out what each must hold.
      lists.Append(value / 3 % 7, value);
    }
    report(value);
    lists.Save();
    report(value);
  }
}

TEST_F(IntegerListsTest, SurviveAKilledWriter) {
  uint32_t last = 0;
  int savedOften = 0;
  for (int round = 0; round < 150; round++) {
    srandom(round);
    size_t reportsBeforeKill = random() % 20;
    std::vector<uint32_t> reports =
        RunAndKill([&](const Report& report) { AppendForever(directory, report); }, reportsBeforeKill);

    // The lists are as they were saved last. The writer may have been killed before it could say so.
    bool wasSaving = reports.size() % 2 != 0;
    // Reports come in pairs, before and after a save. Of five reports the fourth, at index 3, is
    // the last that confirms one; with fewer than two, the state of the round before still counts.
    uint32_t saved = reports.size() < 2 ? last : reports[(reports.size() & ~size_t{1}) - 1];
    // Odd rounds read only, but not before something is saved, as opening a missing directory
    // read-only is an error.
    IntegerLists lists(directory, round % 2 && saved > 0);
    last = 0;
    for (uint32_t n = 0; n < 7; n++) last = std::max<uint32_t>(last, lists.GetMaxValue(n));
    // An odd number of reports means that the kill came during a save or just after it, so the
    // values of the last report may be there too.
    ASSERT_TRUE(last == saved || (wasSaving && last == reports.back())) << last << " " << saved;
    std::vector<int32_t> expected[7];
    for (uint32_t value = 1; value <= last; value++) expected[value / 3 % 7].push_back(value);
    for (uint32_t n = 0; n < 7; n++) ASSERT_EQ(Values(lists, n), expected[n]);

    savedOften += reports.size() > 4;
    if (last > 100'000) {
      std::filesystem::remove_all(directory.c_str());
      last = 0;
    }
  }
  // More than four reports mean at least two finished saves. Without enough such rounds the test
  // would show little about saving over older lists.
  EXPECT_GT(savedOften, 10);
}

TEST_F(IntegerListsTest, CanBeSavedLaterWhenTheDiskIsFull) {
  constexpr uint32_t count = 3000;
  IntegerLists lists(directory);
  auto appendToAll = [&](int32_t value) {
    for (uint32_t n = 0; n < count; n++) lists.Append(n, value);
  };
  appendToAll(1);
  lists.Save();
  std::vector<int32_t> expected = {1};
  // There is no room for the file of the changes, then none for the lists either.
  for (int valuesAtOnce : {1, 1, 10, 10}) {
    for (int i = 0; i < valuesAtOnce; i++) {
      // Steps of 1 and 2 by turns, so the lists hold ranges as well as single values.
      expected.push_back(expected.back() + 1 + i % 2);
      appendToAll(expected.back());
    }
    // The disk is full until the end of this round, so the save after the loop has room again.
    FullDisk disk(50'000);
    EXPECT_THROW(lists.Save(), Error);
    // A failed save must not lose what the lists hold in memory, as later rounds and the last save
    // build on it.
    for (uint32_t n = 0; n < count; n += 100) ASSERT_EQ(Values(lists, n), expected);
  }
  lists.Save();
  for (uint32_t n = 0; n < count; n++) ASSERT_EQ(Values(lists, n), expected);
}

TEST_F(IntegerListsTest, WaitForTheWriter) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  pid_t writer = StartProcess([&] {
    IntegerLists lists(directory);
    (void)!write(ends[1], "x", 1);
    usleep(20'000);
    for (int32_t value = 0; value < 1000; value++) lists.Append(5, value);
    lists.Save();
    return 0;
  });
  char started;
  ASSERT_EQ(read(ends[0], &started, 1), 1);
  // Opening has to wait until the writer is done. A reader that didn't wait would find the list
  // still empty.
  EXPECT_EQ(IntegerLists(directory, true).CountValues(5), 1000u);
  EXPECT_EQ(WaitForProcess(writer), 0);
}

}  // namespace
