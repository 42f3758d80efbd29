#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "logs/sources/log_source.h"
#include "logs/sources/log_text.h"
#include "logs/sources/seen_data.h"

class TaskProgress;

// Reads the text of all files of a log source, one after another. In the mode ReadMode::New it leaves out what earlier
// runs have read. Shows the progress of the run.
class LogDataReader {
 public:
  explicit LogDataReader(LogSource& source);
  LogDataReader(const LogDataReader&) = delete;
  LogDataReader& operator=(const LogDataReader&) = delete;

  // Goes on to the next file. False after the last one.
  bool NextFile();
  // At most `size` bytes, which must have room for a character; 0 at the end of the file. Lines may be split between
  // blocks. NULs are left to RemoveHoles.
  size_t Read(char* buffer, size_t size);
  // Shows the text that comes next, and comes back. `look` gets it piece by piece until the end, or until it returns
  // `isEnough`; else it returns how many of the last bytes must come again in front of the next piece. What takes long
  // to read is shown up to 8 MB; false where there is more.
  static constexpr size_t isEnough = SIZE_MAX;
  bool LookAhead(const std::function<size_t(std::string_view)>& look);
  // Goes behind the lines that come next, as far as earlier runs have read them. Read does the same.
  void SkipKnownLines() { SkipKnownLines(UINT64_MAX); }
  // How much of the text of the file was read or left out.
  uint64_t GetPosition() const { return position; }

  // The beginning of the file when it is left out, else empty: what stands in header lines there holds for the rest.
  // Lives until the next call of Read.
  std::string_view GetSkippedBeginning() const { return skippedBeginning; }
  // Whether all text of the file comes.
  bool GivesWholeFile() const { return skippedBeginning.empty() && !knownLines; }
  // What the file begins with, as far as it was read.
  std::string_view GetBeginning() const { return seen ? std::string_view(seen->beginning) : std::string_view(); }
  // Whether the last line of the file, if it has no end, should be left to the next run: the file is being written, or
  // its rest did not arrive, and a part of a line is worth nothing.
  bool LeavesLastLine() const;
  // In place of reading the file from its start: goes behind what was processed of it, as one of the records says.
  // Null when it was never read; then it is still at its start.
  const SeenDataRecord* FindRecord(const SeenData& records);
  // Notes for SaveSeenDataRecords that all text up to here, but for the last `unused` bytes, has been processed.
  void MarkProcessed(uint64_t unused);

 private:
  bool OpenFile();
  bool BeginFile();
  void NoteFinishedFile(const sstring& nextState);
  bool LookFurther(std::string shown, const std::function<size_t(std::string_view)>& look);
  void ReadAgainFrom(uint64_t place);
  bool SkipSeenData();
  bool SkipKnownText(const SeenDataRecord& record);
  std::string GetNameOfLog() const;
  void NoteLinesBefore(uint64_t end);
  void NoteLines(std::string_view text);
  bool LookForKnownLines();
  // That comes only once.
  bool IsOutput() const { return source.GetFileSize() == 0 && !source.IsLocalFile(); }
  bool LeaveOutKnownOutput();
  void ReportKnownOutput();
  void SkipKnownLines(uint64_t end);
  void EndKnownLines();
  bool WasLineRead(std::string_view line);
  bool WasLineCut(std::string_view line);
  size_t FindLineAhead();
  size_t TakeAhead(char* buffer, size_t size);
  size_t ReadNewLines(char* buffer, size_t size);
  void SkipTextAfter(uint64_t nuls);
  void SkipTo(const KnownEnd& end);
  void SkipText(uint64_t bytes);
  bool SkipRestOfLine();
  bool IsOldCopy(const SeenDataRecord& record);
  bool IsCopyInOtherFolder(const SeenDataRecord& record);
  bool MayBeInLine() const;
  void NoteBeginning(std::string_view next);
  void ShowProgress(size_t newBytes);
  bool HasStalled();
  std::string ReadBeginning();
  bool ReadAhead();
  void StartText();
  void Restart();

  RunContext& ctx;
  LogSource& source;
  LogTextReader text;
  SeenData* seen;          // null when the run leaves no trace
  TaskProgress* progress;  // the same
  uint64_t position = 0;   // in the text of the file
  sstring fileState;       // of LogSource::GetFileState
  bool hasFile = false;
  bool isFinished = true;                     // all text of the file, up to the last one in an archive, was processed
  std::map<std::string, uint64_t> begunAnew;  // files that had other contents before: the numbers of their records
  std::set<uint64_t> copiedElsewhere;         // the numbers of records whose text is in another folder now
  std::string ahead;                          // text that was read before anybody asked for it
  size_t aheadStart = 0;
  std::string recent;                  // the text before `position`, as far as SeenData::end may need it
  std::optional<LineDigests> digests;  // of the lines that are read, to note them; null where nobody will ask
  uint64_t noted = 0;                  // up to here
  LineSample sample;                   // of them, where the log has no name
  // Where the text has changed, lines of it that earlier runs have read are left out up to a place.
  struct LinesToLeaveOut {
    DigestCounts lines;
    uint64_t end;
    bool areNoted = true;    // else all up to there were read: earlier versions did not note them
    uint64_t endBefore = 0;  // of output that began so
    uint64_t endOfLast = 0;  // of those that were left out
  };
  std::optional<LinesToLeaveOut> knownLines;
  size_t newAhead = 0;           // so many bytes of the text ahead are new then
  uint64_t endOfKnownLines = 0;  // when they are behind
  std::string_view skippedBeginning;
};
