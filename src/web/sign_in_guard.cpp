#include "web/sign_in_guard.h"

#include <algorithm>

#include "base/directories.h"
#include "base/file_lock.h"
#include "base/installation.h"
#include "base/system_facts.h"

using namespace std::chrono_literals;

namespace {

constexpr int failuresForFree = 5;
constexpr int longestWait = 60;
constexpr auto memory = 1h;
constexpr size_t mostVisitors = 100'000;

}  // namespace

int FailedSignIns::GetWait(const std::string& visitor, Clock::time_point now) const {
  const auto known = failures.find(visitor);
  if (known == failures.end() || known->second.count < failuresForFree) return 0;
  const int wait = 2 << std::min(known->second.count - failuresForFree, 5);
  const auto left = known->second.last + std::chrono::seconds(std::min(wait, longestWait)) - now;
  return static_cast<int>(std::max<int64_t>(std::chrono::ceil<std::chrono::seconds>(left).count(), 0));
}

void FailedSignIns::Note(const std::string& visitor, bool isRight, Clock::time_point now) {
  std::erase_if(failures, [&](const auto& entry) { return now - entry.second.last > memory; });
  if (isRight) {
    failures.erase(visitor);
    return;
  }
  if (failures.size() >= mostVisitors) failures.clear();
  Failures& own = failures[visitor];
  own.count++;
  own.last = now;
}

SlowSignInGuard::SlowSignInGuard(RunContext& ctx) : ctx(ctx) {}
SlowSignInGuard::~SlowSignInGuard() = default;

int SlowSignInGuard::Begin(std::string_view, std::string_view) {
  const std::string locks = GetLogAnalysisInfoDirectory() + "Locks";
  CreateDirectoryPath(ctx, locks);
  lock = std::make_unique<FileLock>(ctx, locks + "/sign_in.lock");
  return 0;
}

void SlowSignInGuard::End(bool isRight) {
  if (!isRight) SleepMilliseconds(2000);
  lock.reset();
}
