/*
 * Names the directories of short-lived tables and clears away those left behind. The process id
 * and an atomic counter in the name keep threads, and processes running at the same time, from
 * getting the same one.
 */
#include "engine/tables/temporary_tables.h"

#include <atomic>

#include "base/directories.h"
#include "base/file_replacement.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "engine/items/database_files.h"
#include "engine/tables/file_watch.h"

constexpr std::string_view temporaryPrefix = "_select_result_";

std::string NewTemporaryTableName() {
  static std::atomic<unsigned> counter = 0;
  return std::string(temporaryPrefix) + std::to_string(GetProcessId()) + "_" + std::to_string(counter++);
}

bool IsTemporaryTableName(std::string_view name) {
  return name.starts_with(temporaryPrefix) || IsHiddenSiblingName(name);
}

void RemoveAbandonedTables(const DatabaseFiles& database) {
  constexpr int64_t timeToMakeATable = 600;  // seconds; far more than it takes
  const std::string directory = database.GetDirectory() + "Tables/";
  if (!FileExists(directory)) return;
  for (const std::string& name : ListDirectory(directory)) {
    const std::string path = directory + name;
    // Age alone does not decide, since a table in use may be older: one that is held stays. A
    // failed deletion is passed over, so the others still get their turn.
    if (IsTemporaryTableName(name) && GetFileAgeSeconds(path) > timeToMakeATable && !FileWatch::IsHeld(path))
      DeleteDirectoryTree(path, {.raiseOnFailure = false});
  }
}
