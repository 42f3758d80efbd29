#include "database/database_task.h"

#include <signal.h>

#include <chrono>
#include <cstdlib>
#include <optional>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/task_files.h"
#include "tasks/database_outcome.h"
#include "tasks/safe_points.h"

namespace {

// The last build or update of a database, or the last removal of entries; without an id when there was none.
struct LastTask {
  long id = 0;
  bool isRunning = false;
  time_t ended = 0;
  std::string failure{};  // what it said
};

LastTask FindLastTask(Profile& profile, std::string_view action) {
  const OwnedNode outcome(NewNode(profile.GetContext(), nullptr, "outcome"));
  if (!ReadOutcome(GetOutcomePlace(profile.GetDatabaseDirectory(), action), outcome.get())) return {};
  const std::string_view state = OptionText(outcome.get(), "state");
  return {.id = OptionInt(outcome.get(), "task_id", 0),
          .isRunning = state == "running",
          .ended = static_cast<time_t>(outcome.get()->FindSubnode("ended")->GetUint64Value()),
          .failure = std::string(state == "failed" ? OptionText(outcome.get(), "text") : "")};
}

LastTask FindLastUpdate(Profile& profile) {
  return FindLastTask(profile, "update_database");
}

FileLock LockStart(const Profile& profile, const char* name) {
  const std::string path = GetLogAnalysisInfoDirectory() + "Locks/" + std::string(profile.GetName()) + "/" + name;
  CreateParentDirectories(path);
  return FileLock(path);
}

constexpr long inTheWay = 0;

// What writes the database now: the task that does what the action is to do, or one that is in the way. An update has
// nothing to add to a build, or to another update.
std::optional<long> FindWriter(Profile& profile, std::string_view action) {
  const LastTask update = FindLastUpdate(profile);
  if (update.isRunning) return action == "update_database" ? update.id : inTheWay;
  return FindLastTask(profile, removalOfEntries).isRunning ? std::optional(inTheWay) : std::nullopt;
}

// Returns "inTheWay" when the database is being written otherwise.
long TryDatabaseTask(Profile& profile, const BackgroundTask& started) {
  const FileLock lock = LockStart(profile, "start_lock");
  if (const std::optional<long> writer = FindWriter(profile, started.action)) return *writer;
  const long task = StartBackgroundTask(profile.GetContext(), started);
  const auto hasBegun = [&] { return FindLastTask(profile, started.action).id == task; };
  while (!hasBegun() && kill(static_cast<pid_t>(task), 0) == 0) SleepMilliseconds(1);
  // It may have ended before it came to the database. If it is another one that runs, somebody else was faster.
  if (hasBegun()) return task;
  if (const std::optional<long> writer = FindWriter(profile, started.action)) return *writer;
  const std::string reason = ReadFileIfExists(GetTaskFilePath(task, TaskFile::ErrorMessage)).value_or("");
  NoteFailedStart(profile.GetContext(), GetOutcomePlace(profile.GetDatabaseDirectory(), started.action), started, task,
                  reason);
  return task;
}

}  // namespace

long StartDatabaseTask(Profile& profile, const BackgroundTask& started) {
  const long task = TryDatabaseTask(profile, started);
  if (task != inTheWay) return task;
  SetNodeInt(profile.GetContext().processState.volatileNode, "status", 400);
  throw Error("$lang_messages.ERROR_CANT_UPDATE_DATABASE_WRITING", {profile.GetName()});
}

std::string FetchNews(Profile& merged) {
  using Clock = std::chrono::steady_clock;
  constexpr time_t secondsBetweenLooks = 60;
  constexpr auto patienceOfPages = std::chrono::seconds(2);
  const bool isPage = merged.GetContext().processState.servesVisitor;
  const auto begin = Clock::now();
  const auto isOld = [&](const LastTask& last) {
    return !last.isRunning && std::abs(time(nullptr) - last.ended) > secondsBetweenLooks;  // clocks are set back, too
  };
  if (isOld(FindLastUpdate(merged))) {
    const FileLock lock = LockStart(merged, "news_lock");
    if (isOld(FindLastUpdate(merged))) {  // nobody was faster
      TryDatabaseTask(merged, {.action = "update_database",
                               .profile = std::string(merged.GetName()),
                               .originator = readerOfDatabase,
                               .independent = true,
                               .isSilent = true});
    }
  }
  for (;;) {
    const LastTask last = FindLastUpdate(merged);
    if (!last.isRunning || (isPage && Clock::now() - begin > patienceOfPages)) return last.failure;
    StopIfCancelled();
    SleepMilliseconds(10);
  }
}
