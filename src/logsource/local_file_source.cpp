/*
 * Reads the local files that fit a pattern one after another as a single stream of raw data. Open
 * builds the list, checks it and may drop the newest file. OpenNextFile then steps through archive
 * members and files, and ReadRaw and SkipRaw work on the file it left open, so they need a call
 * that returned true before them. The object at the end makes the class known under the type
 * "local".
 */
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <utility>

#include "config/node_access.h"
#include "foundation/debug_output.h"
#include "foundation/errors.h"
#include "foundation/system_facts.h"
#include "logsource/local_files.h"
#include "logsource/log_file.h"
#include "logsource/log_source_state.h"
#include "logsource/log_source_type.h"

namespace {

// Files of this machine, plain or compressed.
class LocalFileLogSource : public LogSource {
 public:
  LocalFileLogSource(RunContext& ctx, ConfigNode* entry, ReadMode mode);

  void ScanForMatches(RunContext& ctx) override;
  void Open(RunContext& ctx) override;
  bool OpenNextFile(RunContext& ctx) override;
  size_t ReadRaw(RunContext& ctx, char* buffer, size_t size) override;
  bool SkipRaw(uint64_t bytes) override { return file->Skip(bytes); }
  sstring GetTypeName() const override { return current.path; }
  sstring GetFileState() const override { return fileState; }
  bool IsBeingWritten() const override;

  sstring GetReadingMessage(RunContext& ctx) override;
  sstring GetProgressLabel(RunContext& ctx) override;
  double GetTotalSize() const override;
  double GetPosition() const override;

 private:
  void CheckFiles(RunContext& ctx);
  void LeaveOutNewestFile(RunContext& ctx);
  bool IsToBeSkipped(RunContext& ctx);

