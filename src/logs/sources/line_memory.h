#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "logs/sources/read_lines.h"

class FileText;
class LogSource;
class SeenData;
struct SeenDataRecord;

// Knows which lines of a log earlier runs have read: notes those that are read, and leaves out known ones where the
// text is not as it was.
class LineMemory {
 public:
  LineMemory(LogSource& source, FileText& text, SeenData& seen) : source(source), text(text), seen(seen) {}

  void StartFile();
  // Once the beginning of the file is known.
  void StartLog();
  // The text goes on behind what this record says.
  void GoOnBehind(const SeenDataRecord& record);
  // Earlier runs have read all text up to here.
  void MarkKnown();
  // The text that comes next is not what stood there. Looks for lines of this log that were read since then, to leave
  // them out. `isCertain` says that some were, however few they are and however much alike.
  enum class Found : uint8_t {
    Nothing,  // or hardly anything
    Some,     // but too few to know which ones
    Lines,    // which are left out
  };
  Found LookForKnownLines(const std::string& log, int64_t since, bool isCertain = false);
  // Whether a file, which is at its start, has no others. They were read as those of this log.
  bool HasOnlyKnownLines(const std::string& log, int64_t since);
  // What comes only once, as the output of a command, may be the end of a log, or several logs, each of which has
  // grown. So each line counts for itself. False where nobody knows the lines.
  bool LeaveOutKnownOutput();
  // How long the one was that began so; 0 where none did.
  uint64_t GetEndOfFormerOutput() const { return knownLines ? knownLines->endBefore : 0; }
  // All of it was read. Says when it was an output that counts twice.
  void EndFile();

  // Whether there may be more lines that are left out; Read gives the others then.
  bool IsLeavingOut() const { return knownLines.has_value(); }
  void SkipKnownLines() { SkipKnownLines(UINT64_MAX); }
  // Goes on no further than `size` bytes in the text of the file.
  size_t Read(char* buffer, size_t size);
  // All text up to here, but for the last `unused` bytes, has been processed.
  void MarkProcessed(uint64_t unused);
  // Whether nothing has followed the lines that were left out.
  bool IsAtEndOfKnown() const;

 private:
  // Where the text has changed, lines of it that earlier runs have read are left out up to a place.
  struct LinesToLeaveOut {
    std::shared_ptr<ReadLines::Known> known;
    uint64_t end;
    bool areNoted = true;        // else all up to there were read: earlier versions did not note them
    uint64_t endBefore = 0;      // of output that began so
    uint64_t endOfLast = 0;      // of those that were left out
    bool hasNew = false;         // others have come
    bool hasNewInFront = false;  // of one that was left out
  };

  // That comes only once.
  bool IsOutput() const;
  bool IsTable() const;
  std::string GetNameOfLog() const;
  std::optional<std::vector<uint64_t>> FindLinesOfShortOutput(uint64_t endBefore);
  // Those of the block from there on.
  void NoteLines(std::string block, size_t start);
  void NoteLinesBefore(uint64_t end);
  void SkipKnownLines(uint64_t end);
  void EndKnownLines();
  void ReportChangedRows();
  bool WasLineRead(std::string_view line);
  bool WasLineCut(std::string_view line);

  LogSource& source;
  FileText& text;
  SeenData& seen;
  std::shared_ptr<LineDigests> digests;  // of the lines that are read, to note them; null where nobody will ask
  uint64_t noted = 0;                    // up to here
  bool isNewOutput = false;
  std::optional<LinesToLeaveOut> knownLines;
  uint64_t newAhead = 0;         // so many bytes of the text that comes next are new then
  uint64_t endOfKnownLines = 0;  // when they are behind
};
