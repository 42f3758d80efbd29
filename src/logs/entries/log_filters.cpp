/*
 * Runs the filter scripts of a profile on an entry and turns their answers into accept or reject.
 * The three Apply functions take their scripts from the layout of the entry, make the entry
 * current through EntryInUse and evaluate with RunLogScript. Since a script may switch the
 * profile, lists of filters ask the entry for its profile anew before each script.
 */
#include "logs/entries/log_filters.h"

#include "base/debug_output.h"
#include "config/config_node.h"
#include "config/language.h"
#include "config/profile.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/line_parser.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/parse_trace.h"
#include "script/interp/evaluate.h"

namespace {

// The built-ins for log fields reach the entry through the context while a filter runs on it.
class EntryInUse {
 public:
  explicit EntryInUse(LogEntry& entry, bool runsLogFilters = false)
      : state(entry.GetContext().State<LogScriptState>()), previous(state.currentEntry) {
    state.currentEntry = &entry;
    state.runsLogFilters = runsLogFilters;
  }
  ~EntryInUse() {
    // Puts back the entry that was current before, so that one use can stand inside another.
    state.currentEntry = previous;
    state.runsLogFilters = false;
  }
  EntryInUse(const EntryInUse&) = delete;
  EntryInUse& operator=(const EntryInUse&) = delete;

 private:
  // Must stay declared before `previous`, whose initializer reads through it.
  LogScriptState& state;
  LogEntry* previous;
};

FilterResult ApplyFilters(LogEntry& entry, std::vector<LineLayout::Filter> LineLayout::*list) {
  RunContext& ctx = entry.GetContext();
  // Held, since a filter may give the profile, and so the entry, another one.
  const std::shared_ptr<const LineLayout> layout = entry.ShareLayout();
  const std::vector<LineLayout::Filter>& filters = (*layout).*list;
  if (filters.empty()) return FilterResult::Accept;
  EntryInUse current(entry, list == &LineLayout::filters);
  bool tracing = IsDebugOn(Debug::Scripts);
  // The index also counts missing and disabled filters, so the numbers in the messages are
  // positions in the list of the layout, from 0.
  for (size_t i = 0; i < filters.size(); i++) {
    ConfigNode* filter = filters[i].node.Get();
    if (!filter) continue;
    if (filters[i].disabled) {
      if (tracing)
        TraceMessage(ctx, Debug::Scripts, "$lang_messages.MSG_SKIPPING_DISABLED_FILTER", {std::to_string(i)});
      continue;
    }
    if (tracing) DebugLine(Debug::Scripts, "Evaluating filter ", i, ": ", filter->GetStringValue());
    Value answer = RunLogScript(entry.GetProfile(), filter);
    std::string_view text = answer.Text(ctx);
    if (text == "reject") {
      TraceMessage(ctx, Debug::Scripts, "$lang_messages.MSG_LOG_FILTER_REJECTED", {std::to_string(i)});
      return FilterResult::Reject;
    }
    // Leads to Accept. Any answer but the two words, an empty one too, moves on to the next
    // filter.
    if (text == "done") break;
  }
  return FilterResult::Accept;
}

}  // namespace

Value RunLogScript(Profile& profile, ConfigNode* script) {
  RunContext& ctx = profile.GetContext();
  SetCurrentProfile(ctx, profile.GetNode());
  // A "return" or "last" at the end of one script must not silence the next one.
  ctx.nextFlag = ctx.lastFlag = ctx.returnFlag = false;
  Value answer = GetCompiledCode(script, FieldNames::Log);
  // The script has run in between, so this comes before the profile is used again.
  profile.CheckIsAlive();
  SetCurrentProfile(ctx, profile.GetNode());
  return answer;
}

FilterResult ApplyPreprocessorFilter(LogEntry& entry) {
  ConfigNode* preprocessor = entry.Layout().preprocessor.Get();
  if (!preprocessor) return FilterResult::Accept;
  EntryInUse current(entry);
  // Only "reject" matters here: there is no further script for "done" to skip.
  if (RunLogScript(entry.GetProfile(), preprocessor).Text(entry.GetContext()) != "reject") return FilterResult::Accept;
  TraceMessage(entry.GetContext(), Debug::Scripts, "$lang_messages.MSG_LOG_FILTER_REJECTED", {"PREPROCESSOR"});
  return FilterResult::Reject;
}

FilterResult ApplyParsingFilters(LogEntry& entry) {
  const FilterResult result = ApplyFilters(entry, &LineLayout::parsingFilters);
  // The layout is asked for after the filters, so that of a newly chosen profile decides. This
  // also happens for an entry that they have rejected.
  if (entry.Layout().format == LineFormat::Script) LineParser::FindVisitor(entry);
  return result;
}

FilterResult ApplyLogFilters(LogEntry& entry) {
  FilterResult result = ApplyFilters(entry, &LineLayout::filters);
  // Also the case after "done" and with an empty list.
  if (result == FilterResult::Accept)
    TraceMessage(entry.GetContext(), Debug::Scripts, "$lang_messages.MSG_ACCEPTING_FILTER_DEFAULT");
  return result;
}
