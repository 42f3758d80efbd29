#pragma once

#include <string>
#include <string_view>

class RunContext;

// The title or the body of a documentation page or of an answered question (FAQ). They are texts of the language
// module whose names hold the name of the page, which may come from a request.

// A page that has no text shows its name.
std::string ShowDocsPage(RunContext& ctx, std::string_view page, bool wantTitle);
// The title must exist. All bodies come from the text FAQ_PAGE, which finds the name of the page in FAQPAGENAME.
std::string ShowFAQPage(RunContext& ctx, std::string_view page, bool wantTitle);
