/*
 * Checks what may be deleted or replaced in a database directory, which a user can point at a
 * folder with other things in it. The tests write files into the scratch installation, call
 * DeleteProfileDatabase, NewDatabase or SQLDatabase, and then look at which files are left.
 * Whether a folder counts as a database of the profile depends on its contents and on the profile
 * named in its info.cfg.
 */
#include "config/config_node.h"
#include "database/database_deletion.h"

#include <gmock/gmock.h>

#include "config/node_access.h"
#include "config/profile.h"
#include "database/database.h"
#include "database/new_database.h"
#include "support/error_of.h"
#include "support/test_context.h"
#include "support/test_profile.h"

class DatabaseDeletionTest : public testing::Test, protected TestContext {};

TEST_F(DatabaseDeletionTest, DeletesTheDatabaseAndNothingBesideIt) {
  installation.Write("data/main/Tables/main_table/data", "rows");
  // Lies beside main, not in it, so deleting main alone would leave it behind.
  installation.Write("data/.main.4711-0/main/Tables/main_table/data", "rows of a build that was killed");
  installation.Write("data/letters/mother.txt", "Dear mother");
  Profile& profile =
      SetUpTestProfile(ctx, {{"database.options.server.database_directory", installation.Path() + "data"}});
  DatabaseInfo& info = profile.GetDatabaseInfo();
  SetNodeBool(info.GetNode(), "initial_build_done", true);
  info.Write();

  DeleteProfileDatabase(profile);
  EXPECT_FALSE(std::filesystem::exists(installation + "data/main"));
  EXPECT_FALSE(std::filesystem::exists(installation + "data/.main.4711-0"));
  EXPECT_EQ(installation.Read("data/letters/mother.txt"), "Dear mother");
  // What was known of the old database must not make the next one look complete.
  EXPECT_FALSE(info.GetNode()->HasSubnode("initial_build_done"));
  // Deleting once more, with no database there, must not fail.
  DeleteProfileDatabase(profile);
}

// A user may name any folder for the database of a profile.
TEST_F(DatabaseDeletionTest, TouchesNothingThatIsNotADatabaseOfTheProfile) {
  // Makes other an existing profile, whose database is protected. No profile is called deleted, so
  // a database with that name may go.
  AddSubnode(state.profiles, "other");
  Profile& profile =
      SetUpTestProfile(ctx, {{"database.options.server.database_directory", installation.Path() + "data"}});
  struct Case {
    const char* file;
    const char* text;
    const char* error;
  };
  // A folder is refused if it holds foreign files or an info.cfg with foreign text. One that is
  // damaged but begins like database information is accepted, as is a main table in the old
  // layout.
  const Case cases[] = {
      {"data/main/letter.txt", "Dear mother", "ERROR_FOLDER_IS_NO_DATABASE"},
      {"data/main/info.cfg", "my notes", "ERROR_FOLDER_IS_NO_DATABASE"},
      {"data/main/info.cfg", "database_info = { profile = \"other\" }", "ERROR_DATABASE_OF_OTHER_PROFILE"},
      {"data/main/info.cfg", "database_info = { profile = \"deleted\" }", ""},
      {"data/main/info.cfg", "database_info = { }", ""},
      {"data/main/info.cfg", "database_info = { damaged", ""},
      {"data/main/main_table/1/table.dat", "rows of an earlier version", ""},
  };
  for (const auto& [file, text, error] : cases) {
    SCOPED_TRACE(text);
    std::filesystem::remove_all(installation + "data");
    installation.Write(file, text);
    // Just creating a NewDatabase must leave the old files alone, even where they may be replaced.
    // The braces matter: with parentheses this would declare a variable called profile.
    EXPECT_THAT(ErrorOf([&] { NewDatabase{profile}; }), testing::HasSubstr(error));
    EXPECT_EQ(installation.Read(file), text);
    EXPECT_THAT(ErrorOf([&] { DeleteProfileDatabase(profile); }), testing::HasSubstr(error));
    // The file survives exactly where an error is named. In the other cases its absence proves the
    // deletion.
    EXPECT_EQ(std::filesystem::exists(installation + file), *error != '\0');
  }
}

TEST_F(DatabaseDeletionTest, LeavesDatabasesOfEarlierVersionsToBuilds) {
  Profile& profile = SetUpTestProfile(ctx, {});
  EXPECT_TRUE(SQLDatabase::NeedsFirstBuild(profile));
  const std::string main = "Databases/" + std::string(profile.GetName()) + "/main/";
  // The information claims a finished build, but the main table has the old layout. That must be
  // reported, not taken for a usable database or for a missing one.
  installation.Write(main + "info.cfg", "database_info = { initial_build_done = \"true\" }");
  installation.Write(main + "main_table/0/table.dat", "rows");
  EXPECT_THAT(ErrorOf([&] { SQLDatabase::NeedsFirstBuild(profile); }),
              testing::HasSubstr("ERROR_DATABASE_OF_EARLIER_VERSION"));
  EXPECT_THAT(ErrorOf([&] { SQLDatabase(profile, DatabaseFiles::ReadOnly); }),
              testing::HasSubstr("ERROR_DATABASE_OF_EARLIER_VERSION"));
  EXPECT_EQ(installation.Read(main + "main_table/0/table.dat"), "rows");
}
