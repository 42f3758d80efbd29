#pragma once

#include <cstdint>
#include <functional>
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
  // to read is shown up to 8 MB.
  static constexpr size_t isEnough = SIZE_MAX;
  void LookAhead(const std::function<size_t(std::string_view)>& look);
  // How much of the text of the file was read or left out.
  uint64_t GetPosition() const { return position; }

  // The beginning of the file when it is left out, else empty: what stands in header lines there holds for the rest.
  // Lives until the next call of Read.
  std::string_view GetSkippedBeginning() const { return skippedBeginning; }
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
  void NoteFinishedFile(const sstring& nextState);
  bool LookFurther(std::string shown, const std::function<size_t(std::string_view)>& look);
  void ReadAgainFrom(uint64_t place);
  void SkipSeenData();
  bool SkipKnownText(const SeenDataRecord& record);
  void FindPlaces();
  void SkipMovedText(const SeenDataRecord* record);
  void SkipTextAfter(uint64_t nuls);
  void SkipTo(uint64_t end);
  void SkipText(uint64_t bytes);
  bool SkipRestOfLine();
  bool MayBeInLine() const;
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
  bool isFinished = true;              // all text of the file, up to the last one in an archive, was processed
  std::vector<std::string> begunAnew;  // names of files that had other contents when they were read last
  std::string ahead;                   // text that was read before anybody asked for it
  size_t aheadStart = 0;
  std::string recent;  // the text before `position`, as far as SeenData::places may need it
  std::string_view skippedBeginning;
};
