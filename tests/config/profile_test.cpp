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
    ConfigNode* node = AddSubnode(state.profiles, name);
    SetNodeString(node, "log.fields.page.type", "page");
    SetNodeString(node, "database.fields", "");
    return GetProfile(node);
  }
};

struct PageOption {
  void Load(Profile& profile) {
    loads++;
    text = profile.GetOption("page_option");
    if (text == "wrong") throw PlainError("wrong option");
  }
  std::string text;
  int loads = 0;
};

TEST_F(ProfileTest, PreparesAgainWhatMayHaveChanged) {
  Profile& profile = MakeProfile("one");
  SetNodeString(state.preferences, "page_option", "usual");
  const PageOption& option = profile.Prepared<PageOption>();
  EXPECT_EQ(option.text, "usual");
  EXPECT_EQ(&profile.Prepared<PageOption>(), &option);
  EXPECT_EQ(option.loads, 1);

  SetNodeString(profile.GetNode(), "page_option", "wrong");
  for (int i = 0; i < 2; i++) EXPECT_EQ(ErrorOf([&] { profile.Prepared<PageOption>(); }), "wrong option");
  SetNodeString(profile.GetNode(), "page_option", "own");
  EXPECT_EQ(profile.Prepared<PageOption>().text, "own");
}

TEST_F(ProfileTest, KeepsProfilesApart) {
  Profile& one = MakeProfile("one");
  Profile& two = MakeProfile("two");
  EXPECT_EQ(FindCurrentProfile(ctx), nullptr);
  state.profile = two.GetNode();
  EXPECT_EQ(&GetCurrentProfile(ctx), &two);

  int number = GetLogFieldNum(one, "extra");
  EXPECT_EQ(one.GetLogFields().FindField("extra"), number);
  EXPECT_EQ(two.GetLogFields().FindField("extra"), -1);
  EXPECT_TRUE(one.GetMainDirectory().ends_with("/Databases/one/main/"));
  SetNodeString(two.GetNode(), "database.options.server.database_directory", "/data/two");
  EXPECT_EQ(two.GetMainDirectory(), "/data/two/main/");

  state.profiles->DeleteSubnode(two.GetNode());
  Profile& next = MakeProfile("two");
  EXPECT_EQ(next.GetOption("database.options.server.database_directory"), "") << "that of the deleted profile";
}
