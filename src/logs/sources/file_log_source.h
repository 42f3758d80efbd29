#pragma once

#include <string_view>
#include <unordered_set>

#include "logs/sources/log_file.h"
#include "logs/sources/log_source.h"

// A file that a source has found.
struct ListedFile {
  std::string path;
  uint64_t size = 0;
  int64_t modified = 0;  // nanoseconds since 1970
};

// What all sources of files have in common, whether they lie on this machine or on another one: they are read one after
// another, compressed ones as text. The oldest comes first (see SortByAge): a log that is rotated during the run
// moves to a name that was read already, so no line is read twice.
class FileLogSource : public LogSource {
 public:
  using LogSource::LogSource;

  void ScanForMatches() override;
  void Open() override;
  bool OpenNextFile() override;
  size_t ReadRaw(char* buffer, size_t size) override;
  bool SkipRaw(uint64_t bytes) override { return file->Skip(bytes); }
  void Restart() override { file->Restart(); }
  bool IsBeingWritten(bool endsInLine) const override;
  bool IsComplete() const override { return file->IsComplete(); }
  bool HasFailed() const override { return !file->IsComplete() && !file->IsPacked(); }
  std::string GetTypeName() const override { return current.path; }
  std::string GetNameOfLog() const override;
  uint64_t GetFileSize() const override { return current.size; }
  int64_t GetLatestTime() const override;
  std::string GetFileState() const override { return fileState; }
  double GetTotalSize() const override;
  double GetPosition() const override;

 protected:
  // Finds the files that there are now, in any order.
  virtual std::vector<ListedFile> ListFiles() = 0;
  // Raises when none of them can be read.
  virtual void CheckFiles() {}
  // The state of the file at this moment, as GetFileState describes it; empty when nobody knows. Also brings up to date
  // what was listed.
  virtual std::string FindFileState(ListedFile& listed) = 0;
  // Null, with the reason, when it cannot be opened. There is no reason when it is gone: logs are moved and deleted
  // while others are read, and the next run finds them.
  virtual std::unique_ptr<LogFile> OpenFile(const ListedFile& listed, std::string& reason) = 0;
  // What the profile names: a file, a folder or a pattern.
  virtual std::string GetAddress() const = 0;
  virtual bool IsOneFile() const = 0;
  // When the file was written last, in nanoseconds since 1970; 0 when nobody knows.
  virtual int64_t GetModificationTime() const { return current.modified; }
  // For how long a file rests, in seconds, before it is taken for finished.
  virtual int64_t GetUsualPause() const = 0;
  bool IsPacked() const { return file->IsPacked(); }

  std::vector<ListedFile> files;
  std::unordered_set<std::string_view> matched;  // the same as matchedPathnames
  ListedFile current;

 private:
  void LeaveOutNewestFile();
  bool IsToBeSkipped();
  std::unique_ptr<LogFile> OpenText(std::string& reason);

  bool skipsKnownNames = false;
  size_t next = 0;  // the file after the current one
  std::unique_ptr<LogFile> file;
  std::string fileState;       // before it was opened
  uint64_t finishedBytes = 0;  // the sizes of the files before the current one
};
