#include "base/system_facts.h"

#include <pwd.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <climits>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fstream>
#include <optional>
#include <string_view>
#include <vector>

uint64_t GetUsedMemoryBytes() {
  uint64_t total = 0, resident = 0;
  if (FILE* file = fopen("/proc/self/statm", "re")) {
    if (fscanf(file, "%" SCNu64 " %" SCNu64, &total, &resident) != 2) resident = 0;
    fclose(file);
  }
  return resident * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
}

// A number that a file of the system tells, alone or behind a word at the beginning of a line; nothing for "max".
static std::optional<uint64_t> ReadNumber(const std::string& path, std::string_view word = "") {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    uint64_t number = 0;
    if (line.starts_with(word) && sscanf(line.c_str() + word.size(), "%" SCNu64, &number) == 1) return number;
  }
  return std::nullopt;
}

namespace {

// Processes that share a limit of memory, such as those of a container.
struct MemoryGroup {
  uint64_t limit;
  uint64_t used;
};

}  // namespace

// Those that this process belongs to.
static std::vector<MemoryGroup> FindMemoryGroups() {
  std::vector<MemoryGroup> found;
  // Each line is "number:controllers:/path of the group". In a container the files at the top are those of its group.
  std::ifstream groups("/proc/self/cgroup");
  for (std::string line; std::getline(groups, line);) {
    const size_t path = line.find('/');
    if (path == line.npos) continue;
    const bool isOlderKind = line.find(":memory:") != line.npos;
    if (!isOlderKind && !line.starts_with("0::")) continue;
    const std::string top = isOlderKind ? "/sys/fs/cgroup/memory" : "/sys/fs/cgroup";
    for (const std::string& group : {top, top + line.substr(path)}) {
      const auto limit = ReadNumber(group + (isOlderKind ? "/memory.limit_in_bytes" : "/memory.max"));
      if (!limit) continue;
      // Files that were read long ago count as used, but make room for anything else.
      const auto used = ReadNumber(group + (isOlderKind ? "/memory.usage_in_bytes" : "/memory.current"));
      const auto files = ReadNumber(group + "/memory.stat", isOlderKind ? "total_inactive_file " : "inactive_file ");
      found.push_back({*limit, used.value_or(0) - std::min(used.value_or(0), files.value_or(0))});
    }
  }
  return found;
}

uint64_t GetMemorySize() {
  uint64_t size = static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
  for (const MemoryGroup& group : FindMemoryGroups()) size = std::min(size, group.limit);
  return size;
}

bool IsMemoryShort() {
  const uint64_t total = ReadNumber("/proc/meminfo", "MemTotal:").value_or(0);
  if (ReadNumber("/proc/meminfo", "MemAvailable:").value_or(total) < total / 4) return true;
  return std::ranges::any_of(FindMemoryGroups(),
                             [](const MemoryGroup& group) { return group.used > group.limit / 4 * 3; });
}

unsigned GetProcessorCount() {
  cpu_set_t processors;
  if (sched_getaffinity(0, sizeof processors, &processors) == 0) return static_cast<unsigned>(CPU_COUNT(&processors));
  return static_cast<unsigned>(sysconf(_SC_NPROCESSORS_ONLN));  // more than the set has room for
}

long GetProcessId() {
  return getpid();
}

size_t RaiseOpenFileLimit() {
  rlimit limit = {};
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
  getrlimit(RLIMIT_NOFILE, &limit);
  return limit.rlim_cur;
}

std::string DetectPlatformArchitecture() {
  utsname system;
  return uname(&system) == 0 ? std::string(system.machine) + "_linux" : "unknown_arch";
}

sstring GetCurrentUserName() {
  char buffer[4096];
  passwd entry;
  passwd* found = nullptr;
  getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found);
  return found ? found->pw_name : std::to_string(getuid());
}

const sstring& GetExecutablePathname() {
  static const sstring path = [] {
    char link[PATH_MAX];
    ssize_t length = readlink("/proc/self/exe", link, sizeof link);
    std::string_view target(link, length < 0 ? 0 : length);
    // The link says so when an update has replaced the program; the new one is the one to start.
    constexpr std::string_view replaced = " (deleted)";
    if (target.ends_with(replaced)) target.remove_suffix(replaced.size());
    return sstring(target);
  }();
  return path;
}

uint64_t GetTimeMicroseconds() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return static_cast<uint64_t>(now.tv_sec) * 1'000'000 + now.tv_nsec / 1000;
}

tm GetLocalTime() {
  const time_t now = time(nullptr);
  tm local;
  localtime_r(&now, &local);
  return local;
}

void SleepMilliseconds(unsigned long milliseconds) {
  timespec rest = {static_cast<time_t>(milliseconds / 1000), static_cast<long>(milliseconds % 1000) * 1'000'000};
  while (nanosleep(&rest, &rest) != 0 && errno == EINTR) {
  }
}

sstring SystemErrorText(int error) {
  if (error == EMFILE) return sstring(strerror(error)) + " ('ulimit -Hn' shows how many are allowed)";
  return strerror(error);
}
