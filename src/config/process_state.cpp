#include "config/process_state.h"

#include "config/config_node.h"
#include "config/database_info.h"
#include "config/node_access.h"
#include "foundation/hooks.h"

namespace {

sstring ReadPreference(RunContext& ctx, const char* path) {
  return GetOption(ctx, path, "");
}

bool RegisterHooks() {
  hooks.setMessageParameter = SetMessageParameter;
  hooks.readOption = ReadPreference;
  return true;
}

}  // namespace

ProcessState::ProcessState() : databaseInfo(std::make_unique<DatabaseInfo>()) {
  static const bool hooksRegistered = RegisterHooks();
  (void)hooksRegistered;
}

ProcessState::~ProcessState() = default;

void ProcessState::SetUpRoot(RunContext& ctx) {
  context = &ctx;
  root = NewNode(ctx, nullptr, "root");
  auto add = [&ctx, this](const char* name) { return AddSubnode(ctx, root, name); };
  commandLine = add("command_line");
  profiles = add("profiles");
  templates = add("templates");
  progressTemplates = AddSubnode(ctx, templates, "progress");
  internal = add("internal");
  volatileNode = add("volatile");
  actionParameters = add("action_parameters");
  language = add("language");
  fallbackLanguage = currentLanguage = AddSubnode(ctx, language, "english");
  docs = add("docs");
  schedule = add("schedule");
  databaseNode = add("database");
  local = AddSubnode(ctx, volatileNode, "local");
  currentContext = AddSubnode(ctx, volatileNode, "current_context");
  currentContext->borrowed = true;
  preferences = add("preferences");
}
