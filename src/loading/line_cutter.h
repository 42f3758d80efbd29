#pragma once

#include <cstddef>
#include <string_view>

#include "base/regexp.h"

struct LogFormatOptions;

// Cuts raw log data into lines, in place. A line ends with LF, CR or both. By options of the format, line
// ends inside double quotes and behind lines that match an expression belong to the line.
class LineCutter {
 public:
  // Quotes that are never closed, and data that is no text, must not gather in memory: longer lines are cut here.
  static constexpr size_t longestLine = 16 << 20;

  // The options must live as long: a header line may change the separator of a table.
  LineCutter(const LogFormatOptions& options);

  // The next line of the data from `at` on, without its end; `at` moves behind it. False when the rest is no whole
  // line: it comes again in front of the next data. With `last` there is no next data, and the rest is a line.
  bool Next(char*& at, char* end, bool last, std::string_view& line);

 private:
  static char* FindLineEnd(char* from, char* end);
  bool GoesOnBehind(std::string_view text, bool beginsInQuotes) const;
  char* FindEndOutsideQuotes(char* from, char* end, bool last);
  bool AwaitMore();

  const LogFormatOptions& options;
  Regexp continued;  // lines that go on behind their end; not valid without the option
  // No quote up to here closes a value that was opened before, so that nobody has to look there again.
  char* openUpTo = nullptr;
};
