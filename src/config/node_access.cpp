#include "config/node_access.h"

#include <string>

#include "base/errors.h"
#include "config/hooks.h"
#include "config/process_state.h"

namespace {

ConfigNode* GetOptionNode(RunContext& ctx, ConfigNode* base, std::string_view path, IfMissing ifMissing) {
  if (!base) throw PlainError("Attempt to access NULL configuration node \"" + std::string(path) + "\"");
  return base->GetSubnodeByPath(ctx, path, ifMissing);
}

// Values of the program's own, such as "_label", do not make a group worth saving.
void MarkChanged(RunContext& ctx, ConfigNode* node) {
  if (node->GetName()[0] != '_') node->MarkModified(ctx);
}

}  // namespace

const char* GetNodeString(RunContext& ctx, ConfigNode* base, std::string_view path) {
  return GetOptionNode(ctx, base, path, IfMissing::Raise)->GetValueAsString(ctx);
}

bool GetNodeBool(RunContext& ctx, ConfigNode* base, std::string_view path) {
  return GetOptionNode(ctx, base, path, IfMissing::Raise)->GetBoolValue(ctx);
}

int32_t GetNodeInt(RunContext& ctx, ConfigNode* base, std::string_view path) {
  return GetOptionNode(ctx, base, path, IfMissing::Raise)->GetIntValue(ctx);
}

double GetNodeFloat(RunContext& ctx, ConfigNode* base, std::string_view path) {
  return GetOptionNode(ctx, base, path, IfMissing::Raise)->GetFloatValue(ctx);
}

std::string_view OptionText(RunContext& ctx, ConfigNode* group, std::string_view path, std::string_view whenMissing) {
  ConfigNode* option = group ? group->GetSubnodeByPath(ctx, path) : nullptr;
  return option ? option->GetValueAsString(ctx) : whenMissing;
}

bool OptionBool(RunContext& ctx, ConfigNode* group, std::string_view path, bool whenMissing) {
  ConfigNode* option = group ? group->GetSubnodeByPath(ctx, path) : nullptr;
  return option ? option->GetBoolValue(ctx) : whenMissing;
}

int32_t OptionInt(RunContext& ctx, ConfigNode* group, std::string_view path, int32_t whenMissing) {
  ConfigNode* option = group ? group->GetSubnodeByPath(ctx, path) : nullptr;
  return option ? option->GetIntValue(ctx) : whenMissing;
}

void SetNodeString(RunContext& ctx, ConfigNode* base, std::string_view path, std::string_view value, TextKind kind) {
  ConfigNode* node = GetOptionNode(ctx, base, path, IfMissing::Create);
  node->SetStringValue(ctx, value, kind);
  MarkChanged(ctx, node);
}

void SetNodeInt(RunContext& ctx, ConfigNode* base, std::string_view path, int64_t value) {
  SetNodeString(ctx, base, path, std::to_string(value));
}

void SetNodeBool(RunContext& ctx, ConfigNode* base, std::string_view path, bool value) {
  SetNodeString(ctx, base, path, value ? "true" : "false");
}

ConfigNode* ReadGroupAgain(RunContext& ctx, std::string_view name) {
  ConfigNode* root = ctx.processState.root;
  if (ConfigNode* old = root->FindSubnode(ctx, name)) root->DeleteSubnode(ctx, old);
  return root->GetSubnodeByPath(ctx, name, IfMissing::Create);
}

ConfigNode* FindOption(RunContext& ctx, ConfigNode* profile, std::string_view path) {
  for (ConfigNode* group : {profile, ctx.processState.preferences}) {
    ConfigNode* option = group ? group->GetSubnodeByPath(ctx, path) : nullptr;
    if (option) return option;
  }
  return nullptr;
}

ConfigNode* FindOption(RunContext& ctx, std::string_view path) {
  return FindOption(ctx, ctx.processState.profile, path);
}

const char* GetOption(RunContext& ctx, std::string_view path, const char* whenMissing) {
  ConfigNode* option = FindOption(ctx, path);
  return option ? option->GetValueAsString(ctx) : whenMissing;
}

bool GetOptionBool(RunContext& ctx, std::string_view path, bool whenMissing) {
  ConfigNode* option = FindOption(ctx, path);
  return option ? option->GetBoolValue(ctx) : whenMissing;
}

int32_t GetOptionInt(RunContext& ctx, std::string_view path, int32_t whenMissing) {
  ConfigNode* option = FindOption(ctx, path);
  return option ? option->GetIntValue(ctx) : whenMissing;
}

std::string GetShownText(RunContext& ctx, ConfigNode* node) {
  if (node->GetTextKind(ctx) == TextKind::Data || !hooks.expandNode) return std::string(node->GetText(ctx));
  return hooks.expandNode(node->GetContext(), node);
}

void SetMessageParameter(RunContext& ctx, const char* name, std::string_view value) {
  if (ConfigNode* parameters = ctx.processState.volatileNode)
    parameters->GetSubnodeByPath(ctx, name, IfMissing::Create)->SetStringValue(ctx, value);
}
