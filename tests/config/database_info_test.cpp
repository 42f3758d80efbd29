#include "config/database_info.h"

#include <gmock/gmock.h>

#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/node_files.h"
#include "config/profile.h"
#include "support/error_of.h"
#include "support/test_context.h"

class DatabaseInfoTest : public testing::Test, protected TestContext {
 protected:
  Profile& profile = GetProfile(AddSubnode(state.profiles, "site"));
  DatabaseInfo& info = profile.GetDatabaseInfo();
};

TEST_F(DatabaseInfoTest, KeepsWhatIsNotedWithTheDatabase) {
  SetNodeBool(info.GetNode(), "initial_build_done", true);
  info.Write();
  DatabaseInfo ofAnotherProcess(profile);
  EXPECT_TRUE(GetNodeBool(ofAnotherProcess.GetNode(), "initial_build_done"));
  info.Clear();
  EXPECT_FALSE(info.GetNode()->HasSubnode("initial_build_done"));
}

TEST_F(DatabaseInfoTest, NoticesEachByteThatTheDiskHasChanged) {
  SetNodeInt(info.GetNode(), "seen_data.0.bytes_already_processed", 123'456);
  const std::string known = ToConfigText(info.GetNode());
  info.Write();
  const std::string path = "Databases/site/main/info.cfg", written = installation.Read(path);
  for (size_t i = 0; i < written.size(); i++) {
    std::string changed = written;
    changed[i] ^= 1;
    installation.Write(path, changed);
    DatabaseInfo ofAnotherProcess(profile);
    const std::string error = ErrorOf([&] { EXPECT_EQ(ToConfigText(ofAnotherProcess.GetNode()), known) << changed; });
    EXPECT_THAT(error, testing::AnyOf("no error", testing::HasSubstr("ERROR_DATABASE_FILE_DAMAGED")));
  }
}

TEST_F(DatabaseInfoTest, ReadsTheFileNamesOfOlderDatabases) {
  std::filesystem::create_directories(installation.Path() + "Databases/site/main");
  installation.Write("Databases/site/main/info.cfg", "database_info = { processed_filenames = \"/a.log|!|/B|!|\" }");
  EXPECT_TRUE(GetNodeBool(info.GetNode(), "processed_filenames.2fa2elog"));
  EXPECT_TRUE(GetNodeBool(info.GetNode(), "processed_filenames.2f42"));
}

TEST_F(DatabaseInfoTest, RemembersTheFieldsThatTheDataWasStoredWith) {
  auto set = [this](const char* path, const char* value) { SetNodeString(profile.GetNode(), path, value); };
  set("log.fields.page.type", "page");
  set("database.fields.page.label", "Page");
  set("database.cross_reference_groups.by_page.fields.page", "");
  info.WriteConfigSnapshot();
  SaveModifiedNodes(ctx);
  std::string saved = installation.Read("profiles/site.cfg");

  profile.GetNode()->DeleteNodeByPath("database.fields.page");
  profile.GetNode()->DeleteNodeByPath("database.cross_reference_groups.by_page");
  set("database.cross_reference_groups.by_hour.fields.hour", "");
  state.root->ClearModified(true);
  uint64_t stamp = profile.GetNode()->GetModificationStamp();
  info.LoadConfigSnapshot();
  EXPECT_STREQ(GetNodeString(profile.GetNode(), "database.fields.page.label"), "Page");
  EXPECT_TRUE(profile.GetNode()->HasSubnode("database.cross_reference_groups.by_page.fields.page"));
  EXPECT_FALSE(profile.GetNode()->HasSubnode("database.cross_reference_groups.by_hour"));
  EXPECT_GT(profile.GetNode()->GetModificationStamp(), stamp) << "field definitions would not be read again";
  SaveModifiedNodes(ctx);
  EXPECT_EQ(installation.Read("profiles/site.cfg"), saved);
}

TEST_F(DatabaseInfoTest, FollowsLogFieldsThatAreCalledOtherwiseNow) {
  auto set = [this](const char* path, const char* value) { SetNodeString(profile.GetNode(), path, value); };
  set("log.fields.uri_stem.type", "page");
  set("log.fields.query.derived_from_1", "uri_stem");
  set("database.fields.page.log_field", "uri_stem");
  info.WriteConfigSnapshot();
  profile.GetNode()->DeleteNodeByPath("log.fields");
  set("log.fields.page.type", "page");
  set("log.fields.query.derived_from_1", "page");
  set("database.fields.page.log_field", "page");
  info.LoadConfigSnapshot();
  EXPECT_FALSE(profile.GetNode()->HasSubnode("log.fields.uri_stem")) << "two fields would want the column of the log";
  EXPECT_STREQ(GetNodeString(profile.GetNode(), "log.fields.query.derived_from_1"), "page");
  EXPECT_STREQ(GetNodeString(profile.GetNode(), "database.fields.page.log_field"), "page");
}

TEST_F(DatabaseInfoTest, LeavesFieldsWithoutAColumnToTheNextBuild) {
  auto set = [this](const char* path, const char* value) { SetNodeString(profile.GetNode(), path, value); };
  set("log.fields.size", "");
  set("database.fields.size.type", "int");
  set("database.fields.agent.label", "Agent");
  set("database.fields.delay.display_format_type", "float");
  set("database.fields.delay.label", "Delay in seconds");
  info.WriteConfigSnapshot();
  set("log.fields.referrer", "");
  set("database.fields.size.type", "string");
  set("database.fields.size.suppress_bottom", "2");
  set("database.fields.agent.label", "Browser");
  set("database.fields.delay.display_format_type", "duration_milliseconds");
  set("database.fields.delay.label", "Delay");
  set("database.fields.referrer", "");
  for (int i = 0; i < 2; i++) {  // whoever opens the database once more changes nothing
    info.LoadConfigSnapshot();
    EXPECT_EQ(info.GetFieldsOfNextBuild(), "size, delay, referrer");
    EXPECT_STREQ(GetNodeString(profile.GetNode(), "database.fields.size.type"), "int");
    EXPECT_FALSE(profile.GetNode()->HasSubnode("database.fields.size.suppress_bottom"));
    EXPECT_STREQ(GetNodeString(profile.GetNode(), "database.fields.agent.label"), "Browser") << "no data depends on it";
    EXPECT_STREQ(GetNodeString(profile.GetNode(), "database.fields.delay.label"), "Delay in seconds");
    EXPECT_FALSE(profile.GetNode()->HasSubnode("database.fields.referrer"));
    EXPECT_TRUE(profile.GetNode()->HasSubnode("log.fields.referrer")) << "log filters may need it";
  }
}
