/*
 * Serves logs that lie in the file system of this machine, found by one pattern that is taken from
 * the config entry. The same search lists the files and later tells whether others have come. The
 * check beforehand looks at the listed files together, while opening deals with each by itself.
 * The static object at the end registers the class for entries of type "local".
 */
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "base/errors.h"
#include "base/system_facts.h"
#include "config/messages.h"
#include "logs/sources/file_log_source.h"
#include "logs/sources/local_files.h"
#include "logs/sources/log_source_type.h"

namespace {

// Files of this machine.
class LocalFileLogSource : public FileLogSource {
 public:
  LocalFileLogSource(ConfigNode* entry, ReadMode mode)
      : FileLogSource(entry, mode), pattern(GetLocalFilePattern(entry)) {}

  bool IsLocalFile() const override { return true; }
  // A size of zero never counts as quick. A packed file does up to 8 << 20 = 8,388,608 bytes, a
  // plain one at any size above zero.
  bool IsQuickToRead() const override {
    constexpr uint64_t small = 8 << 20;
    return current.size > 0 && (!IsPacked() || current.size <= small);
  }

  // Searches anew and lets directories be unreadable, so one that was closed meanwhile has no
  // files here instead of raising an error.
  bool HasNewFiles() const override {
    return std::ranges::any_of(FindLocalFiles(ctx, pattern, true),
                               [&](const ListedFile& found) { return !matched.contains(found.path); });
  }

  std::string GetReadingMessage() override {
    const char* message = IsOneFile() ? "$lang_messages.MSG_READING_LOG_FILE" : "$lang_messages.MSG_READING_LOG_REGEXP";
    return GetMessageText(ctx, message, {pattern.directory, pattern.name});
  }
  std::string GetProgressLabel() override {
    return GetMessageText(ctx, "$lang_stats.progress.reading_log_file", {current.path});
  }

 protected:
  std::vector<ListedFile> ListFiles() override {
    return FindLocalFiles(ctx, pattern, IsSwitchedOn("log.processing.allow_empty_log_source"));
  }

  void CheckFiles() override {
    int error = 0;
    const auto isReadable = [&](const ListedFile& found) {
      // A file that vanished since it was listed passes, so that only real failures of access are
      // held against the log.
      if (access(found.path.c_str(), R_OK) == 0 || errno == ENOENT) return true;
      error = errno;
      return false;
    };
    if (std::ranges::any_of(files, isReadable)) return;
    // No file has passed, so the error is that of the last one, which the messages name.
    RaiseIfClosed(files.back().path, error);
    throw Error("$lang_messages.ERROR_READ_FILE_MSG", {files.back().path, SystemErrorText(error)});
  }

  std::string FindFileState(ListedFile& listed) override {
    struct stat status {};
    return stat(listed.path.c_str(), &status) == 0 ? DescribeFileState(status) : "";
  }

  // It may grow while it is read.
  int64_t GetModificationTime() const override {
    struct stat status {};
    if (stat(current.path.c_str(), &status) != 0) return current.modified;
    // In nanoseconds, as in the listing: 5 s and 7 ns make 5,000,000,007.
    return status.st_mtim.tv_sec * int64_t{1'000'000'000} + status.st_mtim.tv_nsec;
  }

  int64_t GetUsualPause() const override { return 60; }

  std::unique_ptr<LogFile> OpenFile(const ListedFile& listed, std::string& reason) override {
    auto file = OpenPlainFile(listed.path);
    // A vanished file leaves the reason as it was.
    if (!file && errno != ENOENT) reason = SystemErrorText(errno);
    return file;
  }

  std::string GetAddress() const override { return pattern.directory + pattern.name; }
  bool IsOneFile() const override { return pattern.IsOneFile(); }

 private:
  const FilePattern pattern;
};

}  // namespace

static const LogSourceType localType("local", [](ConfigNode* entry, ReadMode mode) {
  return std::unique_ptr<LogSource>(std::make_unique<LocalFileLogSource>(entry, mode));
});