  LocalFilePattern pattern;
  bool skipsKnownNames = false;
  std::vector<LocalFile> files;
  size_t next = 0;  // the file after the current one
  LocalFile current{};
  std::unique_ptr<LogFile> file;
  sstring fileState;           // as it was opened
  uint64_t finishedBytes = 0;  // the sizes of the files before the current one
};

LocalFileLogSource::LocalFileLogSource(RunContext& ctx, ConfigNode* entry, ReadMode mode)
    : LogSource(mode), pattern(ctx, entry) {}

void LocalFileLogSource::ScanForMatches(RunContext& ctx) {
  // A sample passes over directories that cannot be read, where the other modes raise an error.
  files = FindLocalFiles(ctx, pattern, mode == ReadMode::Sample);
  matchedPathnames.clear();
  for (const LocalFile& found : files) matchedPathnames.push_back(found.path);
}

void LocalFileLogSource::Open(RunContext& ctx) {
  ScanForMatches(ctx);
  next = 0;
  finishedBytes = 0;
  file.reset();
  // The check comes before the newest file is left out, so that file must be readable too.
  CheckFiles(ctx);
  // The options below do not touch a sample, which may look at the newest file as well.
  if (mode == ReadMode::Sample) return;
  if (GetOptionBool(ctx, "log.processing.skip_most_recent_file", false)) LeaveOutNewestFile(ctx);
  skipsKnownNames =
      mode == ReadMode::New && GetOptionBool(ctx, "log.processing.skip_processed_filenames_on_update", false);
}

// What cannot be read should show before hours were spent on the other files.
void LocalFileLogSource::CheckFiles(RunContext& ctx) {
  if (GetOptionBool(ctx, "log.processing.allow_empty_log_source", false)) return;
  // Only a pattern for one file raises when nothing was found. A wildcard, a regular expression or
  // a search of subdirectories may come up empty.
  if (files.empty() && pattern.IsOneFile()) {
    RaiseMessage(ctx, "$lang_messages.ERROR_LOG_FILE_DOES_NOT_EXIST", {pattern.directory + pattern.name});
  }
  for (const LocalFile& found : files) {
    // A file may vanish between the search and this check. That is let through here, and
    // OpenNextFile warns about it when its turn comes.
    if (access(found.path.c_str(), R_OK) == 0 || errno == ENOENT) continue;
    RaiseMessage(ctx, "$lang_messages.ERROR_READ_FILE_MSG", {found.path, SystemErrorText(errno)});
  }
}

void LocalFileLogSource::LeaveOutNewestFile(RunContext& ctx) {
  // Of several files with the same latest time the first in the list is taken, so no more than one
  // is dropped.
  auto newest = std::max_element(files.begin(), files.end(),
                                 [](const LocalFile& a, const LocalFile& b) { return a.modified < b.modified; });
  if (newest == files.end()) return;
  DebugLine(ctx, 'l', GetMessageText(ctx, "$lang_messages.MSG_SKIPPING_MOST_RECENT_FILE", {newest->path}));
  files.erase(newest);
}

// A file is known by its state (inode, size and time) before its name is tried. A renamed log is
// therefore still recognised, while one that has grown since is not taken as finished. If stat
// fails, only the name can lead to a skip.
bool LocalFileLogSource::IsToBeSkipped(RunContext& ctx) {
  if (mode != ReadMode::New) return false;
  SeenData& seen = ctx.State<LogSourceState>().seenData;
  struct stat status {};
  if (stat(current.path.c_str(), &status) == 0 && seen.IsFinished(DescribeFileState(status))) {
    seen.AddFinished(DescribeFileState(status));
    return true;
  }
  return skipsKnownNames && IsFileAlreadyProcessed(ctx, current.path);
}

bool LocalFileLogSource::OpenNextFile(RunContext& ctx) {
  // An archive gives all its members before the next file has its turn; the current path stays the
  // same meanwhile.
  if (file && file->OpenNextMember()) return true;
  file.reset();
  while (next < files.size()) {
    // Here "current" is still the previous file. Its whole listed size is added even if it was
    // skipped or could not be opened, so that the progress covers it. With files of 100 and 50
    // bytes this adds 0 before the first and 100 before the second.
    finishedBytes += current.size;
    current = files[next++];
    if (IsToBeSkipped(ctx)) {
      DebugLine(ctx, 'l', "Skipping already-processed file: ", current.path);
      continue;
    }
    DebugLine(ctx, 'l', "Opening file ", current.path, " for reading");
    file = OpenLogFile(current.path, fileState);
    if (file) {
      if (mode != ReadMode::Sample) ctx.State<LogSourceState>().seenData.pathnames.insert(current.path);
      return true;
    }
    // Logs are moved and deleted while others are read.
    ReportWarning(ctx, "$lang_messages.MSG_LOG_FILE_SKIPPED", {current.path, SystemErrorText(errno)});
  }
  return false;
}

size_t LocalFileLogSource::ReadRaw(RunContext& ctx, char* buffer, size_t size) {
  // Damage is asked for only when no more bytes come, so what lies before it is delivered first.
  // The 0 that follows the warning looks like a normal end, and reading can go on with the next
  // file.
  size_t n = file->Read(buffer, size);
  if (n > 0) return n;
  sstring damage = file->TakeDamage();
  if (!damage.empty()) ReportWarning(ctx, "$lang_messages.MSG_LOG_FILE_DAMAGED", {current.path, damage});
  return 0;
}

bool LocalFileLogSource::IsBeingWritten() const {
  constexpr int64_t recently = 60;  // in seconds
  struct stat status {};
  // The file is looked at anew, because the time in the list may be old by now. A change 59
  // seconds ago counts, one 60 seconds ago does not. The absolute value keeps a time far in the
  // future from counting as recent.
  return stat(current.path.c_str(), &status) == 0 && std::abs(time(nullptr) - status.st_mtime) < recently;
}

sstring LocalFileLogSource::GetReadingMessage(RunContext& ctx) {
  bool oneFile = pattern.IsOneFile();
  return GetMessageText(ctx, oneFile ? "$lang_messages.MSG_READING_LOG_FILE" : "$lang_messages.MSG_READING_LOG_REGEXP",
                        {pattern.directory, pattern.name});
}

sstring LocalFileLogSource::GetProgressLabel(RunContext& ctx) {
  return GetMessageText(ctx, "$lang_stats.progress.reading_log_file", {current.path});
}

// Compressed files count with their size on the disk, the same measure that GetPosition uses.
double LocalFileLogSource::GetTotalSize() const {
  double size = 0;
  for (const LocalFile& found : files) size += static_cast<double>(found.size);
  return size;
}

double LocalFileLogSource::GetPosition() const {
  return static_cast<double>(finishedBytes + (file ? file->GetPosition() : 0));
}

}  // namespace

static const LogSourceType localType("local", [](RunContext& ctx, ConfigNode* entry, ReadMode mode) {
  return std::unique_ptr<LogSource>(std::make_unique<LocalFileLogSource>(ctx, entry, mode));
});
