// Writing changed options back to their files.

#include "config/config_node.h"
#include "config/node_saving.h"
#include "script/interp/builtin.h"

static Value SaveChanges(Call& call) {
  SaveModifiedNodes(call.ctx);
  return {};
}

// Node() raises when the argument designates nothing, so no null pointer reaches SaveToFile, and
// an error there leaves the files as they were.
static Value SaveNode(Call& call) {
  call.Node(0)->SaveToFile(call.ctx);
  return {};
}

static const BuiltinFamily family{
    {"save_changes", SaveChanges, Reach::Outside},
    {"save_node", SaveNode, Reach::Outside},
};
