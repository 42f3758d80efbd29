#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/descriptor.h"
#include "engine/items/text_hash.h"
#include "logs/sources/line_time.h"

// Gives each line of a log a number of eight bytes. Nobody can write a line that has the one of another.
class LineDigests {
 public:
  explicit LineDigests(const HashSeeds& secret) : secret(secret) {}

  // Of the next line, without its end. Where it has no time it is known together with the last line that has one; there
  // is none for headers, and before the first time.
  std::optional<uint64_t> Read(std::string_view line);
  // Of that line.
  const LineTime& GetTime() const { return time; }

 private:
  HashSeeds secret;
  LineTimes times;
  LineTime time;
  uint64_t entry = 0;  // the last line that has a time
};

// The same lines may come again each year in logs that do not name it. Those of a log that begins so, and was written
// last at this time, were read since then; all in seconds since 1970, and 0 where nobody knows.
int64_t FindEarliestKnown(std::string_view beginning, int64_t written);
// When they count as read themselves.
int64_t GetTimeOfLines(std::string_view beginning, int64_t written);

// Calls `handle(line, end)` for each line of a text that has an end, with the place behind that. Returns the length of
// the rest, which comes again in front of the next text. What has no line ends for long is no line.
template <class Handle>
size_t ForEachLine(std::string_view text, Handle&& handle) {
  constexpr size_t longestLine = 1 << 20;
  size_t start = 0;
  for (size_t end; (end = text.find('\n', start)) != text.npos; start = end + 1)
    handle(text.substr(start, end - start), end + 1);
  return text.size() - start > longestLine ? 0 : text.size() - start;
}

// How often each of many lines was read, by their digests.
class DigestCounts {
 public:
  explicit DigestCounts(uint64_t mostDigests);
  void Add(std::span<const uint64_t> digests);
  bool Has(uint64_t digest) const { return (Find(digest) & countMask) > 0; }
  // False where it was not read, or was taken as often as that.
  bool Take(uint64_t digest);
  bool WasTaken(uint64_t digest) const { return (Find(digest) & takenMark) != 0; }
  uint64_t GetNumTaken() const { return numTaken; }

 private:
  static constexpr uint64_t countMask = 0x7FFF, takenMark = 0x8000, lastBits = countMask | takenMark;

  // Its slot, or the free one that it may have.
  const uint64_t& Find(uint64_t digest) const;

  std::vector<uint64_t> slots;  // a digest, with count and mark in place of its last bits, which tell the slot
  uint64_t numTaken = 0;
};

// Some of many lines, evenly spread.
class LineSample {
 public:
  void Add(uint64_t digest);
  const std::vector<uint64_t>& Get() const { return lines; }

 private:
  std::vector<uint64_t> lines;
  uint64_t share = 1;  // one of so many is there
};

// The lines of its logs that a database has read: the file main/read_lines. Only their digests are there, so that a log
// that was changed can be compared with them.
//
//   the secret of the digests  2 x 8 bytes
//   parts, each with
//     digest of the log's name 8
//     when it was read         8   seconds since 1970; without years in its dates: when it was written last; of what
//                                  comes only once, as the output of a command: when one of its lines came last, with
//                                  `outputMark`, which earlier versions did not set
//     number of lines          8
//     their digests            8 each
class ReadLines {
 public:
  static constexpr const char* fileName = "read_lines";
  static constexpr uint64_t mostLinesOfLog = 32 << 20;  // that a look-up reads

  ReadLines() : secret(NewHashSeeds()) {}

  // Goes on with the file in this directory, of which so many bytes count. False where it lacks some of them: then no
  // line is known.
  bool Open(const std::string& directory, uint64_t itsSize);
  LineDigests GetDigests() const { return LineDigests(secret); }

