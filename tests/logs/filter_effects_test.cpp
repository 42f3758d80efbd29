/*
 * Checks what FindFilterEffects tells about a filter script: which log fields it reads, compares
 * and sets, whether its effects are known in full, and whether a not is misplaced. Each test is a
 * table of scripts, which are put one at a time into a node of their own and examined against a
 * profile that defines the field names.
 */
#include "logs/entries/filter_effects.h"

#include <gmock/gmock.h>

#include "config/config_node.h"
#include "config/log_fields.h"
#include "config/profile.h"
#include "support/test_context.h"
#include "support/test_profile.h"

struct FilterEffectsTest : testing::Test, TestContext {};

// The entries of a log may be read in any order only when all filters are known.
TEST_F(FilterEffectsTest, KnowsTheFiltersThatLookAtNothingButTheEntry) {
  Profile& profile = SetUpTestProfile(ctx, {{"log.fields.page", ""}, {"log.fields.hits", ""}, {"log.fields.kind", ""}});
  const struct {
    const char* script;
    // A script that uses $1 is known only if a match must have succeeded before. With "page eq '/'
    // or !matches_regular_expression(...)" the else branch is reached only after a match. With
    // "and", a page such as /a fails the first test, the match need not be tried, and $1 may be
    // left from another line.
    bool isKnown;
    // A field held directly against fixed texts counts as compared, not as read: contains(page,
    // '/a') compares page, while ends_with(lowercase(page), '.gif') reads it.
    std::vector<std::string> read, set, compared = {};
  } cases[] = {
      {"hits = 1", true, {}, {"hits"}},
      {"if (contains(page, '/a') or starts_with(page, '/b') or ends_with(page, 'c')) then hits = 1",
       true,
       {},
       {"hits"},
       {"page"}},
      {"if (ends_with(lowercase(page), '.gif') and not (kind eq 'x')) then 'reject' else kind = page . '!'",
       true,
       {"page"},
       {"kind"},
       {"kind"}},
      {"string a = page; a .= '.'; int b; b = length(a); hits = b", true, {"page"}, {"hits"}},
      {"if (matches_regular_expression(page, '^/([a-z]+)')) then kind = $1", true, {"page"}, {"kind"}},
      {"if (page eq '/' and matches_regular_expression(page, '(.)')) then kind = $1", true, {"page"}, {"kind"}},
      {"convert_field_map('kind', '0->error')", true, {"kind"}, {"kind"}},
      {"kind = capitalize(convert_escapes(page)) . format(hits, 'integer')", true, {"page", "hits"}, {"kind"}},
      {"if (!matches_regular_expression(entire_line, '(.)')) then 'reject' else kind = $1", true, {}, {"kind"}},
      {"if (page eq '/' or !matches_regular_expression(page, '(.)')) then kind = '' else kind = $1",
       true,
       {"page"},
       {"kind"}},
      // The groups may be those of another line, and so may what stands in nodes and variables.
      {"if (matches_regular_expression(page, '^/([a-z]+)')) then 'accept' else kind = $1", false, {"page"}, {"kind"}},
      {"kind = $1", false, {}, {"kind"}},
      {"if (page eq '/' and !matches_regular_expression(page, '(.)')) then kind = '' else kind = $1",
       false,
       {"page"},
       {"kind"}},
      {"volatile.last = page", false, {"page"}, {}},
      {"kind = volatile.last", false, {}, {"kind"}},
      {"set_collected_field('a', 'kind', page)", false, {"page"}, {}},
      {"kind = now()", false, {}, {"kind"}},
  };
  auto names = [&](const std::vector<int>& fields) {
    std::vector<std::string> result;
    for (int field : fields) result.emplace_back(profile.GetLogFields().GetField(field).GetName());
    return result;
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.script);
    OwnedNode filter(NewNode(ctx, nullptr, "filter"));
    filter->SetStringValue(c.script);
    FilterEffects effects = FindFilterEffects(profile, filter.get());
    EXPECT_EQ(effects.areKnown, c.isKnown);
    EXPECT_EQ(names(effects.fieldsRead), c.read);
    EXPECT_EQ(names(effects.fieldsSet), c.set);
    std::vector<int> compared;
    for (const auto& [field, texts] : effects.fieldsCompared) compared.push_back(field);
    // An empty list means that the case does not look at comparisons, not that there are none:
    // some scripts with page eq '/' leave it out.
    if (!c.compared.empty()) {
      EXPECT_EQ(names(compared), c.compared);
    }
  }
}

TEST_F(FilterEffectsTest, FindANotThatMeansNoComparison) {
  Profile& profile = SetUpTestProfile(ctx, {{"log.fields.page", ""}, {"log.fields.hits", ""}});
  const struct {
    const char* script;
    // In the misplaced cases not takes page alone, and '/cart' cannot equal the truth value that
    // results. 'true' can, so that script passes, as do those where not covers a whole comparison
    // or call.
    bool isMisplaced;
  } cases[] = {
      {"if (not page eq '/cart') then 'reject'", true},
      {"if (hits > 1 and !page ne '/cart') then 'reject'", true},
      {"if (not (page eq '/cart')) then 'reject'", false},
      {"if (not starts_with(page, '/cart') and hits > 1) then 'reject'", false},
      {"if (not page eq 'true') then 'reject'", false},
  };
  for (const auto& c : cases) {
    OwnedNode filter(NewNode(ctx, nullptr, "filter"));
    filter->SetStringValue(c.script);
    EXPECT_EQ(FindFilterEffects(profile, filter.get()).hasMisplacedNot, c.isMisplaced) << c.script;
  }
}
