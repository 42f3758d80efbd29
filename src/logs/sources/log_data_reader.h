#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "logs/sources/log_source.h"
#include "logs/sources/log_text.h"
#include "logs/sources/new_years.h"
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
  // At most `size` bytes (1 KB or more); 0 at the end of the file. Lines may be split between blocks. NULs are left to
  // RemoveHoles.
  size_t Read(char* buffer, size_t size);

  // The beginning of the file when it is left out, else empty: what stands in header lines there holds for the rest.
  // Lives until the next call of Read.
  std::string_view GetSkippedBeginning() const { return skippedBeginning; }
  // What the file begins with, as far as it was read.
  std::string_view GetBeginning() const { return seen ? std::string_view(seen->beginning) : std::string_view(); }
  // Whether the last line of the file, if it has no end, should be left to the next run: the file is being written, or
  // its rest did not arrive, and a part of a line is worth nothing.
  bool LeavesLastLine() const {
    bool isFollowed = source.mode == ReadMode::All || source.mode == ReadMode::New;
    return isFollowed && (source.IsBeingWritten() || !source.IsComplete());
  }
  // When the text that was read last was written at the latest, in seconds since 1970, within a quarter of an hour.
  int64_t GetLatestTime() const;
  // In place of reading the file from its start: goes behind what was processed of it, as one of the records says.
  // Null when it was never read; then it is still at its start.
  const SeenDataRecord* FindRecord(const SeenData& records);
  // Notes for SaveSeenDataRecords that all text up to here, but for the last `unused` bytes, has been processed.
  void MarkProcessed(uint64_t unused);

 private:
  void NoteFinishedFile(const sstring& nextState);
  int64_t GetTimeOfWriting() const;
  void FindYears();
  size_t EndWithYear(const char* buffer, size_t size);
  void SkipSeenData();
  bool HasStalled();
  std::string ReadBeginning();
  bool SkipKnownText(const SeenDataRecord& record);
  void SkipTextAfter(uint64_t nuls);
  void SkipText(uint64_t bytes);
  void SkipRestOfLine(char last);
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
  bool isFinished = true;              // all text of the file, up to the last one in an archive, was processed
  std::vector<std::string> begunAnew;  // names of files that had other contents when they were read last
  std::string ahead;                   // text that was read before anybody asked for it
  size_t aheadStart = 0;
  std::string recent;  // the text before `position`, as far as SeenData::endOfProcessed may need it
  std::string_view skippedBeginning;
  std::vector<NewYears::Year> years;  // of the file, but for the last one
  int64_t latestTimeByName = 0;       // of the last year, as the name of the file tells; 0 when it tells nothing
};
