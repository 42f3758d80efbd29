/*
 * Checks the helpers that configuration values rest on: charset conversion, digests, encryption,
 * mapped files and splitting. The tests are independent of each other, and those that need files
 * work in scratch directories. Encryption depends on shared state, the directory set with
 * SetLogAnalysisInfoDirectory, so its test resets that at the end.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/charsets.h"
#include "base/digests.h"
#include "base/errors.h"
#include "base/mapped_file.h"
#include "base/split_string.h"
#include "config/encrypted_values.h"
#include "config/installation.h"
#include "support/plain_context.h"
#include "support/scratch_directory.h"

namespace {

TEST(Charsets, DropWhatTheTargetLacksAndKeepTheRest) {
  PlainContext ctx;
  std::string text;
  // Every hundredth character is a euro sign, which ISO-8859-1 lacks. Of 50,000 characters 500 are
  // dropped, and the other 49,500 take one byte each.
  for (int i = 0; i < 50'000; i++) text += i % 100 == 0 ? "€" : "ä";
  EXPECT_EQ(ConvertCharset(text, "UTF-8", "ISO-8859-1").length(), 49'500);
  // The byte ff is invalid in UTF-8 and c3 begins a character that is cut off, so a and b remain,
  // with two bytes each. The literal is split because b would otherwise be read as another hex
  // digit of the escape.
  EXPECT_EQ(ConvertCharset("a\xff"
                           "b\xc3",
                           "UTF-8", "UTF-16LE")
                .length(),
            4)
      << "broken characters";
  EXPECT_EQ(ConvertCharset("\xe4", "ISO-8859-1", "UTF-8"), "ä");
  EXPECT_EQ(ConvertCharset("", "UTF-8", "ISO-8859-1"), "");
  EXPECT_THROW(ConvertCharset("a", "UTF-8", "no-such-set"), Error);
  EXPECT_EQ(ConvertUTF8ToUCS2("aä€"), u"aä€");
  EXPECT_EQ(ConvertUCS2ToUTF8(u"aä€"), "aä€");
}

TEST(Digests, OfPasswords) {
  PlainContext ctx;
  EXPECT_EQ(ComputeMD5HexOfString(""), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(ComputeMD5HexOfString("abc"), "9098b617171e5464c43a69093fed6963");
  sstring hash = HashPassword("abc");
  // Equal passwords get different hashes, so a password has to be checked with IsPasswordOfHash,
  // not by comparing hashes.
  EXPECT_FALSE(hash == HashPassword("abc"));
  EXPECT_TRUE(IsPasswordOfHash("abc", hash));
  EXPECT_FALSE(IsPasswordOfHash("abd", hash));
  // A bare MD5 digest in hex is accepted as a hash too. The last broken one below is such a digest
  // with one digit missing.
  EXPECT_TRUE(IsPasswordOfHash("abc", "9098b617171e5464c43a69093fed6963"));
  for (const char* broken : {"", "scrypt:", "scrypt::", "900150983cd24fb0d6963f7d28e17f7"})
    EXPECT_FALSE(IsPasswordOfHash("abc", broken)) << broken;
}

TEST(EncryptedValues, NeedTheKeyOfTheirInstallation) {
  PlainContext ctx;
  ScratchDirectory first, second;
  SetLogAnalysisInfoDirectory(first.Path());
  sstring value = EncryptText("top$ecret");
  EXPECT_FALSE(value == EncryptText("top$ecret"));
  EXPECT_EQ(DecryptIfEncrypted(value), "top$ecret");
  EXPECT_EQ(DecryptIfEncrypted("plain"), "plain");
  EXPECT_EQ(DecryptText(EncryptText("")), "");
  struct stat key;
  ASSERT_EQ(stat((first + "EncryptionKey").c_str(), &key), 0);
  EXPECT_EQ(key.st_mode & 0777, 0600u);
  EXPECT_EQ(first.Count(), 1u);

  sstring changed = value;
  // Picks a digit that surely differs from the old one, as the encrypted text varies from run to
  // run.
  changed[40] = changed[40] == '0' ? '1' : '0';
  EXPECT_THROW(DecryptText(changed), Error);
  SetLogAnalysisInfoDirectory(second.Path());
  EXPECT_THROW(DecryptText(value), Error);
  SetLogAnalysisInfoDirectory("");
}

TEST(MappedFiles, GrowAndKeepTheirContents) {
  PlainContext ctx;
  ScratchDirectory scratch;
  {
    MappedFile file(scratch + "items", MappedFile::ReadWrite, 1000 * sizeof(uint32_t));
    file.Elements<uint32_t>()[999] = 7;
    file.Resize(1'000'000 * sizeof(uint32_t));
    file.Elements<uint32_t>()[999'999] = 8;
    // A size of 2 to the power of 60 bytes cannot be had. The failed call must leave the mapping
    // usable, which the next line checks.
    EXPECT_THROW(file.Resize(uint64_t{1} << 60), Error);
    EXPECT_EQ(file.Elements<uint32_t>()[999], 7u);
  }
  MappedFile file(scratch + "items", MappedFile::ReadOnly);
  EXPECT_EQ(file.Elements<uint32_t>().size(), 1'000'000u);
  EXPECT_EQ(file.Elements<uint32_t>()[999'999], 8u);
  EXPECT_EQ(file.Elements<uint32_t>()[1000], 0u);
  EXPECT_THROW(MappedFile(scratch + "missing", MappedFile::ReadOnly), Error);
}

// A process can have some 65,000 mappings.
TEST(MappedFiles, AreFollowedThroughManySmallSteps) {
  PlainContext ctx;
  ScratchDirectory scratch;
  // The writer comes first, since it creates the file that the reader opens.
  MappedFile writer(scratch + "pool", MappedFile::ReadWrite, 1), reader(scratch + "pool", MappedFile::ReadOnly);
  // With 70,000 steps this passes the limit above, so it would fail if every step left a mapping
  // behind.
  for (int i = 0; i < 70'000; i++) {
    writer.Append("x");
    reader.FollowGrowth();
  }
  EXPECT_EQ(reader.Data()[reader.Size() - 1], 'x');
}

TEST(SplitStrings, KeepEmptyPieces) {
  EXPECT_EQ(SplitString("a::b:", ":"), (std::vector<sstring>{"a", "", "b", ""}));
  EXPECT_EQ(SplitString("", ":"), (std::vector<sstring>{""}));
  EXPECT_EQ(SplitString("ab", ""), (std::vector<sstring>{"ab"}));
}

}  // namespace
