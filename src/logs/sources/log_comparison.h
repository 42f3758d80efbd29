#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "logs/sources/read_lines.h"

// The lines that a log begins with, as far as they have a time. They tell whether it is a new one.
class FirstLines {
 public:
  // Of the first one, only the end may be left.
  static constexpr size_t fewest = 2;

  FirstLines(const LineDigests& itsDigests, size_t mostLines) : digests(itsDigests), mostLines(mostLines) {}

  // For FileText::LookAhead.
  size_t Add(std::string_view text);
  const std::vector<uint64_t>& Get() const { return lines; }
  // Whether the log begins with one of these.
  bool BeginWith(const DigestCounts& read) const;
  bool HaveAnyOf(const DigestCounts& read) const;
  // Whether so many of them are among these that it is no chance. A log that was rotated within a second may go on with
  // the same lines as the one before.
  bool AreAmong(const DigestCounts& read) const;

 private:
  LineDigests digests;
  const size_t mostLines;
  size_t length = 0;
  std::vector<uint64_t> lines, seconds;
};

// Compares a log with the lines that were read before, and says whether it is made of them.
class LogComparison {
 public:
  LogComparison(const LineDigests& itsDigests, const DigestCounts& known) : digests(itsDigests), known(known) {}

  // For FileText::LookAhead.
  size_t Add(std::string_view text);
  // Whether nearly all lines between known ones are known, and so many different ones that this is no chance: programs
  // say the same again and again, and when summer time ends an hour comes twice.
  bool IsMadeOfKnownLines();
  // Whether it is a table that was written anew, whatever share of its rows was changed. Where some of its own rows are
  // equal, new ones may equal known ones by chance.
  bool HasKnownRows() const {
    constexpr uint64_t fewestRows = 10;
    return numKnown >= fewestRows && !hasEqualRows;
  }
  bool HasOnlyKnownLines() { return IsMadeOfKnownLines() && numBehind == 0 && numKnown == numBetween; }
  // Before the first new line behind the last known one, in bytes from the start. Nowhere when the log has none: more
  // known ones may come, as in a copy that is being written.
  uint64_t GetEndOfKnown() const { return numBehind > 0 ? startOfNew : UINT64_MAX; }

 private:
  void AddLine(std::string_view line, uint64_t end);

  LineDigests digests;
  const DigestCounts& known;
  uint64_t length = 0;
  std::string lastLine;  // it may lack its end
  uint64_t startOfNew = 0;
  uint64_t numKnown = 0, numBetween = 0;  // from the first known line to the last one
  uint64_t numBehind = 0;                 // since then
  std::set<uint64_t> seconds, hours;      // of known lines, as many as matter
  std::unordered_set<uint64_t> texts;     // the same
  std::unordered_set<uint64_t> rows;      // lines that differ, as many as matter
  bool hasEqualRows = false;
};
