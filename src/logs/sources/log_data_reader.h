#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "logs/sources/file_text.h"
#include "logs/sources/line_memory.h"
#include "logs/sources/log_source.h"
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
  // As FileText::LookAhead.
  bool LookAhead(const std::function<size_t(std::string_view)>& look) { return text.LookAhead(look); }
  // Goes behind the lines that come next, as far as earlier runs have read them. Read does the same.
  void SkipKnownLines();
  // How much of the text of the file was read or left out.
  uint64_t GetPosition() const { return text.GetPosition(); }

  // The beginning of the file when it is left out, else empty: what stands in header lines there holds for the rest.
  // Those that came later follow it. Lives until the next file.
  std::string_view GetSkippedBeginning() const { return skippedBeginning; }
  // Whether all text of the file comes.
  bool GivesWholeFile() const { return skippedBeginning.empty() && !(lines && lines->IsLeavingOut()); }
  // What the file begins with, as far as it was read.
  std::string_view GetBeginning() const { return text.GetBeginning(); }
  // Whether the last line of the file, if it has no end, should be left to the next run.
  bool LeavesLastLine() const { return text.LeavesLastLine(seen && seen->hasGrown); }
  // In place of reading the file from its start: goes behind what was processed of it, as one of the records says.
  // Null when it was never read; then it is still at its start.
  const SeenDataRecord* FindRecord(const SeenData& records);
  // Notes for SaveSeenDataRecords that all text up to here, but for the last `unused` bytes, has been processed.
  void MarkProcessed(uint64_t unused);

 private:
  bool OpenFile();
  bool BeginFile();
  void NoteFinishedFile(const std::string& nextState);
  bool SkipSeenData();
  int64_t FindStartOfMemory() const;
  LineMemory::Found LookForKnownLines();
  LineMemory::Found LookInOtherFolders(int64_t since);
  void LookBehindKnownText(const SeenDataRecord& record);
  bool GoesOnAs(const SeenDataRecord& log);
  void ReportKnownLines(LineMemory::Found found);
  void NoteChangedPart(const std::string& log);
  bool SkipKnownText(const SeenDataRecord& record);
  void SkipTextAfter(uint64_t nuls);
  bool IsOldCopy(const SeenDataRecord& record);
  bool IsCopyInOtherFolder(const SeenDataRecord& record);
  void ShowProgress(size_t newBytes);

  RunContext& ctx;
  LogSource& source;
  FileText text;
  SeenData* seen;                   // null when the run leaves no trace
  std::optional<LineMemory> lines;  // the same
  TaskProgress* progress;           // the same
  std::string fileState;            // of LogSource::GetFileState
  bool hasFile = false;
  bool isFinished = true;                     // all text of the file, up to the last one in an archive, was processed
  std::map<std::string, uint64_t> begunAnew;  // files that had other contents before: the numbers of their records
  std::set<uint64_t> copiedElsewhere;         // the numbers of records whose text is in another folder now
  std::map<uint64_t, std::string> changedParts;  // of records whose text was changed and moved: its path now
  std::map<std::string, std::vector<std::string>> movedLogs;  // as FindMovedLogs gave them
  std::string skippedBeginning;
};
