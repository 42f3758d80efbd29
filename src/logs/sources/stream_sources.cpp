// Log data that other programs write: the output of a command, and the standard input.

#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <optional>
#include <utility>

#include "base/command_errors.h"
#include "base/errors.h"
#include "base/processes.h"
#include "base/system_facts.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "logs/sources/log_source_type.h"

// Reads log data as it arrives on a descriptor, either from a shell command or from standard
// input. Both sources pass for a single file: ScanForMatches gives a descriptive text instead of a
// pathname, OpenNextFile succeeds once, and ReadRaw goes through ReadWhenReady. That polls in
// steps of 100 ms, calls whenIdle after a step without data, and returns 0 at the end of the
// stream. For a command, this end also leads to collecting its exit status and reporting a
// failure.
size_t ReadWhenReady(int descriptor, char* buffer, size_t size, const std::function<void()>& whenIdle) {
  constexpr int idleMilliseconds = 100;
  for (;;) {
    pollfd waiting{descriptor, POLLIN, 0};
    int ready = poll(&waiting, 1, idleMilliseconds);
    if (ready == 0 && whenIdle) whenIdle();
    // Nothing came in time, or the poll was interrupted: wait again. A writer that has closed its
    // end makes poll return 1, so the read below is reached and gives 0.
    if (ready <= 0) continue;
    ssize_t n = read(descriptor, buffer, size);
    if (n >= 0) return static_cast<size_t>(n);
    if (errno != EINTR && errno != EAGAIN) throw PlainError("Cannot read log data: " + SystemErrorText(errno));
  }
}

namespace {

// Only an elapsed wait counts as silence. Data and the end of the stream both make poll return
// early with something else than 0.
bool IsSilentFor(int descriptor, int milliseconds) {
  pollfd waiting{descriptor, POLLIN, 0};
  return poll(&waiting, 1, milliseconds) == 0;
}

// The process number carries the state: OpenNextFile sets it, WaitForEnd sets it back to 0, and
// output and the process may be used only in between.
class CommandLogSource : public LogSource {
 public:
  CommandLogSource(ConfigNode* entry, ReadMode mode)
      : LogSource(entry, mode), command(GetNodeString(entry, "command")) {}

  ~CommandLogSource() override {
    if (process == 0) return;  // else nobody wants the rest of its output
    // Closed before the wait, so that a command blocked on a full pipe cannot hold up WaitForEnd:
    // its write fails instead.
    close(output);
    kill(static_cast<pid_t>(process), SIGTERM);
    WaitForEnd();
  }

  void ScanForMatches() override {
    matchedPathnames = {GetMessageText(ctx, "$lang_admin.log_source.data_from_command")};
  }

  bool OpenNextFile() override {
    if (std::exchange(started, true)) return false;
    // Has to exist before the start, since the command is given its descriptor.
    errors.emplace();
    process = StartShellCommand(command, output, {}, STDIN_FILENO, errors->GetDescriptor());
    return true;
  }

  size_t ReadRaw(char* buffer, size_t size) override {
    // After the end, further calls return 0 without touching the closed descriptor.
    if (process == 0) return 0;
    errors->PassOn();
    size_t n = ReadWhenReady(output, buffer, size, [this] {
      errors->PassOn();
      if (whenIdle) whenIdle();
    });
    if (n > 0) return n;
    close(output);
    const int status = WaitForEnd();
    // Comes after the wait, when the command can add nothing more itself, and before
    // DescribeReason asks for the last line.
    errors->Finish();
    // This is the raw status of waitpid, so an end by a signal is a failure too, not only an exit
    // code other than 0.
    hasFailed = status != 0;
    if (!hasFailed) return 0;
    // What the shell says of a command that it cannot run.
    const bool cannotRun = WIFEXITED(status) && (WEXITSTATUS(status) == 126 || WEXITSTATUS(status) == 127);
    // A command that exits with 3 after printing "no such host" is reported as failed, with "exit
    // status 3: no such host".
    ReportMissingLogData(ctx,
                         cannotRun ? "$lang_messages.ERROR_EXECUTE_COMMAND" : "$lang_messages.MSG_LOG_COMMAND_FAILED",
                         {command, DescribeStatus(status) + DescribeReason()});
    return 0;
  }
  // Also true while the command still runs; only a failure noticed at its end makes it false.
  bool IsComplete() const override { return !hasFailed; }
  bool IsStream() const override { return process != 0; }
  bool IsSilent(int milliseconds) override { return process != 0 && IsSilentFor(output, milliseconds); }

  sstring GetTypeName() const override { return "command"; }
  sstring GetNameOfLog() const override { return "command " + command; }  // another one may print nearly the same
  sstring GetReadingMessage() override {
    return GetMessageText(ctx, "$lang_messages.MSG_READING_LOG_COMMAND", {command});
  }
  sstring GetProgressLabel() override { return GetMessageText(ctx, "$lang_stats.progress.reading_command", {command}); }

 private:
  // Asks every 5 ms instead of blocking in waitpid, because the error output has to be passed on
  // meanwhile.
  int WaitForEnd() {
    constexpr useconds_t pause = 5000;
    int status = 0;
    for (pid_t ended;
         (ended = waitpid(static_cast<pid_t>(process), &status, WNOHANG)) == 0 || (ended < 0 && errno == EINTR);) {
      errors->PassOn();  // it may wait for that
      usleep(pause);
    }
    // Keeps the destructor from sending a signal to a number that the system may have given to
    // another process.
    process = 0;
    return status;
  }

  static sstring DescribeStatus(int status) {
    if (WIFSIGNALED(status)) return "signal " + std::to_string(WTERMSIG(status));
    return "exit status " + std::to_string(WEXITSTATUS(status));
  }

  // What the command itself has said last.
  sstring DescribeReason() const {
    const std::string reason = errors->GetLastLine();
    return reason.empty() ? "" : ": " + reason;
  }

  sstring command;
  std::optional<CommandErrors> errors;
  bool started = false, hasFailed = false;
  long process = 0;  // 0 while none runs
  int output = -1;
};

// Standard input is not opened here, so there is nothing to close or wait for.
class StdinLogSource : public LogSource {
 public:
  using LogSource::LogSource;

  void ScanForMatches() override {
    matchedPathnames = {GetMessageText(ctx, "$lang_messages.MSG_STDIN_SCAN_FORM_MATCHES")};
  }
  bool OpenNextFile() override { return !std::exchange(started, true); }
  size_t ReadRaw(char* buffer, size_t size) override { return ReadWhenReady(STDIN_FILENO, buffer, size, whenIdle); }

  bool IsStream() const override { return true; }
  bool IsSilent(int milliseconds) override { return IsSilentFor(STDIN_FILENO, milliseconds); }

  sstring GetTypeName() const override { return "stdin"; }
  sstring GetNameOfLog() const override { return ""; }
  sstring GetReadingMessage() override { return GetMessageText(ctx, "$lang_messages.MSG_READING_LOG_STDIN"); }
  sstring GetProgressLabel() override { return GetMessageText(ctx, "$lang_stats.progress.reading_stdin"); }

 private:
  bool started = false;
};

}  // namespace

static const LogSourceType commandType("command", [](ConfigNode* entry, ReadMode mode) {
  return std::unique_ptr<LogSource>(std::make_unique<CommandLogSource>(entry, mode));
});
static const LogSourceType stdinType("stdin", [](ConfigNode* entry, ReadMode mode) {
  return std::unique_ptr<LogSource>(std::make_unique<StdinLogSource>(entry, mode));
});
