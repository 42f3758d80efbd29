#pragma once

#include <string>
#include <string_view>

class RunContext;

// Rule lists rewrite a word. Each subnode of the list is a rule "pattern -> template", such as "^(.*)y$ -> $1ies": the
// first pattern that matches the word decides, and its template is the result, with "$1" for the text of group 1.
// A word that no rule matches comes back as it is. `listPath` leads from the root to the list.
std::string ApplyArrowRule(RunContext& ctx, std::string_view listPath, std::string_view word);
