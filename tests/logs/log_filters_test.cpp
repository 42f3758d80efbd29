/*
 * Runs filter expressions from a profile against single log lines and checks the verdict as well
 * as the fields that the filters leave behind. A test stores filter text in the profile, starts a
 * line on the one entry that it keeps using, and has ApplyLogFilters judge it. Filters are changed
 * between two lines of the same test, so a change of the profile has to take effect with the next
 * entry.
 */
#include "logs/entries/log_filters.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/errors.h"
#include "config/log_fields.h"
#include "config/messages.h"
#include "config/profile.h"
#include "logs/entries/log_entries.h"
#include "logs/item_texts.h"
#include "support/error_of.h"
#include "support/test_profile.h"

class LogFiltersTest : public testing::Test, protected ItemTextsContext {
 protected:
  void AddFilter(const char* path, const char* text) { SetNodeString(state.profile, path, text); }
  // An error is reported with its text and becomes None, so an expected Accept or Reject then
  // fails too while the test goes on.
  FilterResult Filter(std::string_view line) {
    entry->StartLine(line);
    try {
      return ApplyLogFilters(*entry);
    } catch (const Error& error) {
      ADD_FAILURE() << GetErrorText(ctx, error);
      return FilterResult::None;
    }
  }
  std::string Value(const char* field) { return std::string(entry->GetFieldValue(FindLogField(ctx, field))); }

  Profile& profile = SetUpTestProfile(ctx, {{"log.fields.page.type", "page"},
                                            {"log.fields.page.index", "1"},
                                            {"log.fields.hits", ""},
                                            {"log.fields.whole", ""}});
  // The order of these members matters: the entries are built from the profile, and the entry is
  // taken from them.
  LogEntries entries{profile};
  LogEntry* entry = entries.GetFreeLogEntry();
};

TEST_F(LogFiltersTest, ActOnlyOnTheirTwoAnswers) {
  EXPECT_EQ(Filter("/a"), FilterResult::Accept);
  AddFilter("log.filters.a", "if (page eq '/secret') then 'reject' else 'accept'");
  AddFilter("log.filters.b", "if (page eq '/known') then 'done'; else 'Reject';");
  AddFilter("log.filters.c", "'reject'");
  EXPECT_EQ(Filter("/secret"), FilterResult::Reject);
  // The 'accept' of filter a settles nothing, but the 'done' of b ends the matter before c can
  // reject the entry.
  EXPECT_EQ(Filter("/known"), FilterResult::Accept);
  // Here a says 'accept' and b says 'Reject' with a capital; neither counts, so c decides. Once c
  // is disabled, the same line is accepted.
  EXPECT_EQ(Filter("/a"), FilterResult::Reject);
  AddFilter("log.filters.c.disabled", "true");
  EXPECT_EQ(Filter("/a"), FilterResult::Accept);
}

// The answer is that of the last statement that had one.
TEST_F(LogFiltersTest, AnswerOnce) {
  for (const char* filter : {
           "if (page eq '/a') then 'reject'; if (page ne '/b') then 'reject';",
           "lowercase(page); if (page eq '/a') then 'reject'; contains(page, 'x');",
           "int i; for (i = 0; i < 3; i++) (if (page eq '/a') then 'reject')",
           "if (page eq '/b') then 'done'; if (page eq '/a') then (hits = 1; 'accept'; 'reject')",
       }) {
    // The same path is written each time, so a filter replaces the one before it. The last of them
    // gives two texts for "/a", and the later 'reject' wins.
    AddFilter("log.filters.a", filter);
    EXPECT_EQ(Filter("/a"), FilterResult::Reject) << filter;
    EXPECT_EQ(Filter("/b"), FilterResult::Accept) << filter;
  }
}

// Slips that would make a filter take or leave every entry.
TEST_F(LogFiltersTest, RefuseToCompareTextsAsNumbers) {
  const struct {
    const char* filter;
    const char* reason;
  } cases[] = {
      {"if (page == '/cart') then 'reject'", "Compare texts with eq and ne"},
      {"if (hits > 1 and '' != page) then 'reject'", "Compare texts with eq and ne"},
      {"if (page = '/cart') then 'reject'", "'=' sets a value"},
      {"if (hits == 1 or (page = '/cart')) then 'reject'", "'=' sets a value"},
  };
  for (const auto& c : cases) {
    AddFilter("log.filters.a", c.filter);
    entry->StartLine("/a");
    // Called directly, since Filter would catch the error whose text is wanted here.
    EXPECT_THAT(ErrorOf([&] { ApplyLogFilters(*entry); }), testing::HasSubstr(c.reason)) << c.filter;
  }
  // A quoted number may still be compared as a number. The line leaves hits without a value, so
  // the second comparison holds and the entry is rejected.
  AddFilter("log.filters.a", "if (hits == '1' or hits != 2.5) then 'reject'");
  EXPECT_EQ(Filter("/a"), FilterResult::Reject);
}

TEST_F(LogFiltersTest, ReadAndChangeTheFieldsOfTheEntry) {
  AddFilter("log.filters.a", "hits = 1; if (file_type eq 'GIF') then page = 'a picture of ' . page;");
  AddFilter("log.filters.b", "whole = current_log_line();");
  // The second round uses the same entry: a page left over from the first would become "a picture
  // of a picture of /a.gif".
  for (int i = 0; i < 2; i++) {
    EXPECT_EQ(Filter("/a.gif more"), FilterResult::Accept);
    EXPECT_EQ(Value("hits"), "1");
    EXPECT_EQ(Value("page"), "a picture of /a.gif");
    EXPECT_EQ(Value("whole"), "/a.gif more");
  }
}

// A log line is data: neither its text nor a field that holds script is ever run.
TEST_F(LogFiltersTest, NeverRunWhatTheLineSays) {
  AddFilter("log.filters.a", "if (contains(page, 'reject')) then page = page . '!';");
  // The whole line is the page, as it has no blank. Its braces and its $page must come out
  // unchanged, with the '!' behind them.
  EXPECT_EQ(Filter("{=reject=}$page"), FilterResult::Accept);
  EXPECT_EQ(Value("page"), "{=reject=}$page!");
}
