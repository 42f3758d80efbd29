/*
 * Holds this process back when memory is scarce, through the soft RLIMIT_DATA limit and the
 * system's rank for ending processes. The values found at the start are kept in ownLimit and
 * ownRank before they are first changed. OrdinaryShare puts them back for its lifetime, so that a
 * child started meanwhile inherits them.
 */
#include "base/memory_share.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <string>

#include "base/descriptor.h"

namespace {

uint64_t limit = 0;               // 0 for none
rlim_t ownLimit = RLIM_INFINITY;  // the one with which the process was started

// Who is ended first when memory runs out: from -1000, never, to 1000.
constexpr const char* rankFile = "/proc/self/oom_score_adj";
constexpr const char* lowestRank = "1000";
std::string ownRank;  // with which the process was started, once it gives way to others

void SetLimit(rlim_t most) {
  rlimit both = {};
  getrlimit(RLIMIT_DATA, &both);
  // The hard limit stays as it is: a lowered one could not be raised again by an ordinary process.
  both.rlim_cur = std::min(most, both.rlim_max);
  setrlimit(RLIMIT_DATA, &both);
}

std::string ReadSystemFile(const char* path) {
  char text[200];
  const Descriptor file(open(path, O_RDONLY | O_CLOEXEC));
  return {text, static_cast<size_t>(std::max<ssize_t>(read(file.Get(), text, sizeof text), 0))};
}

void SetRank(const std::string& rank) {
  const Descriptor file(open(rankFile, O_WRONLY | O_CLOEXEC));
  (void)!write(file.Get(), rank.data(), rank.size());
}

}  // namespace

uint64_t GetOwnMemory() {
  uint64_t pages = 0;  // the sixth number
  sscanf(ReadSystemFile("/proc/self/statm").c_str(), "%*u %*u %*u %*u %*u %" SCNu64, &pages);
  return pages * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
}

void LimitMemory([[maybe_unused]] uint64_t most) {
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
  // A second call must not take the first call's limit for the original one.
  if (!IsMemoryLimited()) {
    rlimit both = {};
    getrlimit(RLIMIT_DATA, &both);
    ownLimit = both.rlim_cur;
  }
  limit = most;
  SetLimit(std::min<rlim_t>(limit, ownLimit));
#endif
}

void LiftMemoryLimit() {
  if (!IsMemoryLimited()) return;
  limit = 0;
  SetLimit(ownLimit);
}

bool IsMemoryLimited() {
  return limit != 0;
}

void GiveWayToOthers() {
  // Read once, since after the first call the file holds the lowered rank.
  if (ownRank.empty()) ownRank = ReadSystemFile(rankFile);
  SetRank(lowestRank);
}

OrdinaryShare::OrdinaryShare() {
  if (IsMemoryLimited()) SetLimit(ownLimit);
  if (!ownRank.empty()) SetRank(ownRank);
}

OrdinaryShare::~OrdinaryShare() {
  // The smaller of both, so that a stricter limit from outside still holds.
  if (IsMemoryLimited()) SetLimit(std::min<rlim_t>(limit, ownLimit));
  if (!ownRank.empty()) SetRank(lowestRank);
}
