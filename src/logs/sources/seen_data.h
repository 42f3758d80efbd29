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

// What the database has already of a log file. The file is known by its text, so it may get another name, be
// compressed, or grow. Counted in bytes of text, as LogDataReader returns them.
struct SeenDataRecord {
  sstring checksum;                    // of the beginning
  uint64_t bytesChecksummed = 0;       // the length of the beginning; less than usual when the file ended there
  uint64_t bytesAlreadyProcessed = 0;  // equal to bytesChecksummed when that is less than usual
  // The digest of the last text before bytesAlreadyProcessed: logs of several sites may begin alike. Empty where the
  // beginning is all, in records of earlier versions, and with "ignore_regexp_for_skip_checksum".
  sstring endChecksum;
  sstring logFilename;  // by which a shorter file is known as an old copy
};

// Keeps the records during a run. A run that reads all data begins without any; one that reads new data adds to those
// of the database.
class SeenData {
 public:
  // The usual length of a beginning. Much shorter ones may be headers that many files have in common.
  static constexpr size_t beginningSize = 16384;
  // The length of the text that SeenDataRecord::endChecksum stands for.
  static constexpr size_t endSize = 1024;

  void StartRun(Profile* profile, ReadMode mode);
  void StartFile(const sstring& pathname);
  // The records of files that begin so, of which most was processed first. They live until the next change.
  std::vector<const SeenDataRecord*> FindRecords(std::string_view beginning) const;
  // The current file is that of this record, or one that was never read.
  void SetCurrentRecord(const SeenDataRecord* record) { current = record; }
  // Whether a file of this name is among them.
  bool HasRecordOf(std::string_view pathname) const;
  // Brings the records up to date with the current file.
  void UpdateSeenDataRecord();
  void Save(Profile& profile);

  // The file that is being read, as far as the run has come.
  std::string beginning;       // at most beginningSize bytes
  uint64_t processed = 0;      // bytes from the start of the file that need not be read again
  std::string endOfProcessed;  // the last endSize of them

  std::set<sstring> pathnames;  // of all files that the run has opened

  std::map<std::string, std::string> lastRows;  // of the tables that are sources, as LogSource::GetLastRow names them

  // Files that were read to their end, by their LogSource::GetFileState: while they do not change, they need not even
  // be opened. Those that are not added again are forgotten.
  bool IsFinished(const sstring& fileState) const { return finishedBefore.contains(fileState); }
  void AddFinished(const sstring& fileState) { finished.insert(fileState); }
  // Whether one of them was last changed at this time. Packing a file keeps the time.
  bool HasFinishedFileOf(int64_t modified) const;

 private:
  // By the checksum of the first bytes of their files, so that a new file is compared only with those that begin like
  // it. Those without one are compared with every file.
  using Records = std::multimap<sstring, SeenDataRecord>;

  void Load(Profile& profile);
  void RemoveCurrentRecord();
  sstring GetKey(std::string_view beginning) const;
  sstring ComputeChecksum(std::string_view text) const;
  std::vector<sstring> ComputeChecksums(std::string_view text, const std::vector<size_t>& lengths) const;

  ReadMode mode = ReadMode::All;
  Regexp ignored;  // finds what may differ between two copies of the same data, such as the time in a header line
  Records records;
  std::set<sstring> finishedBefore, finished;
  sstring pathname;                         // of the current file
  const SeenDataRecord* current = nullptr;  // that of the current file; null when it has none
};

// Notes in the database's info what has been read, and writes it. Whoever stores the entries calls this together with
// them, at the end of a run or between two blocks, when all entries of the lines so far are stored: then a run that is
// killed loses nothing and nothing is read twice.
void SaveSeenDataRecords(Profile& profile);

// The groups of the database's info in which this stands.
inline constexpr const char* seenDataGroups[] = {"seen_data", "finished_files", "last_rows", "processed_filenames"};

// Whether a file of this name was read, now or in an earlier run.
bool IsFileAlreadyProcessed(Profile& profile, const sstring& pathname);
