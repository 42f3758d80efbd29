#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "script/interp/builtin.h"
#include "script/parser/node_kinds.h"

// "container, substring"; the last one in brackets when it may be left out.
static std::string ListArguments(const NodeKind& kind) {
  std::string list;
  for (size_t i = 0; i < kind.argumentCount; i++) {
    const bool isOptional = kind.form == CallForm::OptionalLast && i + 1 == kind.argumentCount;
    if (isOptional) list += " [";
    if (i > 0) list += ", ";
    list += kind.argumentNames[i];
    if (isOptional) list += "]";
  }
  return list;
}

// list_functions(result): the built-ins, each with "arguments", and those for log filters also with "example", "result"
// and "meaning".
static Value ListFunctions(Call& call) {
  ConfigNode* list = call.NodeToFill(0);
  for (const NodeKind& kind : AllNodeKinds()) {
    if (!IsCallable(kind) || !kind.run) continue;
    ConfigNode* function = list->GetSubnodeByPath(kind.name, IfMissing::Create);
    SetNodeString(function, "arguments", ListArguments(kind));
    if (!kind.example.call) continue;
    SetNodeString(function, "example", kind.example.call);
    SetNodeString(function, "result", kind.example.result);
    SetNodeString(function, "meaning", kind.example.meaning);
  }
  return {};
}

static const BuiltinFamily family{{"list_functions", ListFunctions}};
