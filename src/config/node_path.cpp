// Dotted paths: how a path leads from one node to another.

#include <algorithm>
#include <string>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/config_state.h"
#include "config/process_state.h"

// Looks only at subnodes already in the list and never asks LoadSubnode for more. A name the pool
// does not know belongs to no node, so the list is then not searched at all.
ConfigNode* ConfigNode::FindSubnode(RunContext& ctx, std::string_view subnodeName) {
  EnsureLoaded(ctx);
  if (!subnodes) return nullptr;
  const NodeName* known = Pool().names.Find(subnodeName);
  return known ? subnodes->Find(known) : nullptr;
}

static bool IsTooDeep(std::string_view path) {
  // The cheap length test comes first, so the dots of short paths are not counted. With a limit of
  // 3, "a.b.c.d.e" has 9 characters (more than 6) and 4 dots (more than 3), so it is too deep.
  return path.size() > 2 * maximumNodeDepth && std::count(path.begin(), path.end(), '.') > int{maximumNodeDepth};
}

ConfigNode* ConfigNode::GetSubnodeByPath(RunContext& ctx, std::string_view path, IfMissing ifMissing,
                                         bool searchDescendants) {
  ProcessState& state = Tree();
  if (IsTooDeep(path)) {
    if (ifMissing == IfMissing::ReturnNull) return nullptr;
    throw PlainError("No node has so long a path: " + std::string(path.substr(0, 100)) + "...");
  }
  if (searchDescendants) {
    // These are too large to be read and searched as a whole.
    if (this == state.currentLanguage || this == state.preferences || this == state.language || this == state.internal)
      throw InternalError();
    // A miss here is not final: the ordinary look-up below follows and decides by ifMissing.
    if (ConfigNode* hit = LookUpInDescendants(ctx, path)) return hit;
  }
  if ((this == state.root || this == state.currentLanguage) && path.starts_with("lang_"))
    return LookUpText(ctx, path, ifMissing);
  // Full names lead to the language modules themselves, everything else is asked of the language in use.
  if (this == state.language && !FindSubnode(ctx, path.substr(0, path.find('.'))))
    return LookUpText(ctx, path, ifMissing);
  if (this == state.docs) {
    // Both are asked with ReturnNull, so an error or a new node can come only from the last
    // look-up, in this node.
    for (ConfigNode* docs : {state.currentDocs, state.fallbackDocs}) {
      ConfigNode* hit = docs ? docs->LookUp(ctx, path, IfMissing::ReturnNull) : nullptr;
      if (hit) return hit;
    }
  }
  return LookUp(ctx, path, ifMissing);
}

// A text of the current language, or the English one where it has not been translated.
ConfigNode* ConfigNode::LookUpText(RunContext& ctx, std::string_view path, IfMissing ifMissing) {
  ProcessState& state = Tree();
  for (ConfigNode* language : {state.currentLanguage, state.fallbackLanguage}) {
    ConfigNode* hit = language ? language->LookUp(ctx, path, IfMissing::ReturnNull) : nullptr;
    if (hit) return hit;
  }
  // Neither language has the text, so the caller's ifMissing is applied to the current one.
  // Calling LookUp and not GetSubnodeByPath matters: the latter would lead a "lang_" path straight
  // back here without end.
  return (state.currentLanguage ? state.currentLanguage : this)->LookUp(ctx, path, ifMissing);
}

// Resolves the first part and passes the rest to GetSubnodeByPath of the node found, so the
// special cases there apply at each level. For "a.b.c" the node "a" is asked for "b.c".
ConfigNode* ConfigNode::LookUp(RunContext& ctx, std::string_view path, IfMissing ifMissing) {
  size_t dot = path.find('.');
  if (dot == path.npos) return GetDirectSubnode(ctx, path, ifMissing);
  std::string_view group = path.substr(0, dot);
  std::string_view rest = path.substr(dot + 1);
  // A search with "*" raises an error on a miss, even if the caller asked for null or a new node.
  if (group == "*") return GetSubnodeByPath(ctx, rest, IfMissing::Raise, true);
  if (group == "root" && this == Tree().root) return GetSubnodeByPath(ctx, rest, ifMissing);

  // An empty part means the parent: ".b" asked of "a.x" leads to "a.b". The root has no parent, so
  // there it counts as missing.
  ConfigNode* next = parent;
  if (!group.empty())
    next = GetDirectSubnode(ctx, group, ifMissing == IfMissing::Create ? IfMissing::Create : IfMissing::ReturnNull);
  if (next) return next->GetSubnodeByPath(ctx, rest, ifMissing);
  if (ifMissing == IfMissing::ReturnNull) return nullptr;
  throw PlainError("Unknown configuration group \"" + std::string(group) + "\" in node \"" + GetFullName(ctx) + "\"");
}

// Tries the whole path at this node, then depth first below it; the first hit in list order wins.
ConfigNode* ConfigNode::LookUpInDescendants(RunContext& ctx, std::string_view path) {
  if (ConfigNode* hit = LookUp(ctx, path, IfMissing::ReturnNull)) return hit;
  for (ConfigNode* node : Subnodes(ctx)) {
    if (ConfigNode* hit = node->LookUpInDescendants(ctx, path)) return hit;
  }
  return nullptr;
}

// Nodes in memory win over those that can be loaded, and a new one is added only after both have
// failed.
ConfigNode* ConfigNode::GetDirectSubnode(RunContext& ctx, std::string_view subnodeName, IfMissing ifMissing) {
  if (ConfigNode* hit = FindSubnode(ctx, subnodeName)) return hit;
  if (file == NodeFile::Directory || this == Tree().root) {
    if (ConfigNode* hit = LoadSubnode(ctx, subnodeName)) return hit;
  }
  if (ifMissing == IfMissing::Create) return AddSubnode(ctx, this, subnodeName);
  if (ifMissing == IfMissing::ReturnNull) return nullptr;
  RaiseMissing(ctx, subnodeName);
}

void ConfigNode::RaiseMissing(RunContext& ctx, std::string_view subnodeName) {
  if (this == Tree().profiles) {
    throw PlainError("unknown profile '" + std::string(subnodeName) + "' ('korvane -a list_profiles' lists them)");
  }
  std::string message = "Couldn't find node " + std::string(subnodeName);
  if (this != Tree().root) message += " in " + GetFullName(ctx);
  throw PlainError(message);
}

// Built from the end: "c", then "b.c", then "a.b.c". The root's own name is left out, so the root
// gives an empty text.
std::string ConfigNode::GetFullName(RunContext&) {
  std::string path;
  for (const ConfigNode* node = this; node && node != Tree().root; node = node->parent) {
    if (node != this) path.insert(0, 1, '.');
    path.insert(0, *node->name);
  }
  return path;
}

bool ConfigNode::IsInRootTree(RunContext&) {
  for (const ConfigNode* node = this; node; node = node->parent) {
    if (node == Tree().root) return true;
  }
  return false;
}
