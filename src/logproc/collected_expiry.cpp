/*
 * Walks the map of collected entries and takes out those whose wait is over, handing each either
 * back to the pool or on to the last filters.
 */
#include "logproc/collected_expiry.h"

#include "logparse/entries/collected_entries.h"
#include "logparse/entries/log_options.h"
#include "logparse/entries/log_parse_state.h"
#include "logproc/log_run.h"

void FinishCollectedEntries(RunContext& ctx, bool all) {
  LogParseState& state = ctx.State<LogParseState>();
  const LogFormatOptions& options = GetLogFormatOptions(ctx);
  auto lifespan = static_cast<uint32_t>(options.collectedEntryLifespan);
  for (auto i = state.collectedEntries.begin(); i != state.collectedEntries.end();) {
    LogEntry* entry = i->second;
    if (!all && state.lineCount - entry->lastTouched <= lifespan) {
      ++i;
      continue;
    }
    i = state.collectedEntries.erase(i);
    if (options.discardExpiredEntries) {
      ReleaseLogEntry(ctx, entry);
    } else {
      FilterLogEntry(ctx, entry);
    }
  }
}
