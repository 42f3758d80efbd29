#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "app/actions.h"
#include "base/errors.h"
#include "config/cfg_reader.h"
#include "config/config_node.h"
#include "config/display_format.h"
#include "config/messages.h"
#include "config/process_state.h"
#include "paths.h"
#include "support/installed_context.h"

// The top node of each file that ships must have the name of the file.
TEST(Data, EveryConfigurationFileReads) {
  TestContext test;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(KORVANE_SOURCE "/LogAnalysisInfo")) {
    if (entry.path().extension() != ".cfg") continue;
    std::ostringstream text;
    text << std::ifstream(entry.path()).rdbuf();
    OwnedNode node(NewNode(test.ctx, nullptr, entry.path().stem().c_str()));
    try {
      ParseConfigText(node.get(), text.str(), entry.path().string());
    } catch (const Error& error) {
      ADD_FAILURE() << GetErrorText(test.ctx, error);
    }
  }
}

TEST(Data, HelpNamesEveryAction) {
  InstalledContext test;
  ConfigNode* texts = test.ctx.processState.root->GetSubnodeByPath("lang_admin.actions", IfMissing::Raise);
  EXPECT_FALSE(GetBuiltinActions().empty());
  for (const BuiltinAction& action : GetBuiltinActions()) {
    if (action.name == "merge_database") continue;     // it only says what to use in its place
    if (action.name == "send_waiting_mail") continue;  // only the program itself runs it
    EXPECT_TRUE(texts->FindSubnode(action.name)) << action.name;
  }
}

// The words come from a script of the language module, whose numbers have 32 bits.
TEST(Data, DurationsInWords) {
  InstalledContext test;
  struct {
    double seconds;
    const char* words;
    const char* compact;
  } cases[] = {
      {5, "00:00:05", "5s"},
      {90'061, "1 day, 01:01:01", "1d 1h 1m 1s"},
      {3e9, "34722 days, 05:20:00", "34722d 5h 20m 0s"},
      {-5, "00:00:00", "0s"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FormatDuration(test.ctx, c.seconds, false), c.words);
    EXPECT_EQ(FormatDuration(test.ctx, c.seconds, true), c.compact);
  }
}
