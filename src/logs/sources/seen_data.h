#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/regexp.h"
#include "base/side_thread.h"
#include "base/sstring.h"
#include "logs/sources/log_source.h"
#include "logs/sources/read_lines.h"

// Up to where a log was read, and how that place is known again.
struct KnownEnd {
  // The place behind this text. What tells it from others is the end of the text, from a line with a time on: programs
  // write the same long messages again and again.
  KnownEnd(uint64_t place, std::string_view text);
  KnownEnd(uint64_t place, uint64_t length, std::string digest)
      : place(place), length(length), digest(std::move(digest)) {}
  explicit KnownEnd(uint64_t place = 0) : KnownEnd(place, 0, "") {}
  bool IsBehind(std::string_view text) const;

  static constexpr uint64_t leastLength = 1024;
  uint64_t place;      // in bytes from the start of the text
  uint64_t length;     // of the text that tells it
  std::string digest;  // of that text; empty: the beginning of the log has to do
};

// What the database has already of a log file. The file is known by its text, so it may get another name, be
// compressed, or grow.
struct SeenDataRecord {
  uint64_t number = 0;            // from 1 on; rises from record to record
  sstring checksum;               // of the beginning
  uint64_t bytesChecksummed = 0;  // the length of the beginning; less than usual when the file ended there
  KnownEnd end;
  sstring logFilename;    // by which a shorter file is known as an old copy
  bool hasGrown = false;  // since it was read first: so its last line may go on
  bool hasLines = false;  // all that were read of it are among SeenData::lines
  int64_t readAt = 0;     // see GetTimeOfLines; 0: nobody knows
  sstring movedFrom;      // the log that a rotated part was in another folder, with whose lines its own are noted
  std::string headers;    // that hold at the end, where the beginning does not tell them

  uint64_t GetEnd() const { return end.place; }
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
  // The same of all files that have this name, in any folder.
  std::vector<const SeenDataRecord*> FindNewestRecordsOfName(std::string_view fileName) const;
  // The logs of other folders whose rotated parts lie where the newest one would have this name.
  std::set<sstring> FindFormerLogs(const sstring& newestPart) const;
  // Whether the file of this record has this name, as far as anybody knows.
  bool IsRecordOf(uint64_t number, const sstring& pathname) const;
  // It has another one now.
  void Rename(uint64_t number, const std::string& pathname);
  // The current file is that of this record.
  void GoOnWith(const SeenDataRecord& record);
  // Brings the records up to date with the current file.
  void UpdateSeenDataRecord();
  void Save(Profile& profile);
  // Puts the lines into the database, which does not count them before it is saved.
  void StoreLines(Profile& profile);

  // The file that is being read, as far as the run has come.
  std::string beginning;  // at most beginningSize bytes
  KnownEnd end;
  bool hasGrown = false;  // see SeenDataRecord
  bool hasLines = false;  // the same
  int64_t readAt = 0;     // the same
  sstring movedFrom;      // the same
  std::string headers;    // the same; also those that the beginning tells

  ReadLines lines;
  uint64_t waitingText = 0;  // the length of those that StoreLines has not written yet
  LineSample sample;         // of an output that nobody has read before
  // Adds to both of them while the log is read on. Whoever else needs them ends it first.
  std::unique_ptr<SideThread> noting = std::make_unique<SideThread>();

  bool isWorthSaving = false;  // the run knows more than before, also when no line was new
  bool hasChangedLog = false;  // single lines of a log were left out, perhaps the first ones of an entry

  std::set<sstring> pathnames;  // of all files that the run has opened

  std::map<std::string, std::string> lastRows;  // of the tables that are sources, as LogSource::GetLastRow names them

  // Files that were read to their end, by their LogSource::GetFileState: while they do not change, they need not even
  // be opened. Those that are not added again are forgotten.
  // Its record follows it to the name that it has now. One whose lines are not known yet may have to be read once more.
  bool SkipFinished(const sstring& fileState, const sstring& pathname, bool mayLackLines);
  // The current file, or one that nobody can read.
  void FinishCurrentFile(const sstring& fileState);
  void FinishUnreadable(const sstring& fileState) { finished[fileState] = 0; }
  // Whether a file was packed that was one of them: this keeps the time of its last change, in nanoseconds.
  bool WasFinished(const sstring& stateOfPackedFile, int64_t modified) const;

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

// Puts the lines that were read into the database, which counts them with the records. Between two blocks it does so
// only where they are many.
void StoreReadLines(Profile& profile, bool all);

// Whether a file of this name was read, now or in an earlier run.
bool IsFileAlreadyProcessed(Profile& profile, const sstring& pathname);
