#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

// The logs that the program itself writes, a line at a time.
constexpr off_t largestLog = 100 << 20;

// Appends a line, in one piece, so that lines of several processes never mix. A log that has reached the largest size
// becomes "<path>.1" first, in place of an older one: strangers who cause lines never fill the disk. A log that cannot
// be opened is passed over, and so is a line for which the disk has no room.
void AppendLogLine(const std::string& path, std::string_view line, off_t largest = largestLog);
