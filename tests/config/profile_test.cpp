/*
 * Checks that a profile loads a prepared object again once a setting it read has changed, and that
 * profiles of one context keep their fields, directories and options apart. The fixture adds a
 * node under state.profiles with just enough fields for GetProfile. The tests then change nodes
 * behind the back of the profile, and its next answer has to show the change.
 */
#include "config/profile.h"

#include <gtest/gtest.h>

#include "base/errors.h"
#include "config/database_fields.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "support/error_of.h"
#include "support/test_context.h"

class ProfileTest : public testing::Test, protected TestContext {
 protected:
  Profile& MakeProfile(const char* name) {
    ConfigNode* node = AddSubnode(ctx, state.profiles, name);
    SetNodeString(ctx, node, "log.fields.page.type", "page");
    SetNodeString(ctx, node, "database.fields", "");
    return GetProfile(ctx, node);
  }
};

struct PageOption {
  void Load(Profile& profile) {
    RunContext& ctx = profile.GetContext();
    // Tells a kept object from one that was loaded again at the same address, which comparing
    // pointers could not.
    loads++;
    text = profile.GetOption(ctx, "page_option");
    if (text == "wrong") throw PlainError("wrong option");
  }
  std::string text;
  int loads = 0;
};

TEST_F(ProfileTest, PreparesAgainWhatMayHaveChanged) {
  Profile& profile = MakeProfile("one");
  SetNodeString(ctx, state.preferences, "page_option", "usual");
  const PageOption& option = profile.Prepared<PageOption>(ctx);
  EXPECT_EQ(option.text, "usual");
  EXPECT_EQ(&profile.Prepared<PageOption>(ctx), &option);
  EXPECT_EQ(option.loads, 1);

  SetNodeString(ctx, profile.GetNode(), "page_option", "wrong");
  // Runs twice because a failed load must not count as prepared: the second call has to throw as
  // well.
  for (int i = 0; i < 2; i++) EXPECT_EQ(ErrorOf([&] { profile.Prepared<PageOption>(ctx); }), "wrong option");
  SetNodeString(ctx, profile.GetNode(), "page_option", "own");
  EXPECT_EQ(profile.Prepared<PageOption>(ctx).text, "own");
}

TEST_F(ProfileTest, KeepsProfilesApart) {
  Profile& one = MakeProfile("one");
  Profile& two = MakeProfile("two");
  EXPECT_EQ(FindCurrentProfile(ctx), nullptr);
  state.profile = two.GetNode();
  EXPECT_EQ(&GetCurrentProfile(ctx), &two);

  int number = GetLogFieldNum(ctx, one, "extra");
  EXPECT_EQ(one.GetLogFields(ctx).FindField("extra"), number);
  EXPECT_EQ(two.GetLogFields(ctx).FindField("extra"), -1);
  EXPECT_TRUE(one.GetMainDirectory(ctx).ends_with("/Databases/one/main/"));
  SetNodeString(ctx, two.GetNode(), "database.options.server.database_directory", "/data/two");
  EXPECT_EQ(two.GetMainDirectory(ctx), "/data/two/main/");

  // The next profile has the same name as the deleted one, so anything still kept under that name
  // would show up as /data/two.
  state.profiles->DeleteSubnode(ctx, two.GetNode());
  Profile& next = MakeProfile("two");
  EXPECT_EQ(next.GetOption(ctx, "database.options.server.database_directory"), "") << "that of the deleted profile";
}
