#include "web/page_worker.h"

#include <fcntl.h>
#include <malloc.h>
#include <signal.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <utility>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/mapped_file.h"
#include "base/memory_share.h"
#include "base/threads.h"
#include "engine/items/compared_blocks.h"
#include "tasks/safe_points.h"
#include "web/message_channel.h"
#include "web/page_request.h"
#include "web/sign_in_guard.h"

namespace {

// What this process starts must not get hold of the channel.
int TakeStandardInput() {
  const int descriptor = fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  const int nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
  dup2(nothing, STDIN_FILENO);
  close(nothing);
  return descriptor;
}

// What one stranger leaves behind is no use to the next, who gets as much again: another process takes the place of
// this one then.
constexpr int64_t mostLeftByStrangers = 16 << 20;

// The next page needs much of what this one did. Getting large arrays and the files of a database from the system anew
// would take half of the time of a large report.
void KeepMemory() {
  mallopt(M_ARENA_MAX, 1);  // for all threads: each further one would keep memory of its own
  mallopt(M_MMAP_MAX, 0);
  mallopt(M_TRIM_THRESHOLD, -1);
  MappedFile::KeepMappings();
}

// The server knows what all workers have seen.
class ServerGuard : public SignInGuard {
 public:
  explicit ServerGuard(MessageChannel& server) : server(server) {}
  int Begin(std::string_view name, bool isKnown) override {
    username = name.substr(0, 100);
    server.Send({"may_check_password", username, isKnown ? "known" : ""});
    const auto answer = server.Wait();
    if (!answer) _exit(0);  // nobody waits for the page any more
    isPutOff = answer->at(0) == "later";
    if (isPutOff) throw EndOfRun();
    return std::stoi(answer->at(0));
  }
  void End(bool isRight) override { server.Send({"checked_password", username, isRight ? "right" : ""}); }
  bool IsPutOff() const override { return isPutOff; }

 private:
  MessageChannel& server;
  std::string username;
  bool isPutOff = false;
};

}  // namespace

void RunPageWorker() {
  signal(SIGINT, [](int) {});  // Ctrl-C reaches all processes of the terminal; the server says when it is time
  HoldBackEndSignal();         // the server gives a page up; what is being written is finished
  prctl(PR_SET_PDEATHSIG, SIGTERM);
  outputSwitches.isOfPage = true;

  GiveWayToOthers();
  EnableThreads();
  KeepMemory();
  MessageChannel server(TakeStandardInput());
  server.Send({"ready"});
  uint64_t memory = GetOwnMemory();
  int64_t takenByStrangers = 0;
  while (auto message = server.Wait()) {
    ComparedBlocks::UseMemory(server.TakeFile());
    ServerGuard guard(server);
    const PageRequest request = PageRequest::Unpack(std::move(*message));
    ShareProcessors(request.pagesAtOnce);
    LimitMemory(memory + request.MemoryForStrangers());
    PageAnswer answer = AnswerPageRequest(request, guard);
    const uint64_t before = std::exchange(memory, GetOwnMemory());
    if (IsMemoryLimited()) takenByStrangers += static_cast<int64_t>(memory - before);  // a page may give some back
    LiftMemoryLimit();
    if (guard.IsPutOff()) continue;  // the request comes again
    server.Send({"answer", std::to_string(answer.status), answer.headers, answer.body, answer.user, answer.session,
                 takenByStrangers > mostLeftByStrangers ? "last" : ""},
                std::move(answer.file));
  }
}
