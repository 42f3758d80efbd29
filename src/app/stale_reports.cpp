#include "app/stale_reports.h"

#include "config/config_node.h"
#include "config/process_state.h"
#include "fields/database_info.h"
#include "foundation/directories.h"
#include "foundation/file_trees.h"
#include "foundation/installation.h"

void DeleteStaleReports(RunContext& ctx, DatabaseChange change) {
  if (change == DatabaseChange::None) return;
  const sstring& base = GetLogAnalysisInfoDirectory();
  const sstring profile = ctx.processState.profile->GetName();
  DeleteDirectoryTree(ctx, base + "WebServerRoot/graphs/" + profile);
  if (change == DatabaseChange::Adds) return;

  DeleteDirectoryTree(ctx, base + "ProfileCache/" + profile);
  DeleteDirectoryTree(ctx, base + "profiles_cache/" + profile);
  // Report tables that were kept for later
  for (const DirectoryEntry& table : ListDirectoryEntries(ctx, GetDatabaseMainDirectory(ctx) + "Tables")) {
    if (table.name.starts_with("rep_")) DeleteDirectoryTree(ctx, table.path);
  }
}
