// What scripts ask about log sources.

#include "config/config_node.h"
#include "fields/profile.h"
#include "logsource/log_source.h"
#include "script/interp/builtin.h"

// Finds the files that a log source node matches and lists them for the script as numbered
// subnodes of a result node: two files become the subnodes 0 and 1. ScanForMatches has to run
// before GetFileList is asked.
static Value GetFilesMatchingLogSource(Call& call) {
  RunContext& ctx = call.ctx;
  ConfigNode* source = call.Node(0);
  ConfigNode* result = call.NodeToFill(1);
  result->SetStringValue(ctx, "");
  auto sources = CreateLogSourcesFromNode(ctx, FindCurrentProfile(ctx), source, ReadMode::All);
  sources->ScanForMatches(ctx);
  unsigned number = 0;
  for (const sstring& path : sources->GetFileList()) {
    result->GetSubnodeByPath(ctx, std::to_string(number++), IfMissing::Create)->SetStringValue(ctx, path);
  }
  return {};
}

static const BuiltinFamily family{{"get_files_matching_log_source", GetFilesMatchingLogSource, Reach::Outside}};
