/*
 * Finds the titles and bodies of help pages as variables named after the page and returns their
 * shown text.
 */
#include "script/interp/documentation_pages.h"

#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "script/interp/variables.h"

static std::string ShowText(RunContext& ctx, const std::string& name) {
  return GetShownText(ResolveVariableReference(ctx, name, nullptr, false));
}

std::string ShowDocsPage(RunContext& ctx, std::string_view page, bool wantTitle) {
  std::string name = (wantTitle ? "DOCS_PAGE_TITLE_" : "DOCS_PAGE_CONTENTS_") + std::string(page);
  // Checked first because ShowText raises for an unknown name.
  if (!ctx.processState.currentLanguage->FindSubnode(name)) return std::string(page);
  return ShowText(ctx, name);
}

std::string ShowFAQPage(RunContext& ctx, std::string_view page, bool wantTitle) {
  if (wantTitle) return ShowText(ctx, "FAQ_TITLE_" + std::string(page));
  // Must precede the display of FAQ_PAGE, which reads this name. Each call overwrites the one
  // before.
  ctx.processState.currentLanguage->GetSubnodeByPath("FAQPAGENAME", IfMissing::Create)->SetStringValue(page);
  return ShowText(ctx, "FAQ_PAGE");
}
