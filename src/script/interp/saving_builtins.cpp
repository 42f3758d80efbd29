// Writing changed options back to their files.

#include "config/config_node.h"
#include "config/node_files.h"
#include "config/rights.h"
#include "script/interp/builtin.h"

static Value SaveChanges(Call& call) {
  // The check must come first: when it raises an error, no file has been written yet.
  RequireChangeAllowed(call.ctx);
  SaveModifiedNodes(call.ctx);
  return {};
}

static Value SaveNode(Call& call) {
  ConfigNode* node = call.Node(0);
  RequireChangeAllowed(call.ctx);
  // Unlike save_changes, this asks only the given node to save itself.
  node->SaveToFile();
  return {};
}

static const BuiltinFamily savingBuiltins{
    {"save_changes", SaveChanges},
    {"save_node", SaveNode},
};