  // The lines that are added next are of this log, and count as read at this time.
  void StartLog(std::string_view name, int64_t time);
  // The same for what comes only once.
  void StartOutput(std::string_view name, int64_t time) { StartLog(name, time | outputMark); }
  void Add(uint64_t digest);
  // Writes them into the file in this directory, which is made where there is none. They count with its new size.
  void Store(const std::string& directory, unsigned permissions);
  // Where lines that were read more than 400 days ago are a third of all, they go. Only a run that has looked for lines
  // does this.
  void ForgetOldLines(const std::string& directory, unsigned permissions);
  uint64_t GetSize() const { return size; }

  struct Known {
    DigestCounts lines;
    bool areAll = true;  // else there are older ones, which nobody looks at
  };
  // The newest lines of a log that were read since then; only these, unless it is null.
  Known Find(std::string_view name, int64_t since, const std::vector<uint64_t>* wanted) const;
  bool Has(std::string_view name) const;
  // Whether earlier runs have read a line of this log that was not taken from these, and older ones were. With
  // `evenOldest` any line will do.
  bool HasLostLines(const DigestCounts& lines, bool evenOldest) const;
  // How many of these were read in logs that the run has not come to.
  size_t CountInOtherLogs(const std::vector<uint64_t>& wanted) const;

  // The lines of an output that came lately, which is within a month before the last time; only these, unless it is
  // null. Those that are taken from there have come again.
  std::shared_ptr<Known> FindOutput(std::string_view name, bool haveYears, const std::vector<uint64_t>* wanted);
  // All that came last has come again.
  void RenewLastOutput();
  // Notes for Store which lines have come again. At the end of the output the others are forgotten.
  void NoteOutput();
  void EndOutput(bool isComplete);

 private:
  static constexpr size_t mostLinesOfPart = 16 << 10;  // which have one time
  static constexpr uint64_t startSize = sizeof(HashSeeds);
  static constexpr int64_t outputMark = int64_t{1} << 62;

  struct PartHeader {
    uint64_t log;
    int64_t readAt;
    uint64_t numLines;

    bool IsOutput() const { return (readAt & outputMark) != 0; }
    int64_t GetTime() const { return readAt & ~outputMark; }
  };
  struct StoredPart : PartHeader {
    uint64_t place;  // of its digests in the file
  };
  struct WaitingPart : PartHeader {
    std::vector<uint64_t> digests;
  };
  // The output that is being read, as far as it was looked for.
  struct Output {
    std::vector<size_t> parts;  // in `stored`; those whose lines are known come first
    size_t numKnownParts = 0;
    int64_t last = 0;  // when it came last
    int64_t now = 0;
    std::shared_ptr<Known> known;
    uint64_t numNoted = 0;  // lines that have come again
  };

  uint64_t GetDigestOfName(std::string_view name) const;
  const std::vector<StoredPart>& GetStoredParts() const;
  void ReadPart(const StoredPart& part, const std::function<void(std::span<const uint64_t>)>& use) const;
  Known Count(const std::vector<const WaitingPart*>& newest, const std::vector<const StoredPart*>& older,
              const std::vector<uint64_t>* wanted) const;
  std::vector<const WaitingPart*> FindWaitingParts(uint64_t digestOfName, int64_t since) const;
  void SetTimeOfOutput(size_t part, int64_t time);

  HashSeeds secret;
  Descriptor file;
  uint64_t size = 0;                         // of the file, as far as it counts
  uint64_t sizeBefore = 0;                   // this run
  mutable std::vector<StoredPart> stored;    // from the oldest to the newest
  mutable uint64_t endOfStored = startSize;  // in the file: those behind it are not known yet
  std::vector<WaitingPart> waiting;
  mutable std::unordered_set<uint64_t> logs;  // that have stored or waiting parts, by the digests of their names
  uint64_t log = 0;                           // that is being read
  int64_t readAt = 0;
  std::unordered_set<uint64_t> logsOfRun;
  Output output;
  std::set<size_t> renewed;  // stored parts with a new time
};
