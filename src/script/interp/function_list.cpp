#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "script/interp/builtin.h"
#include "script/parser/node_kinds.h"

// list_functions(result): the built-ins for log filters, each with "example", "result" and "meaning".
static Value ListFunctions(Call& call) {
  ConfigNode* list = call.NodeToFill(0);
  for (const NodeKind& kind : AllNodeKinds()) {
    if (!kind.example.call) continue;
    ConfigNode* function = list->GetSubnodeByPath(kind.name, IfMissing::Create);
    SetNodeString(function, "example", kind.example.call);
    SetNodeString(function, "result", kind.example.result);
    SetNodeString(function, "meaning", kind.example.meaning);
  }
  return {};
}

static const BuiltinFamily family{{"list_functions", ListFunctions}};
