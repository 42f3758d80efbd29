/*
 * Changes settings, profiles and volatile nodes by script and then looks at the files on disk, to
 * see which nodes are written, where, and which files disappear.
 */
#include "script/builtins_fixture.h"

using BuiltinsSavingTest = BuiltinsTest;

TEST_F(BuiltinsSavingTest, SavesChangesAndDeletesProfiles) {
  installation.Write("profiles/old.cfg", "old = { a = 1 }\n");
  // save_changes() comes after a change to volatile.n, which it must not write; save_node() writes
  // that node when asked. No save_changes() follows the deletion of the profile.
  ExpectValues({
      {"preferences.server.port = 8987; profiles.new.a = 2; volatile.n.b.x = 3; save_changes()", ""},
      {"delete_node('profiles.old'); node_exists('profiles.old')", "false"},
      {"save_node('volatile.n.b')", ""},
  });
  EXPECT_NE(installation.Read("preferences.cfg").find("8987"), std::string::npos);
  // The number 2 is written as a quoted text.
  EXPECT_NE(installation.Read("profiles/new.cfg").find("a = \"2\""), std::string::npos);
  EXPECT_FALSE(std::filesystem::exists(installation + "profiles/old.cfg"));
  EXPECT_FALSE(std::filesystem::exists(installation + "volatile.cfg"));
  EXPECT_NE(installation.Read("volatile/n/b.cfg").find("x = \"3\""), std::string::npos);
}
