#include "config/process_state.h"

#include <iostream>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/hooks.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "config/language.h"
#include "config/node_access.h"

namespace {

[[noreturn]] void RaiseMissingInstallation() {
  std::string message =
      "Error: There is no LogAnalysisInfo folder found.  Please install/unpack\nthe LogAnalysisInfo folder before "
      "using Korvane.\n";
  // There are no templates for a page.
  if (processSwitches.cgiMode)
    std::cout << "Content-type: text/html\r\n\r\n<html><head></head><body>" << message << "</body></html>\n"
              << std::flush;
  throw PlainError(message);
}

}  // namespace

sstring GetProfileName(RunContext& ctx) {
  return ctx.processState.profile ? ctx.processState.profile->GetName() : "";
}

ProcessState::ProcessState() = default;

void ProcessState::SetUpRoot(RunContext& ctx) {
  context = &ctx;
  root = NewNode(ctx, nullptr, "root");
  if (!root->HasSubnode("command_line")) RaiseMissingInstallation();

  auto find = [this](const char* path) { return root->GetSubnodeByPath(path, IfMissing::Raise); };
  // Groups of this run, empty at first
  volatileNode = AddSubnode(root, "volatile");
  actionParameters = AddSubnode(root, "action_parameters");
  databaseNode = AddSubnode(root, "database");
  local = AddSubnode(volatileNode, "local");
  currentContext = AddSubnode(volatileNode, "current_context");
  currentContext->borrowed = true;

  commandLine = find("command_line");
  internal = find("internal");
  profiles = find("profiles");
  templates = find("templates");
  progressTemplates = find("templates.progress");
  schedule = root->GetSubnodeByPath("schedule", IfMissing::Create);

  fallbackLanguage = root->GetSubnodeByPath("language.english");
  fallbackDocs = root->GetSubnodeByPath("docs.english");
  language = find("language");
  docs = find("docs");
  // Until the preferences tell another one: they may hold a mistake, of which somebody has to read.
  currentLanguage = fallbackLanguage;
  currentDocs = fallbackDocs;

  if (hooks.verifyDefaultData) hooks.verifyDefaultData(ctx);
  preferences = find("preferences");
  SelectCurrentLanguage(ctx);
}

bool ProcessState::Needs(const ConfigNode* node) const {
  for (const ConfigNode* needed : {root, profiles, preferences, language, currentLanguage, fallbackLanguage, docs,
                                   currentDocs, fallbackDocs, databaseNode, schedule, commandLine, internal, templates,
                                   progressTemplates, volatileNode, actionParameters, local, currentContext}) {
    for (; needed; needed = needed->GetParent()) {
      if (needed == node) return true;
    }
  }
  return false;
}
