#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/regexp.h"
#include "base/sstring.h"
#include "logs/sources/known_places.h"
#include "logs/sources/log_source.h"

// What the database has already of a log file. The file is known by its text, so it may get another name, be
// compressed, or grow.
struct SeenDataRecord {
  uint64_t number = 0;             // from 1 on; rises from record to record
  sstring checksum;                // of the beginning
  uint64_t bytesChecksummed = 0;   // the length of the beginning; less than usual when the file ended there
  std::vector<KnownPlace> places;  // up to which it was read; at least one
  sstring logFilename;             // by which a shorter file is known as an old copy
  bool hasGrown = false;           // since it was read first: so its last line may go on

  uint64_t GetEnd() const { return places.back().end; }
};

// Keeps the records during a run. A run that reads all data begins without any; one that reads new data adds to those
// of the database.
class SeenData {
 public:
  // The usual length of a beginning. Much shorter ones may be headers that many files have in common.
  static constexpr size_t beginningSize = 16384;

  void StartRun(Profile* profile, ReadMode mode);
  void StartFile(const sstring& pathname);
  // The records of files that begin so, of which most was processed first. They live until the next change.
  std::vector<const SeenDataRecord*> FindRecords(std::string_view beginning) const;
  // The newest one of a file of this name, or null.
  const SeenDataRecord* FindNewestRecordOf(std::string_view pathname) const;
  // The current file is that of this record, up to here.
  void GoOnWith(const SeenDataRecord& record, uint64_t position);
  // The current file was that of this record, and has lost some of its text. These places are left.
  void GoOnWithPartOf(const SeenDataRecord& record, std::vector<KnownPlace> left);
  // Brings the records up to date with the current file.
  void UpdateSeenDataRecord();
  void Save(Profile& profile);

  // The file that is being read, as far as the run has come.
  std::string beginning;  // at most beginningSize bytes
  KnownPlaces places;     // the text before the last one need not be read again
  bool hasGrown = false;  // see SeenDataRecord

  std::set<sstring> pathnames;  // of all files that the run has opened

  std::map<std::string, std::string> lastRows;  // of the tables that are sources, as LogSource::GetLastRow names them

  // Files that were read to their end, by their LogSource::GetFileState: while they do not change, they need not even
  // be opened. Those that are not added again are forgotten.
  // Its record follows it to the name that it has now.
  bool SkipFinished(const sstring& fileState, const sstring& pathname);
  // The current file, or one that nobody can read.
  void FinishCurrentFile(const sstring& fileState);
  void FinishUnreadable(const sstring& fileState) { finished[fileState] = 0; }
  // Whether one of them was last changed at this time. Packing a file keeps the time.
  bool HasFinishedFileOf(int64_t modified) const;

 private:
  // By the checksum of the first bytes of their files, so that a new file is compared only with those that begin like
  // it. Those without one are compared with every file.
  using Records = std::multimap<sstring, SeenDataRecord>;

  void Load(Profile& profile);
  const SeenDataRecord* AddRecord(const sstring& key, SeenDataRecord record);
  void NoteName(const SeenDataRecord& record);
  void ForgetName(const SeenDataRecord& record);
  void RemoveCurrentRecord();
  sstring GetKey(std::string_view beginning) const;
  sstring ComputeChecksum(std::string_view text) const;
  std::vector<sstring> ComputeChecksums(std::string_view text, const std::vector<size_t>& lengths) const;

  ReadMode mode = ReadMode::All;
  Regexp ignored;  // finds what may differ between two copies of the same data, such as the time in a header line
  Records records;
  std::map<uint64_t, Records::value_type*> byNumber;
  std::map<sstring, const SeenDataRecord*, std::less<>> newestOfNames;
  uint64_t lastNumber = 0;
  std::map<sstring, uint64_t> finishedBefore, finished;  // with the numbers of their records; 0: nobody knows
  sstring pathname;                                      // of the current file
  const SeenDataRecord* current = nullptr;               // that of the current file; null when it has none
};

// Notes in the database's info what has been read, and writes it. Whoever stores the entries calls this together with
// them, at the end of a run or between two blocks, when all entries of the lines so far are stored: then a run that is
// killed loses nothing and nothing is read twice.
void SaveSeenDataRecords(Profile& profile);

// The groups of the database's info in which this stands.
inline constexpr const char* seenDataGroups[] = {"seen_data", "finished_files", "last_rows", "processed_filenames"};

// Whether a file of this name was read, now or in an earlier run.
bool IsFileAlreadyProcessed(Profile& profile, const sstring& pathname);
