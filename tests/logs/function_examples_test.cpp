/*
 * Runs the example that a kind of script node carries and compares the outcome with the result
 * stated beside it. The example becomes the right side of an assignment to the field found, is
 * stored in the profile as a log filter and applied to a fixed log line; what the field then holds
 * is the outcome. Profile and entry are shared by the whole run, so state passes from one example
 * to the next.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/errors.h"
#include "config/log_fields.h"
#include "config/messages.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_filters.h"
#include "script/parser/node_kinds.h"
#include "support/installed_context.h"
#include "support/test_profile.h"

class FunctionExamplesTest : public testing::Test, protected InstalledContext {
 protected:
  // What the example gives as part of a log filter, or the message of the error.
  std::string Run(const std::string& example) {
    SetNodeString(state.profile, "log.filters.a", "found = " + example + ";");
    entry->StartLine("/shop/chair.html id=a7 user=anna");
    try {
      ApplyLogFilters(*entry);
      return std::string(entry->GetFieldValue(FindLogField(ctx, "found")));
    } catch (const Error& error) {
      // The failure is recorded without ending the test, so the examples after this one still run.
      ADD_FAILURE() << example << ": " << GetErrorText(ctx, error);
      return {};
    }
  }

  Profile& profile = SetUpTestProfile(ctx, {{"log.fields.page.type", "page"},
                                            {"log.fields.page.index", "1"},
                                            {"log.fields.user", ""},
                                            {"log.fields.operation", ""},
                                            {"log.fields.found", ""}});
  LogEntries entries{profile};
  // Members are initialized in the order of their declaration: the entries need the profile, and
  // this entry needs the entries.
  LogEntry* entry = entries.GetFreeLogEntry();
};

// In the order in which Help shows them: later ones find what earlier ones have kept.
TEST_F(FunctionExamplesTest, GiveWhatHelpSays) {
  entries.logPathname = "/var/log/shop.log";
  for (const NodeKind& kind : AllNodeKinds()) {
    const FunctionExample& example = kind.example;
    if (!example.call) continue;
    EXPECT_THAT(example.call, testing::HasSubstr(std::string(kind.name) + "("));
    const std::string result = Run(example.call);
    // An example with an empty result only has to run without an error; what it gives is not
    // compared.
    EXPECT_TRUE(!*example.result || result == example.result) << example.call << " gives " << result;
  }
}
