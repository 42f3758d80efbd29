#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/regexp.h"
#include "base/sstring.h"
#include "logs/sources/log_source.h"

// What the database has already of the log data. A file is known by the digest of its beginning, so it may get another
// name, be compressed, or grow. Counted in bytes of text, as LogDataReader returns them.
struct SeenDataRecord {
  sstring checksum;
  uint64_t bytesChecksummed = 0;       // the length of the beginning; less than usual when the file ended there
  uint64_t bytesAlreadyProcessed = 0;  // equal to bytesChecksummed when that is less than usual
  sstring logFilename;                 // for people: nothing compares it
};

// Keeps the records during a run. A run that reads all data begins without any; one that reads new data adds to those
// of the database.
class SeenData {
 public:
  // The usual length of a beginning. Much shorter ones may be headers that many files have in common.
  static constexpr size_t beginningSize = 16384;

  void StartRun(Profile* profile, ReadMode mode);
  void StartFile(const sstring& pathname);
  // How much of the file was processed in earlier runs. Its beginning must be known.
  uint64_t Recognise();
  // The record of the file that begins so; null when it was never read.
  const SeenDataRecord* FindRecord(std::string_view beginning) const;
  // Whether a file of this name is among them.
  bool HasRecordOf(std::string_view pathname) const;
  // Brings the records up to date with the current file.
  void UpdateSeenDataRecord();
  void Save(Profile& profile);

  // The file that is being read, as far as the run has come.
  std::string beginning;   // at most beginningSize bytes
  uint64_t processed = 0;  // bytes from the start of the file that need not be read again

  std::set<sstring> pathnames;  // of all files that the run has opened

  std::map<std::string, std::string> lastRows;  // of the tables that are sources, as LogSource::GetLastRow names them

  // Files that were read to their end, by their LogSource::GetFileState: while they do not change, they need not even
  // be opened. Those that are not added again are forgotten.
  bool IsFinished(const sstring& fileState) const { return finishedBefore.contains(fileState); }
  void AddFinished(const sstring& fileState) { finished.insert(fileState); }
  // In this run or an earlier one.
  bool HasReadToEnd(const sstring& fileState) const { return IsFinished(fileState) || finished.contains(fileState); }
  // Whether one of them was last changed at this time. Packing a file keeps the time.
  bool HasFinishedFileOf(int64_t modified) const;

 private:
  void Load(Profile& profile);
  sstring ComputeChecksum(std::string_view text) const;
  std::vector<sstring> ComputeChecksums(std::string_view text, const std::vector<size_t>& lengths) const;

  ReadMode mode = ReadMode::All;
  Regexp ignored;  // finds what may differ between two copies of the same data, such as the time in a header line
  std::map<uint64_t, std::map<sstring, SeenDataRecord>> records;  // by bytesChecksummed and checksum
  std::set<sstring> finishedBefore, finished;
  sstring pathname;        // of the current file
  SeenDataRecord current;  // that of the current file; empty when it has none
};

// Notes in the database's info what has been read, and writes it. Whoever stores the entries calls this together with
// them, at the end of a run or between two blocks, when all entries of the lines so far are stored: then a run that is
// killed loses nothing and nothing is read twice.
void SaveSeenDataRecords(Profile& profile);

// The groups of the database's info in which this stands.
inline constexpr const char* seenDataGroups[] = {"seen_data", "finished_files", "last_rows", "processed_filenames"};

// Whether a file of this name was read, now or in an earlier run.
bool IsFileAlreadyProcessed(Profile& profile, const sstring& pathname);
