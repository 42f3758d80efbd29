#include "logparse/entries/log_filters.h"

#include "config/process_state.h"
#include "foundation/debug_output.h"
#include "logparse/entries/log_parse_state.h"
#include "logparse/entries/parse_trace.h"
#include "script/interp/evaluate.h"

namespace {

// The built-ins for log fields reach the entry through the context while a filter runs on it.
class CurrentEntry {
 public:
  CurrentEntry(RunContext& ctx, LogEntry& entry) : state(ctx.State<LogParseState>()), previous(state.currentEntry) {
    state.currentEntry = &entry;
  }
  ~CurrentEntry() { state.currentEntry = previous; }
  CurrentEntry(const CurrentEntry&) = delete;
  CurrentEntry& operator=(const CurrentEntry&) = delete;

 private:
  LogParseState& state;
  LogEntry* previous;
};

Value RunFilter(RunContext& ctx, ConfigNode* filter) {
  // A "return" or "last" at the end of one filter must not silence the next one.
  ctx.nextFlag = ctx.lastFlag = ctx.returnFlag = false;
  return GetCompiledCode(ctx, filter, FieldNames::Log);
}

FilterResult ApplyFilters(RunContext& ctx, LogEntry& entry, const std::vector<LineLayout::Filter>& filters) {
  if (filters.empty()) return FilterResult::Accept;
  CurrentEntry current(ctx, entry);
  bool tracing = IsDebugOn(ctx, 'f');
  // By number: a filter that adds a log field to the profile makes the list anew.
  for (size_t i = 0; i < filters.size(); i++) {
    ConfigNode* filter = filters[i].node;
    if (filters[i].disabled) {
      if (tracing) TraceMessage(ctx, 'f', "$lang_messages.MSG_SKIPPING_DISABLED_FILTER", {std::to_string(i)});
      continue;
    }
    if (tracing) DebugLine(ctx, 'f', "Evaluating filter ", i, ": ", filter->GetStringValue(ctx));
    Value answer = RunFilter(ctx, filter);
    std::string_view text = answer.Text(ctx);
    if (text == "reject") {
      TraceMessage(ctx, 'f', "$lang_messages.MSG_LOG_FILTER_REJECTED", {std::to_string(i)});
      return FilterResult::Reject;
    }
    if (text == "done") break;
  }
  return FilterResult::Accept;
}

}  // namespace

FilterResult ApplyPreprocessorFilter(RunContext& ctx, LogEntry& entry) {
  ConfigNode* preprocessor = entry.Layout().preprocessor;
  if (!preprocessor) return FilterResult::Accept;
  CurrentEntry current(ctx, entry);
  if (RunFilter(ctx, preprocessor).Text(ctx) != "reject") return FilterResult::Accept;
  TraceMessage(ctx, 'f', "$lang_messages.MSG_LOG_FILTER_REJECTED", {"PREPROCESSOR"});
  return FilterResult::Reject;
}

FilterResult ApplyParsingFilters(RunContext& ctx, LogEntry& entry) {
  return ApplyFilters(ctx, entry, entry.Layout().parsingFilters);
}

FilterResult ApplyLogFilters(RunContext& ctx, LogEntry& entry) {
  FilterResult result = ApplyFilters(ctx, entry, entry.Layout().filters);
  if (result == FilterResult::Accept) TraceMessage(ctx, 'f', "$lang_messages.MSG_ACCEPTING_FILTER_DEFAULT");
  return result;
}
