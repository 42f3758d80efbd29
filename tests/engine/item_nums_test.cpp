/*
 * Checks a table that numbers texts, working on real files in a scratch directory. Number 1
 * belongs to the empty text, so the first text added to a new table gets 2. Many tests follow one
 * path: GetNumFromItem with true adds texts, Save or the end of the object leaves the files
 * behind, a test may then damage a file by hand, and a table opened afterwards has to give the
 * same numbers and texts or raise an error. Later tests bring in a second process, a full disk and
 * a writer killed at random moments.
 */
#include "engine/items/item_nums.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "base/errors.h"
#include "support/error_of.h"
#include "support/full_disk.h"
#include "support/killed_writer.h"
#include "support/scratch_directory.h"

using testing::HasSubstr;

using namespace std::string_literals;

namespace {

struct ItemNumsTest : testing::Test {
  ScratchDirectory scratch;
  std::string directory = scratch + "items/page";

  // Reads a file as 32-bit words in the byte order of this machine. Up to three bytes behind the
  // last full word are dropped.
  std::vector<uint32_t> Words(const std::string& name) {
    std::string bytes = scratch.Read("items/page/" + name);
    std::vector<uint32_t> words(bytes.size() / 4);
    memcpy(words.data(), bytes.data(), words.size() * 4);
    return words;
  }
  // The first word of the file counts the used places of 8 bytes, and the first place holds that
  // count itself. So the texts begin at byte 8 and fill used - 1 places; spare room behind them is
  // cut off.
  std::string Texts() {
    const uint32_t used = Words("texts")[0];
    return scratch.Read("items/page/texts").substr(8, (used - 1) * 8);
  }
};

constexpr bool readOnly = true;
constexpr bool writable = false;

TEST_F(ItemNumsTest, WritesItsFilesAsTheyAreDescribed) {
  ItemNums items(directory, {}, writable);
  EXPECT_EQ(items.GetNumItems(), 1u);
  EXPECT_EQ(items.GetNumFromItem("", false), 1u);
  for (const char* method : {"GET", "POST", "longer than 8", "404"}) items.GetNumFromItem(method, true);
  items.Save();

  // The second word is the highest number: the empty text and the four methods make 5.
  EXPECT_EQ(Words("header"), (std::vector<uint32_t>{12, 5, 0}));
  // Zeros fill each text up to a multiple of 8 bytes, so the 13 characters of the third method
  // take 16. The zero before 404 is written with three digits, because a shorter octal escape
  // would swallow the 4.
  EXPECT_EQ(Texts(), "\0\0\0\0\0\0\0\0GET\0\0\0\0\0POST\0\0\0\0longer than 8\0\0\000404\0\0\0\0\0"s);
  // Offsets count places, not bytes: 0 is the head of the file, 1 the empty text, 2 GET, 3 POST, 4
  // and 5 the long text, and 6 is 404.
  EXPECT_EQ(Words("offsets_by_num")[5], 6u);
}

TEST_F(ItemNumsTest, GoesOnWithFilesOfFormerVersions) {
  const auto words = [](const std::vector<uint32_t>& values) {
    return std::string(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(uint32_t));
  };
  std::vector<uint32_t> offsets(1000);
  // In this layout offsets count bytes from the start of the pool: the empty text is at 4 behind
  // the size, GET at 5 and POST at 9.
  for (uint32_t n : {1, 2, 3}) offsets[n] = std::vector{0, 4, 5, 9}[n];
  // The used size includes its own four bytes: 4 + 1 + 4 + 5 = 14, each text with its ending zero.
  scratch.Write("items/page/pool", words({14}) + "\0GET\0POST\0"s + std::string(100, '\0'));
  scratch.Write("items/page/offsets_by_num", words(offsets));
  scratch.Write("items/page/header", words({12, 3, 0}));
  EXPECT_STREQ(ItemNums(directory, {}, readOnly).GetItemFromNum(3), "POST");
  {
    ItemNums items(directory, {}, writable);
    EXPECT_EQ(items.GetNumFromItem("GET", true), 2u);
    EXPECT_EQ(items.GetNumFromItem("HEAD", true), 4u);
    items.Save();
  }
  EXPECT_STREQ(ItemNums(directory, {}, readOnly).GetItemFromNum(4), "HEAD");
  // HEAD is appended at byte 14 without filling up, and with its ending zero the used size becomes
  // 19.
  EXPECT_EQ(scratch.Read("items/page/pool").substr(0, 20), words({19}) + "\0GET\0POST\0HEAD\0\0"s);
  EXPECT_FALSE(std::filesystem::exists(directory + "/texts"));
}

TEST_F(ItemNumsTest, HasRoomForManyTexts) {
  const std::string path = directory + "/texts";
  // Pretends that the given number of places is in use, so that the next text lands behind them,
  // without writing gigabytes. The file is opened for reading and writing, as writing alone would
  // empty it.
  const auto addBehind = [&](uint32_t usedPlaces, const std::string& text) {
    std::fstream(path, std::ios::in | std::ios::out).write(reinterpret_cast<const char*>(&usedPlaces), 4);
    std::filesystem::resize_file(path, (uint64_t{usedPlaces} + 100) * 8);  // takes no room on the disk
    return ItemNums(directory, {}, writable).GetNumFromItem(text, true);
  };
  // The unnamed table is gone at the end of this statement, before addBehind changes its file.
  ItemNums(directory, {}, writable).GetNumFromItem("first", true);
  EXPECT_EQ(addBehind(0xFFFF'FFF0, "at 32 GB"), 3u);
  // So near the end of the 32-bit range the text must be refused. If the place wrapped round, it
  // would point at the beginning of the file.
  EXPECT_THAT(ErrorOf([&] { addBehind(0xFFFF'FFFD, "one more"); }), HasSubstr("ERROR_ITEM_TABLE_FULL"));
  ItemNums items(directory, {}, readOnly);
  EXPECT_STREQ(items.GetItemFromNum(2), "first");
  EXPECT_STREQ(items.GetItemFromNum(3), "at 32 GB");
  EXPECT_EQ(items.GetNumFromItem("at 32 GB", false), 3u);
}

TEST_F(ItemNumsTest, KeepsNumbersWhileFilesGrowAndChange) {
  // Odd and even numbers give texts of different shape and length, and the number within keeps
  // them distinct.
  auto text = [](uint32_t n) {
    return n % 2 ? "/page" + std::to_string(n) : "/img/" + std::to_string(n) + "/00000000.gif";
  };
  uint32_t count = 1;
  for (uint32_t end : {2u, 300u, 500u, 20'000u, 20'001u}) {  // the index grows in its place, or is written anew
    ItemNums items(directory, {}, writable);
    ASSERT_EQ(items.GetNumItems(), count);
    // Numbers up to count are found again and those above it are added; both must come out as n.
    for (uint32_t n = 2; n <= end; n++) ASSERT_EQ(items.GetNumFromItem(text(n), true), n);
    count = end;
    items.Save();
    ItemNums reader(directory, {}, readOnly);
    for (uint32_t n = 2; n <= end; n++) {
      ASSERT_EQ(reader.GetNumFromItem(text(n), false), n);
      ASSERT_EQ(reader.GetItemFromNum(n), text(n));
    }
    // A reader cannot add, so an unknown text gives 0 even when adding is asked for.
    EXPECT_EQ(reader.GetNumFromItem("/new", true), 0u);
    EXPECT_EQ(reader.GetItemFromNum(end + 1), nullptr);
  }
}

TEST_F(ItemNumsTest, TellsItemsApartByTheRulesOfTheField) {
  // Both texts go into one table under the given rules, and same tells whether they must share a
  // number. Folding case covers ASCII letters alone: [ and { differ by the same bit as A and a,
  // and so do the last bytes of the two accented letters. The addresses ending in 97 and 65, the
  // codes of a and A, must stay apart although they are packed into bytes.
  struct Case {
    ItemRules rules;
    std::string first, second;
    bool same;
  } cases[] = {
      {{.caseSensitive = true}, "ABC", "abc", false},
      {{.caseSensitive = false}, "/A-long/Path[", "/a-LONG/paTH[", true},
      {{.caseSensitive = false}, "a[", "a{", false},
      {{.caseSensitive = false}, "\xC3\xA9", "\xC3\x89", false},
      {{.longestItem = 3}, "abcd", "abce", true},
      {{.caseSensitive = false, .packsIpAddresses = true}, "10.0.2.97", "10.0.2.65", false},
      {{.caseSensitive = false, .packsIpAddresses = true}, "Host", "hoST", true},
      {{.packsIpAddresses = true}, "010.0.2.1", "10.0.2.1", false},
      {{}, std::string("a\0b", 3), "a", true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.first);
    // Each case needs an empty table, as texts of the former case would be found again under other
    // rules.
    std::filesystem::remove_all(scratch + "items");
    uint32_t first;
    {
      ItemNums items(directory, c.rules, writable);
      first = items.GetNumFromItem(c.first, true);
      items.Save();
    }
    // Opened anew, so the first text has to be found through the files and not through memory.
    ItemNums items(directory, c.rules, writable);
    EXPECT_EQ(items.GetNumFromItem(c.first, false), first);
    EXPECT_EQ(items.GetNumFromItem(c.second, true) == first, c.same);
  }
}

TEST_F(ItemNumsTest, PacksIpAddresses) {
  ItemNums items(directory, {.packsIpAddresses = true}, writable);
  // The first three are proper addresses. The others have a leading zero, a part above 255, too
  // many or too few parts or no numbers, and must come back letter for letter.
  std::vector<std::string> texts = {"10.0.2.1",  "0.0.0.0",   "255.42.1.0", "010.0.2.1", "1.2.3",
                                    "1.2.3.256", "1.2.3.4.5", "1.2.3.",     "1..2.3",    "host.example.com"};
  for (const std::string& text : texts) items.GetNumFromItem(text, true);
  for (size_t i = 0; i < texts.size(); i++) EXPECT_EQ(items.GetItemFromNum(i + 2), texts[i]);
  EXPECT_THAT(Texts(), testing::StartsWith("\2\0\0\0\0\0\0\0\x21\x0A\x2A\2\1\0\0\0\xF1****\0\0\0\x81\xFF*\1*\0\0\0\2"
                                           "010.0.2.1\0\0\0\0\0\0"s));
}

TEST_F(ItemNumsTest, StoresTextsUnderGivenNumbers) {
  ItemNums items(directory, {}, writable);
  items.AddItemWithNum(5000, "far");
  items.AddItemWithNum(7, "old");
  items.AddItemWithNum(7, "new");
  // New numbers follow the highest one, so the gaps that AddItemWithNum leaves are not filled.
  EXPECT_EQ(items.GetNumFromItem("next", true), 5001u);
  EXPECT_EQ(items.GetNumFromItem("new", false), 7u);
  // Storing a second text under 7 must also take the first one out of the search.
  EXPECT_EQ(items.GetNumFromItem("old", false), 0u);
  EXPECT_EQ(items.GetItemFromNum(6), nullptr);

  // A read-only table can be filled by CopyItemsTo, while AddItemWithNum on it throws.
  // WriteCacheToDisk then stores the copy in a directory of its own.
  ItemNums copy("", {}, readOnly);
  items.CopyItemsTo(copy);
  EXPECT_THROW(copy.AddItemWithNum(8, "x"), Error);
  copy.WriteCacheToDisk(scratch + "copy");
  ItemNums stored(scratch + "copy", {}, readOnly);
  // The count is the highest number, gaps included.
  EXPECT_EQ(stored.GetNumItems(), 5001u);
  EXPECT_STREQ(stored.GetItemFromNum(7), "new");
  EXPECT_EQ(stored.GetNumFromItem("far", false), 5000u);
}

// Lets a check compute the text that belongs to a number, such as 3/000 for 3. Lengths vary with n
// % 50, and the leading number keeps the texts distinct.
std::string TextOfNum(uint32_t n) {
  return std::to_string(n) + "/" + std::string(n % 50, '0');
}

TEST_F(ItemNumsTest, FindsWhatAnotherProcessAddsMeanwhile) {
  ItemNums items(directory, {}, writable);
  auto addUpTo = [&](uint32_t end) {
    while (items.GetNumItems() < end) items.GetNumFromItem(TextOfNum(items.GetNumItems() + 1), true);
  };
  addUpTo(500);
  items.Save();
  ItemNums reader(directory, {}, readOnly);
  for (uint32_t end : {500u, 501u, 20'000u}) {
    // No Save follows, so the reader, opened at 500 items, must notice the additions by itself, be
    // it one or thousands.
    addUpTo(end);
    EXPECT_EQ(reader.GetNumFromItem(TextOfNum(end), false), end);
    EXPECT_EQ(reader.GetNumFromItem(TextOfNum(2), false), 2u);
  }
}

TEST_F(ItemNumsTest, FindsAndRepairsItemsWithoutText) {
  {
    ItemNums items(directory, {}, writable);
    items.AddItemWithNum(3, "three");
    items.Save();
  }
  ItemNums items(directory, {}, writable);
  // Number 2 was a gap below 3. An empty text there counts as an error, since the empty text
  // belongs to number 1.
  items.AddItemWithNum(2, "");
  std::ostringstream report;
  items.CheckAndRepair(true, report);
  EXPECT_THAT(report.str(), HasSubstr("NOW itemnum 2 is 'item#2'"));
  EXPECT_THAT(report.str(), HasSubstr("checked items 1 through 3; found 1 errors"));
  std::ostringstream dump;
  items.Dump(dump);
  EXPECT_THAT(dump.str(), HasSubstr("numitems: 3\n  num 1: \n  num 2: item#2\n  num 3: three\n"));
  // The dump shows bytes: the head and the empty text take 8 each, so the third item starts at 16.
  EXPECT_THAT(dump.str(), HasSubstr("  num 3 -> offset 16\n"));
  EXPECT_EQ(items.GetNumFromItem("", false), 1u);

  EXPECT_EQ(items.GetStatistics().used, 3 * 16 + 40u);
}

TEST_F(ItemNumsTest, TextsThatTheDiskHasChangedAreAnError) {
  ItemNums(directory, {}, writable).GetNumFromItem("GET", true);
  std::filesystem::remove(directory + "/sums_by_num");  // as an older version leaves it
  {
    ItemNums items(directory, {}, writable);
    items.GetNumFromItem("POST", true);
    items.Save();
  }
  // Flips the lowest bit of one byte, so the file keeps its size.
  const auto change = [&](const char* file, size_t place) {
    std::string bytes = scratch.Read(std::string("items/page/") + file);
    bytes[place] ^= 1;
    scratch.Write(std::string("items/page/") + file, bytes);
  };
  // GET lies in place 2, from byte 16 on, so this changes its second letter.
  change("texts", 17);           // GET
  // Byte 12 begins the offset of item 3. It turns place 3 into 2, where a readable text lies, so
  // the error has to come from more than a broken offset.
  change("offsets_by_num", 12);  // POST
  const auto isChanged = HasSubstr("ERROR_ITEM_CHANGED");
  {
    ItemNums items(directory, {}, readOnly);
    EXPECT_STREQ(items.GetItemFromNum(1), "");
    for (uint32_t item : {2, 3}) EXPECT_THAT(ErrorOf([&] { items.GetItemFromNum(item); }), isChanged) << item;
    // A search must not answer 0 here, or a caller could take the text for a new one.
    EXPECT_THAT(ErrorOf([&] { items.GetNumFromItem("GET", false); }), isChanged);
  }
  ItemNums items(directory, {}, writable);
  std::ostringstream out;
  EXPECT_EQ(items.CheckAndRepair(true, out), 2u);
  EXPECT_STREQ(items.GetItemFromNum(2), "item#2");
  // The first check has put replacement texts in place of both items, so nothing is left to find.
  EXPECT_EQ(items.CheckAndRepair(false, out), 0u);
}

// Else rows would lose their texts, or get those of later items.
TEST_F(ItemNumsTest, KeepsAllItemsThoughTheDiskHasChangedTheHighestNumber) {
  constexpr uint32_t count = 300;
  {
    ItemNums items(directory, {}, writable);
    for (uint32_t n = 2; n < count; n++) items.GetNumFromItem(std::to_string(n), true);
    items.AddItemWithNum(count, "300");
    items.Save();
  }
  const std::string written = scratch.Read("items/page/header");
  // Tries each single bit of the header, for a reader and for a writer.
  for (size_t bit = 0; bit < written.size() * 8; bit++) {
    std::string changed = written;
    changed[bit / 8] ^= static_cast<char>(1 << bit % 8);
    for (const bool access : {readOnly, writable}) {
      // Written again for each access, because a writer may have put the header right.
      scratch.Write("items/page/header", changed);
      const std::string error = ErrorOf([&] {
        ItemNums items(directory, {}, access);
        for (uint32_t n = 2; n <= count; n++) ASSERT_EQ(items.GetItemFromNum(n), std::to_string(n)) << bit;
        ASSERT_EQ(items.GetNumFromItem("300", false), count) << bit;
      });
      // Either the table finds the items in spite of the change or it refuses to open; a wrong or
      // missing text fails the assertions above.
      EXPECT_THAT(error, testing::AnyOf("no error", HasSubstr("ERROR_ITEM_TABLE_DAMAGED"))) << bit;
    }
  }
}

// Else the text would get a second number, and reports would show it twice.
TEST_F(ItemNumsTest, FindsItemsThoughTheDiskHasChangedTheIndex) {
  constexpr uint32_t count = 300;
  {
    ItemNums items(directory, {}, writable);
    for (uint32_t n = 2; n <= count; n++) items.GetNumFromItem(std::to_string(n), true);
    items.Save();
  }
  const std::string written = scratch.Read("items/page/index");
  for (size_t place = 0; place < written.size(); place += 37) {
    std::string changed = written;
    changed[place] ^= 1;
    scratch.Write("items/page/index", changed);
    ItemNums items(directory, {}, writable);
    // Asks with true, so a text that the damaged index hides would show up as a number above 300.
    for (uint32_t n = 2; n <= count; n++) ASSERT_EQ(items.GetNumFromItem(std::to_string(n), true), n) << place;
  }
}

TEST_F(ItemNumsTest, FindsItemsAfterTheRulesOfTheFieldChanged) {
  {
    ItemNums items(directory, {}, writable);
    for (const char* text : {"first", "second"}) items.GetNumFromItem(text, true);
    items.Save();
  }
  for (ItemRules rules : {ItemRules{.caseSensitive = false}, ItemRules{}}) {
    // The reader comes first and meets the files as the former rules left them, before a writer
    // can adapt them.
    for (bool access : {readOnly, writable}) {
      ItemNums items(directory, rules, access);
      EXPECT_EQ(items.GetNumFromItem("first", true), 2u);
      EXPECT_EQ(items.GetNumFromItem("second", true), 3u);
      items.Save();
    }
  }
}

// Adds items as fast as it can, and reports which numbers they get.
void AddItemsForever(const std::string& directory, const Report& report) {
  ItemNums items(directory, {}, writable);
  // Goes on behind what earlier, killed writers left, so that n and the number received should
  // agree.
  for (uint32_t n = items.GetNumItems() + 1;; n++) {
    uint32_t itemnum = items.GetNumFromItem(TextOfNum(n), true);
    // Reports every 50th number and any that differs from the expected one.
    if (n % 50 == 0 || itemnum != n) report(itemnum);
    if (n % 1000 == 0) items.Save();
  }
}

TEST_F(ItemNumsTest, SurvivesAKilledWriterWhileAReaderLooksOn) {
  // Checks the items from first on in both directions and requires that the count has not fallen
  // below first.
  auto checkItems = [&](bool access, uint32_t first, uint32_t step) {
    ItemNums items(directory, {}, access);
    uint32_t count = items.GetNumItems();
    // Item 1 is the empty text and not TextOfNum(1), so the check starts at 2 or above.
    for (uint32_t n = std::max(first, 2u); n <= count; n += step) {
      ASSERT_EQ(items.GetItemFromNum(n), TextOfNum(n));
      ASSERT_EQ(items.GetNumFromItem(TextOfNum(n), false), n);
    }
    ASSERT_GE(count, first);
  };
  uint32_t known = 0;
  // A fixed seed gives the same sequence of report counts in each run.
  srandom(1);
  // An assertion that fails in checkItems leaves just that lambda, so the loop has to ask for the
  // failure itself.
  for (int round = 0; round < 200 && !HasFatalFailure(); round++) {
    size_t reportsBeforeKill = random() % 20;
    auto lookOn = [&] {
      if (round % 4 == 0) checkItems(readOnly, known, 1);
    };
    std::vector<uint32_t> reports =
        RunAndKill([&](const Report& report) { AddItemsForever(directory, report); }, reportsBeforeKill, lookOn);
    ASSERT_GE(reports.size(), reportsBeforeKill);
    if (!reports.empty()) known = reports.back();
    // Looks closely at the items from the last reported one on, where the kill may have struck.
    // Odd rounds open the files with a reader first, even rounds with a writer.
    checkItems(round % 2 ? readOnly : writable, known, 1);
    // Then samples the whole table, as damage could also lie far from its end.
    checkItems(readOnly, 0, 97);
    if (known < 10'000) continue;
    std::filesystem::remove_all(directory.c_str());
    known = 0;
  }
}

TEST_F(ItemNumsTest, GoesOnWhenTheDiskIsNoLongerFull) {
  ItemNums items(directory, {}, writable);
  uint32_t n = 1;
  {
    // The limit holds until the end of this block. The endless loop within is left by the
    // exception, and n then is the last number that was stored.
    FullDisk disk(50'000);
    EXPECT_THROW(
        {
          for (;; n++) items.GetNumFromItem(TextOfNum(n + 1), true);
        },
        Error);
    EXPECT_THROW(items.GetNumFromItem(TextOfNum(n + 1), true), Error);
  }
  // Two failed attempts must not have used up a number, so the same object gives n + 1 once there
  // is room.
  EXPECT_EQ(items.GetNumItems(), n);
  EXPECT_EQ(items.GetNumFromItem(TextOfNum(n + 1), true), n + 1);
  items.Save();
  for (uint32_t known = 2; known <= n + 1; known++) ASSERT_EQ(items.GetItemFromNum(known), TextOfNum(known));
}

TEST_F(ItemNumsTest, RepairsOrRefusesWhatAStoppedMachineLeft) {
  {
    ItemNums items(directory, {}, writable);
    items.GetNumFromItem("first", true);
    items.GetNumFromItem("second", true);
    items.Save();
  }
  std::string path = scratch + "items/page/";
  // The used size and the header are older than the texts.
  const std::string texts = scratch.Read("items/page/texts");
  // A used size of 1 covers just the head of the file, as if no text had been stored.
  scratch.Write("items/page/texts", "\1\0\0\0"s + texts.substr(4));
  scratch.Write("items/page/header", std::string(12, '\0'));
  EXPECT_EQ(ItemNums(directory, {}, readOnly).GetNumFromItem("second", false), 3u);
  {
    ItemNums items(directory, {}, writable);
    // Had the table believed the old sizes, this text would get number 2 and overwrite the first.
    EXPECT_EQ(items.GetNumFromItem("third", true), 4u);
    EXPECT_STREQ(items.GetItemFromNum(2), "first");
    EXPECT_EQ(items.GetNumFromItem("second", true), 3u);
    items.Save();
  }
  // Some pages of the index never reached the disk.
  std::string index = scratch.Read("items/page/index");
  // Keeps the first 24 bytes and the length of the index, so the loss shows only in its contents.
  scratch.Write("items/page/index", index.substr(0, 24) + std::string(index.size() - 24, '\0'));
  EXPECT_EQ(ItemNums(directory, {}, readOnly).GetNumFromItem("second", false), 3u);
  EXPECT_EQ(ItemNums(directory, {}, writable).GetNumFromItem("third", true), 4u);
  scratch.Write("items/page/index", "");
  EXPECT_EQ(ItemNums(directory, {}, readOnly).GetNumFromItem("first", false), 2u);
  // There are not as many items as the header says.
  scratch.Write("items/page/offsets_by_num", "");
  // Without the offsets nothing leads to the texts, so opening fails instead of giving an empty
  // table.
  EXPECT_THROW(ItemNums(directory, {}, readOnly), Error);
  // Too short even for the word that holds the used size.
  scratch.Write("items/page/texts", "abc");
  EXPECT_THROW(ItemNums(directory, {}, writable), Error);
}

}  // namespace
