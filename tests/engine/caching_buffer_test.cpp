/*
 * Checks that CachingBuffer behaves like a plain string of bytes backed by a file. Writes inside,
 * across and behind the end must be readable at once and reach the file on a flush or on
 * destruction. Further tests cover positions beyond 32 bits, a disk that fills up during a flush,
 * and the messages for reads past the end and writes to a read-only file.
 */
#include "engine/items/caching_buffer.h"

#include <gmock/gmock.h>

#include "base/errors.h"
#include "support/error_of.h"
#include "support/full_disk.h"
#include "support/scratch_directory.h"

using testing::HasSubstr;

namespace {

struct CachingBufferTest : testing::Test {
  ScratchDirectory scratch;
  std::string path = scratch + "data.tbl";

  std::string ReadAll(CachingBuffer& buffer) {
    return {buffer.GetBytes(0, buffer.GetFileSize()), buffer.GetFileSize()};
  }
};

TEST_F(CachingBufferTest, KeepsWhatIsWrittenAnywhere) {
  // Random writes around the end of the file, across it and far behind it, against a plain string.
  std::string expected;
  srandom(1);
  for (int round = 0; round < 3; round++) {
    // Each round opens the file that the last one left, so its size also shows whether everything
    // was written.
    CachingBuffer buffer(path, false);
    ASSERT_EQ(buffer.GetFileSize(), expected.size());
    for (int i = 0; i < 3000; i++) {
      size_t length = 1 + random() % 100;
      // Three times a round the write starts 1.1 million bytes behind the end; the others fall
      // anywhere up to 199 bytes behind it.
      size_t position = i % 1000 == 0 ? expected.size() + 1'100'000 : random() % (expected.size() + 200);
      std::string bytes(length, static_cast<char>('a' + i % 26));
      // Fills the gap with zero bytes, which is what the buffer has to return for places nobody
      // wrote to.
      if (position + length > expected.size()) expected.resize(position + length);
      expected.replace(position, length, bytes);
      buffer.Write(position, bytes.data(), length);
      std::string back(length, 0);
      buffer.Read(position, back.data(), length);
      ASSERT_EQ(back, bytes);
    }
    ASSERT_TRUE(ReadAll(buffer) == expected);
    if (round < 2) buffer.Flush();  // the last one writes the rest as it is destroyed
  }
  EXPECT_TRUE(scratch.Read("data.tbl") == expected);
}

TEST_F(CachingBufferTest, ReadsBehindFourGigabytes) {
  uint64_t position = (uint64_t{1} << 32) + 5;
  scratch.Write("data.tbl", "start");
  std::filesystem::resize_file(path, position);  // takes no space
  CachingBuffer buffer(path, false);
  // Starts two bytes before the end and goes two beyond it, so the file grows to position + 2. A
  // position cut to 32 bits would land near the start of the file.
  buffer.Write(position - 2, "abcd", 4);
  // The first byte comes from the untouched space and is zero, so the expected string needs its
  // length given.
  EXPECT_EQ(std::string(buffer.GetBytes(position - 3, 5), 5), std::string("\0abcd", 5));
  buffer.Flush();
  EXPECT_EQ(std::filesystem::file_size(path), position + 2);
}

TEST_F(CachingBufferTest, WritesAcrossTheEndWhenMuchIsGathered) {
  std::string expected(1'000'000, 'a');
  CachingBuffer buffer(path, false);
  buffer.Write(0, expected.data(), expected.size());
  std::string across(100'000, 'b');
  // Ten bytes replace the end of the first write and 99,990 extend it, while the first million may
  // still be waiting in memory.
  buffer.Write(expected.size() - 10, across.data(), across.size());
  expected.replace(expected.size() - 10, 10, across);
  EXPECT_TRUE(ReadAll(buffer) == expected);
}

TEST_F(CachingBufferTest, WritesEverythingOnceWhenTheDiskIsNoLongerFull) {
  std::string expected = "start";
  scratch.Write("data.tbl", expected);
  CachingBuffer buffer(path, false);
  for (char c = 'a'; c <= 'z'; c++) expected.append(10'000, c);
  buffer.Write(5, expected.data() + 5, expected.size() - 5);
  {
    // Room for 50,000 of the 260,000 new bytes. The flush fails partway, and the buffer must still
    // have everything afterwards.
    FullDisk disk(50'000);
    EXPECT_THROW(buffer.Flush(), Error);
  }
  EXPECT_TRUE(ReadAll(buffer) == expected);
  // No second Flush is called, so reading everything back must also have brought the waiting bytes
  // to the file.
  EXPECT_TRUE(scratch.Read("data.tbl") == expected);
}

TEST_F(CachingBufferTest, TellsWhatIsWrong) {
  scratch.Write("data.tbl", "abc");
  char bytes[8];
  CachingBuffer buffer(path, true);
  // Eight bytes from position 1 would end at 9, but the file has 3.
  EXPECT_THAT(ErrorOf([&] { buffer.Read(1, bytes, 8); }),
              HasSubstr("Attempt to read beyond end of " + path + " (fileSize=3); attempted to read from 1 to 9"));
  EXPECT_THAT(ErrorOf([&] { buffer.Write(0, "x", 1); }), HasSubstr(path + ", which is read-only"));
}

}  // namespace
