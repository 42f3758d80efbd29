/*
 * Looks up the label for a text in a configured list. Both functions share FindLabel and differ in
 * the list they keep in the state of the context and in the node it is read from.
 */
#include "logs/recognition/spiders.h"

#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "logs/recognition/recognition_state.h"

static const char* FindLabel(RunContext& ctx, std::unique_ptr<LabelledSubstrings>& list, const char* listName,
                             std::string_view text) {
  if (!list) {
    auto read = std::make_unique<LabelledSubstrings>();
    for (ConfigNode* entry : ctx.processState.root->GetSubnodeByPath(listName, IfMissing::Raise)->Subnodes()) {
      read->labels.push_back(GetNodeString(entry, "label"));
      read->substrings.Add(GetNodeString(entry, "substring"));
    }
    // Stored only when complete: if reading raises, the list stays null and the next call starts
    // again.
    list = std::move(read);
  }
  int found = list->substrings.Find(text);
  // Labels and substrings were added in step, so the number fits both.
  return found < 0 ? nullptr : list->labels[found].c_str();
}

const char* DetectSpider(RunContext& ctx, std::string_view userAgent) {
  return FindLabel(ctx, ctx.State<RecognitionState>().spiders, "spiders", userAgent);
}

const char* DetectWorm(RunContext& ctx, std::string_view page) {
  return FindLabel(ctx, ctx.State<RecognitionState>().worms, "worms", page);
}
