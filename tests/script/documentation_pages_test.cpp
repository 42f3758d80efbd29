/*
 * Checks how help pages and questions are put together from texts of the current language, where a
 * text may refer to other texts and to the name of the requested page.
 */
#include "script/interp/documentation_pages.h"

#include "base/errors.h"
#include "script/builtins_fixture.h"

class DocumentationPages : public BuiltinsTest {};

TEST_F(DocumentationPages, ShowsTheTextsOfThePage) {
  for (auto& [name, text] : std::initializer_list<std::pair<const char*, const char*>>{
           {"DOCS_PAGE_TITLE_intro", "Welcome to $PRODUCT_UNDER_TEST"},
           {"PRODUCT_UNDER_TEST", "Korvane"},
           {"FAQ_TITLE_b", "What is b?"},
           {"FAQ_PAGE", "The answer to $FAQPAGENAME"},
       })
    SetNodeString(state.currentLanguage, name, text, TextKind::Template);
  EXPECT_EQ(ShowDocsPage(ctx, "intro", true), "Welcome to Korvane");
  EXPECT_EQ(ShowDocsPage(ctx, "intro", false), "intro");
  EXPECT_EQ(ShowFAQPage(ctx, "{=now()=}", false), "The answer to {=now()=}");
  EXPECT_EQ(ShowFAQPage(ctx, "b", true), "What is b?");
  // The name stays from the call that showed the page; asking for the title of b did not replace
  // it. It is data, so its script does not run.
  EXPECT_EQ(ExpandText(ctx, "$FAQPAGENAME"), "{=now()=}");
  EXPECT_THROW(ShowFAQPage(ctx, "none", true), Error);
}
