#include <unistd.h>

#include <cerrno>
#include <utility>

#include "base/debug_output.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "logs/sources/log_file.h"
#include "logs/sources/log_source_type.h"
#include "tasks/periodic_tasks.h"

namespace {

// Log data that another process hands over piece by piece in a directory: it puts each piece there as "logdata.log"
// once the one before was deleted, and "no_more_log_data" after the last one. "cancel" ends this process.
class SubprocessLogSource : public LogSource {
 public:
  SubprocessLogSource(ConfigNode* entry, ReadMode mode)
      : LogSource(entry, mode),
        directory(NormalizeDirectoryPath(GetNodeString(entry, "directory"))),
        piecePath(directory + "logdata.log") {}

  bool OpenNextFile() override { return !std::exchange(started, true); }

  size_t ReadRaw(char* buffer, size_t size) override {
    while (piece || WaitForPiece()) {
      if (size_t n = piece->Read(buffer, size)) return n;
      sstring damage = piece->TakeDamage();
      if (!damage.empty()) throw Error("$lang_messages.ERROR_READ_FILE_MSG", {piecePath, damage});
      piece.reset();
      if (unlink(piecePath.c_str()) != 0) {
        throw Error("$lang_messages.ERROR_DELETE_FILE", {piecePath, SystemErrorText(errno)});
      }
    }
    return 0;
  }

  sstring GetTypeName() const override { return piecePath; }
  sstring GetReadingMessage() override {
    return GetMessageText(ctx, "$lang_messages.MSG_READING_LOG_FILE", {directory, "logdata.log"});
  }
  sstring GetProgressLabel() override {
    return GetMessageText(ctx, "$lang_stats.progress.reading_log_file", {piecePath});
  }

 private:
  // False when there are no more.
  bool WaitForPiece() {
    for (;;) {
      // Asked first: the last piece may arrive between two questions.
      bool complete = FileExists(directory + "no_more_log_data");
      if (FileExists(piecePath)) {
        piece = OpenPlainFile(piecePath);
        if (!piece) throw Error("$lang_messages.ERROR_READ_FILE_MSG", {piecePath, SystemErrorText(errno)});
        DebugLine(Debug::LogSources, "Found another buffer of data at ", piecePath);
        return true;
      }
      if (complete) return false;
      if (FileExists(directory + "cancel")) throw EndOfRun();
      ExitIfMasterProcessGone();
      if (whenIdle) whenIdle();
      SleepMilliseconds(10);
    }
  }

  sstring directory;
  sstring piecePath;
  std::unique_ptr<LogFile> piece;
  bool started = false;
};

}  // namespace

static const LogSourceType subprocess("subprocess", [](ConfigNode* entry, ReadMode mode) {
  return std::unique_ptr<LogSource>(std::make_unique<SubprocessLogSource>(entry, mode));
});
