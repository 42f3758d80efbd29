/*
 * Deletes directories made for a profile, by the kind of change: None deletes nothing, Adds only
 * the graphs, other changes also both caches and the kept report tables.
 */
#include "app/stale_reports.h"

#include "base/directories.h"
#include "base/file_trees.h"
#include "config/installation.h"
#include "config/profile.h"

void DeleteStaleReports(const Profile& profile, DatabaseChange change) {
  if (change == DatabaseChange::None) return;
  const sstring& base = GetLogAnalysisInfoDirectory();
  const std::string name(profile.GetName());
  DeleteDirectoryTree(base + "WebServerRoot/graphs/" + name);
  if (change == DatabaseChange::Adds) return;

  DeleteDirectoryTree(base + "ProfileCache/" + name);
  DeleteDirectoryTree(base + "profiles_cache/" + name);
  // Report tables that were kept for later
  for (const DirectoryEntry& table : ListDirectoryEntries(profile.GetMainDirectory() + "Tables")) {
    // Entries of Tables whose names begin otherwise stay.
    if (table.name.starts_with("rep_")) DeleteDirectoryTree(table.path);
  }
}
