#pragma once

#include "config/config_node.h"

// The options of a field's node, each with its value when the node does not have it.
inline const char* OptionText(RunContext& ctx, ConfigNode* node, const char* name, const char* whenMissing) {
  ConfigNode* option = node->FindSubnode(ctx, name);
  return option ? option->GetStringValue(ctx) : whenMissing;
}

inline bool OptionBool(RunContext& ctx, ConfigNode* node, const char* name, bool whenMissing) {
  ConfigNode* option = node->FindSubnode(ctx, name);
  return option ? option->GetBoolValue(ctx) : whenMissing;
}

inline int OptionInt(RunContext& ctx, ConfigNode* node, const char* name, int whenMissing) {
  ConfigNode* option = node->FindSubnode(ctx, name);
  return option ? option->GetIntValue(ctx) : whenMissing;
}
