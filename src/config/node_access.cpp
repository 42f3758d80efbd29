/*
 * Turns a dotted path below a configuration node into a typed read or write. Strict readers and
 * the writers go through one lookup that refuses a null base, while the lenient readers take a
 * null group and a missing option alike and answer with the caller's fallback. Lookups for the
 * installation try a profile before the preferences. Writers change the tree in memory and leave a
 * mark on the node, by which the saving code later decides what goes to disk.
 */
#include "config/node_access.h"

#include <string>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/hooks.h"
#include "config/process_state.h"

namespace {

ConfigNode* GetOptionNode(ConfigNode* base, std::string_view path, IfMissing ifMissing) {
  // Checked for each kind of lookup, so a null base raises even where a missing path would be
  // created or ignored.
  if (!base) throw PlainError("Attempt to access NULL configuration node \"" + std::string(path) + "\"");
  return base->GetSubnodeByPath(path, ifMissing);
}

// Values of the program's own, such as "_label", do not make a group worth saving.
void MarkChanged(ConfigNode* node) {
  // Only the node's own name counts: an option "a" below a group "_b" is still marked.
  if (node->GetName()[0] != '_') node->MarkModified();
}

}  // namespace

const char* GetNodeString(ConfigNode* base, std::string_view path) {
  return GetOptionNode(base, path, IfMissing::Raise)->GetValueAsString();
}

bool GetNodeBool(ConfigNode* base, std::string_view path) {
  return GetOptionNode(base, path, IfMissing::Raise)->GetBoolValue();
}

int32_t GetNodeInt(ConfigNode* base, std::string_view path) {
  return GetOptionNode(base, path, IfMissing::Raise)->GetIntValue();
}

int64_t GetNodeInt64(ConfigNode* base, std::string_view path) {
  return GetOptionNode(base, path, IfMissing::Raise)->GetInt64Value();
}

double GetNodeFloat(ConfigNode* base, std::string_view path) {
  return GetOptionNode(base, path, IfMissing::Raise)->GetFloatValue();
}

std::string_view OptionText(ConfigNode* group, std::string_view path, std::string_view whenMissing) {
  ConfigNode* option = group ? group->GetSubnodeByPath(path) : nullptr;
  return option ? option->GetValueAsString() : whenMissing;
}

bool OptionBool(ConfigNode* group, std::string_view path, bool whenMissing) {
  ConfigNode* option = group ? group->GetSubnodeByPath(path) : nullptr;
  return option ? option->GetBoolValue() : whenMissing;
}

int32_t OptionInt(ConfigNode* group, std::string_view path, int32_t whenMissing) {
  ConfigNode* option = group ? group->GetSubnodeByPath(path) : nullptr;
  return option ? option->GetIntValue() : whenMissing;
}

void SetNodeString(ConfigNode* base, std::string_view path, std::string_view value, TextKind kind) {
  ConfigNode* node = GetOptionNode(base, path, IfMissing::Create);
  node->SetStringValue(value, kind);
  MarkChanged(node);
}

// The number is stored as decimal text, so 42 becomes "42", and is marked by the same rule as a
// string.
void SetNodeInt(ConfigNode* base, std::string_view path, int64_t value) {
  SetNodeString(base, path, std::to_string(value));
}

void SetNodeFloat(ConfigNode* base, std::string_view path, double value) {
  ConfigNode* node = GetOptionNode(base, path, IfMissing::Create);
  node->SetType(NodeType::String);
  node->SetFloatValue(value);
  MarkChanged(node);
}

void SetNodeBool(ConfigNode* base, std::string_view path, bool value) {
  SetNodeString(base, path, value ? "true" : "false");
}

// Unlike the writers, this also marks a node whose name begins with an underscore.
void MarkNodeByPath(ConfigNode* base, std::string_view path) {
  if (ConfigNode* node = GetOptionNode(base, path, IfMissing::ReturnNull)) node->MarkModified();
}

ConfigNode* ReadGroupAgain(RunContext& ctx, std::string_view name) {
  ConfigNode* root = ctx.processState.root;
  // Pointers to the old group or into it must not be used after this. With the node gone, the
  // lookup below has to find the group afresh, or create it.
  if (ConfigNode* old = root->FindSubnode(name)) root->DeleteSubnode(old);
  return root->GetSubnodeByPath(name, IfMissing::Create);
}

ConfigNode* FindOption(RunContext& ctx, ConfigNode* profile, std::string_view path) {
  for (ConfigNode* group : {profile, ctx.processState.preferences}) {
    ConfigNode* option = group ? group->GetSubnodeByPath(path) : nullptr;
    // Presence decides, not content: an option that is empty or false in the profile still hides
    // the one in the preferences.
    if (option) return option;
  }
  return nullptr;
}

ConfigNode* FindOption(RunContext& ctx, std::string_view path) {
  return FindOption(ctx, ctx.processState.profile, path);
}

// The fallback is handed back as the same pointer, so it must live as long as the result is used.
const char* GetOption(RunContext& ctx, std::string_view path, const char* whenMissing) {
  ConfigNode* option = FindOption(ctx, path);
  return option ? option->GetValueAsString() : whenMissing;
}

bool GetOptionBool(RunContext& ctx, std::string_view path, bool whenMissing) {
  ConfigNode* option = FindOption(ctx, path);
  return option ? option->GetBoolValue() : whenMissing;
}

int32_t GetOptionInt(RunContext& ctx, std::string_view path, int32_t whenMissing) {
  ConfigNode* option = FindOption(ctx, path);
  return option ? option->GetIntValue() : whenMissing;
}

std::string GetShownText(ConfigNode* node) {
  // Without the hook, a template comes back with its references unexpanded.
  if (node->GetTextKind() == TextKind::Data || !hooks.expandNode) return std::string(node->GetText());
  return hooks.expandNode(node);
}

void SetMessageParameter(RunContext& ctx, const char* name, std::string_view value) {
  // Without a volatile group the value is dropped silently. The node is not marked modified, since
  // it serves only the current message.
  if (ConfigNode* parameters = ctx.processState.volatileNode)
    parameters->GetSubnodeByPath(name, IfMissing::Create)->SetStringValue(value);
}
