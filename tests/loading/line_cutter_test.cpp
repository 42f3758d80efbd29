#include "loading/line_cutter.h"

#include <gmock/gmock.h>

#include "logs/entries/log_options.h"
#include "support/test_context.h"

using testing::ElementsAre;

class LineCutterTest : public testing::Test, protected TestContext {
 protected:
  using Lines = std::vector<std::string>;
  // Cuts the data as it comes in blocks of each size, and expects the same lines every time.
  void Expect(std::string_view data, const Lines& expected) {
    for (size_t blockSize = 1; blockSize <= data.size(); blockSize++) {
      EXPECT_EQ(Cut(data, blockSize), expected) << "in blocks of " << blockSize;
    }
  }

  LogFormatOptions options{};

 private:
  Lines Cut(std::string_view data, size_t blockSize) {
    LineCutter cutter(options);
    Lines lines;
    std::string waiting;
    for (size_t at = 0; at <= data.size(); at += blockSize) {
      waiting += data.substr(at, blockSize);
      char* next = waiting.data();
      char* end = next + waiting.size();
      bool last = at + blockSize > data.size();
      for (std::string_view line; cutter.Next(next, end, last, line);) lines.emplace_back(line);
      waiting.erase(0, static_cast<size_t>(next - waiting.data()));
    }
    return lines;
  }
};

TEST_F(LineCutterTest, CutsAtEveryKindOfLineEnd) {
  Expect("a\nb\r\n\r\nc\rd\"\ne\"", {"a", "b", "", "c", "d\"", "e\""});
}

TEST_F(LineCutterTest, KeepsLinesTogetherThatTheFormatJoins) {
  options.allowNewlinesInsideQuotes = true;
  Expect("a,\"b\nc\"\nd\n", {"a,\"b\nc\"", "d"});
  Expect("a\nb\"\nc\nd", {"a", "b\"", "c", "d"});

  options.fieldSeparator = ",";
  options.quotesBeginValues = true;
  Expect("a, \"b\nc\"\"\nd\",e\n27\" f\n\"\"\"g\"\n\\\"h,\"i\\\"\n",
         {"a, \"b\nc\"\"\nd\",e", "27\" f", "\"\"\"g\"", "\\\"h,\"i\\\""});
  options.backslashEscapes = true;
  Expect("\"a\\\"\nb\\\\\"\nc\n", {"\"a\\\"\nb\\\\\"", "c"});

  options = {.ignoreNewlinesAfterLogLineRegexp = ":$"};
  Expect("a:\r\nb:\nc\nd", {"a:$$b:$c", "d"});
}

// PHP writes a quote behind a backslash as it is, so that a value seems to go on for the rest of the table.
TEST_F(LineCutterTest, ValuesThatNeverEndEndWithTheirLine) {
  options = {.fieldSeparator = ",", .quotesBeginValues = true, .allowNewlinesInsideQuotes = true};
  Expect("a,\"b\\\"c,\"\nd,\"e\\\"f,\"\ng", {"a,\"b\\\"c,\"", "d,\"e\\\"f,\"", "g"});
}
