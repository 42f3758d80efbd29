/*
 * Slows down the guessing of passwords and remembers where users have signed in. FailedSignIns
 * counts failures in memory and tells how long to wait; SlowSignInGuard works between processes,
 * with file locks and a pause after a wrong password. A known network is a file whose modification
 * time lies ahead, while a browser mark is signed text that is checked by making it again, so
 * nothing is stored for it here.
 */
#include "web/sign_in_guard.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <ctime>
#include <functional>

#include "base/descriptor.h"
#include "base/digests.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/system_facts.h"
#include "config/encrypted_values.h"
#include "config/installation.h"

using namespace std::chrono_literals;

namespace {

constexpr int freeForName = 5;
constexpr int freeForAddress = 50;  // many people may share one
constexpr int longestWait = 60;
constexpr auto memory = 1min;  // of each failure
constexpr size_t mostVisitors = 100'000;

constexpr size_t places = 32;
constexpr int wrongPasswordSeconds = 2;

}  // namespace

// The file whose time is when the sign-in is forgotten; such files are cleaned up where sessions are.
static std::string GetSignInPath(const std::string& network, std::string_view username) {
  return GetLogAnalysisInfoDirectory() + "auth_sessions/from_" + SignText(network + " " + std::string(username));
}

bool HasSignedInFrom(const std::string& network, std::string_view username) {
  struct stat info;
  return stat(GetSignInPath(network, username).c_str(), &info) == 0 && info.st_mtime > time(nullptr);
}

void NoteSignInFrom(const std::string& network, std::string_view username) {
  const std::string path = GetSignInPath(network, username);
  CreateDirectoryPath(path.substr(0, path.rfind('/')), true, 0700);
  const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
  // Only the modification time is set, 7,776,000 seconds ahead, and each further sign-in moves it
  // on. When the file cannot be opened, the place is just not remembered.
  const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT}, {.tv_sec = time(nullptr) + signInMemory}};
  if (file.IsOpen()) futimens(file.Get(), times);
}

// The mark of a user: who he is, and a proof that this installation has written it, each half of it.
static std::string CompleteBrowserMark(const std::string& user) {
  return user + SignText("browser " + user);
}

std::string MakeBrowserMark(std::string_view username) {
  return CompleteBrowserMark(SignText("user " + std::string(username)));
}

bool IsBrowserMark(std::string_view mark) {
  // The split in the middle relies on SignText giving texts of one length; a mark that was cut
  // short fails the comparison.
  const std::string user(mark.substr(0, mark.size() / 2));
  try {
    return !mark.empty() && EqualInConstantTime(mark, CompleteBrowserMark(user));
  } catch (const Error&) {  // the key cannot be read, and the web server must go on
    return false;
  }
}

int FailedSignIns::GetWaitOf(const Visitors& visitors, const std::string& visitor, int free, Clock::time_point now) {
  const auto known = visitors.find(visitor);
  if (known == visitors.end() || known->second.count < free) return 0;
  // With 5 free failures, the fifth gives 2 << 0 = 2 seconds, the ninth 32 and the tenth 64, cut
  // to 60. The count is used without the forgetting that Add does, which is right as long as
  // longestWait does not exceed the minute of memory.
  const int wait = 2 << std::min(known->second.count - free, 5);
  const auto left = known->second.last + std::chrono::seconds(std::min(wait, longestWait)) - now;
  return static_cast<int>(std::max<int64_t>(std::chrono::ceil<std::chrono::seconds>(left).count(), 0));
}

void FailedSignIns::Add(Visitors& visitors, const std::string& visitor, Clock::time_point now) {
  std::erase_if(visitors, [&](const auto& entry) { return now - entry.second.last > entry.second.count * memory; });
  if (visitors.size() >= mostVisitors) visitors.clear();
  Failures& own = visitors[visitor];
  // Seven failures, the last one 3 minutes 20 seconds ago, become 4, and with the new one 5. The
  // limit keeps the count from falling below zero.
  if (own.count > 0) own.count -= static_cast<int>(std::min<int64_t>((now - own.last) / memory, own.count));
  own.count++;
  own.last = now;
}

int FailedSignIns::GetWait(const std::string& address, const std::string& username, bool isKnown,
                           Clock::time_point now) const {
  const int own = GetWaitOf(names, address + " " + username, freeForName, now);
  return isKnown ? own : std::max(own, GetWaitOf(addresses, address, freeForAddress, now));
}

void FailedSignIns::Note(const std::string& address, const std::string& username, bool isRight, Clock::time_point now) {
  if (isRight) {
    // The failures of the address stay, or one right password would wipe out those with other
    // names.
    names.erase(address + " " + username);
  } else {
    Add(names, address + " " + username, now);
    Add(addresses, address, now);
  }
}

SlowSignInGuard::SlowSignInGuard(const std::string& network) : network(network) {}
SlowSignInGuard::~SlowSignInGuard() = default;

// The web server has only so many processes: those that wait for each other must not take them all.
int SlowSignInGuard::Begin(std::string_view username, bool isKnown) {
  const std::string place = isKnown ? SignText(network + " " + std::string(username))
                                    : std::to_string(std::hash<std::string>()(network) % places);
  lock = std::make_unique<FileLock>(FileLock::LockLater, GetLockPath("sign_in_" + place));
  // About 3 seconds, more than the 2 for which a wrong password holds the lock after its check.
  constexpr int tries = 30;
  for (int i = 0; i < tries; i++) {
    if (lock->TryAcquire()) return 0;
    SleepMilliseconds(100);
  }
  lock.reset();
  return wrongPasswordSeconds;
}

void SlowSignInGuard::End(bool isRight) {
  // The lock is still held during the pause; released earlier, it would let the next password in
  // at once.
  if (!isRight) SleepMilliseconds(1000 * wrongPasswordSeconds);
  lock.reset();
}
