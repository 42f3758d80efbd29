/*
 * Fills a scratch installation with reports of the profile "test" and with files that are not its
 * reports, then checks what a change of the database deletes. The two kinds of change run one
 * after the other on the same files, the milder one first.
 */
#include "app/stale_reports.h"

#include <gtest/gtest.h>

#include "base/files.h"
#include "support/test_context.h"
#include "support/test_profile.h"

TEST(StaleReports, GoWithTheDataTheyWereMadeFrom) {
  TestContext test;
  const Profile& profile = SetUpTestProfile(
      test.ctx, {{"database.options.server.database_directory", (test.installation.Path() + "db").c_str()}});
  const char* cachedFiles[] = {"ProfileCache/test/x", "profiles_cache/test/x", "db/main/Tables/rep_1/x"};
  // Another profile's graphs and the main table of the database have to outlive both changes.
  const char* otherFiles[] = {"WebServerRoot/graphs/other/x", "db/main/Tables/main_table/x"};
  for (const char* file : cachedFiles) test.installation.Write(file, "");
  for (const char* file : otherFiles) test.installation.Write(file, "");
  test.installation.Write("WebServerRoot/graphs/test/x", "");
  const auto exists = [&](const char* file) { return FileExists((test.installation.Path() + file).c_str()); };

  // Added data makes only the graphs go; the cached files stay until a rebuild.
  DeleteStaleReports(profile, DatabaseChange::Adds);
  EXPECT_FALSE(exists("WebServerRoot/graphs/test"));
  for (const char* file : cachedFiles) EXPECT_TRUE(exists(file)) << file;

  DeleteStaleReports(profile, DatabaseChange::Rebuilds);
  for (const char* file : cachedFiles) EXPECT_FALSE(exists(file)) << file;
  for (const char* file : otherFiles) EXPECT_TRUE(exists(file)) << file;
}
