#include "database/database_deletion.h"

#include "config/node_access.h"
#include "config/profile.h"
#include "support/test_context.h"
#include "support/test_profile.h"

class DatabaseDeletionTest : public testing::Test, protected TestContext {};

TEST_F(DatabaseDeletionTest, DeletesTheDatabaseAndNothingBesideIt) {
  installation.Write("data/main/Tables/main_table/data", "rows");
  installation.Write("data/letters/mother.txt", "Dear mother");
  Profile& profile =
      SetUpTestProfile(ctx, {{"database.options.server.database_directory", installation.Path() + "data"}});
  DatabaseInfo& info = profile.GetDatabaseInfo();
  SetNodeBool(ctx, info.GetNode(ctx), "initial_build_done", true);
  info.Write(ctx);

  DeleteProfileDatabase(ctx, profile);
  EXPECT_FALSE(std::filesystem::exists(installation + "data/main"));
  EXPECT_EQ(installation.Read("data/letters/mother.txt"), "Dear mother");
  // What was known of the old database must not make the next one look complete.
  EXPECT_FALSE(info.GetNode(ctx)->HasSubnode(ctx, "initial_build_done"));
  DeleteProfileDatabase(ctx, profile);
}
