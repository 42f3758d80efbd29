/*
 * Keeps unfinished entries under a lower-cased key in the context's LogParseState and recycles
 * entry objects. allEntries owns the entries made here; freeEntries and collectedEntries hold bare
 * pointers to them. An entry goes from the pool into the map at its first field, and leaves it by
 * a removing lookup or when another entry takes over its key.
 */
#include "logparse/entries/collected_entries.h"

#include "logparse/entries/line_layout.h"
#include "logparse/entries/log_entry.h"
#include "logparse/entries/log_parse_state.h"

static std::string LowerCaseKey(std::string_view key) {
  std::string lower(key);
  for (char& c : lower) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + 'a' - 'A');
  }
  return lower;
}

LogEntry* GetFreeLogEntry(RunContext& ctx) {
  LogParseState& state = ctx.State<LogParseState>();
  if (state.freeEntries.empty()) {
    state.allEntries.push_back(std::make_unique<LogEntry>());
    return state.allEntries.back().get();
  }
  LogEntry* entry = state.freeEntries.back();
  state.freeEntries.pop_back();
  return entry;
}

// The entry must be in no map or list any more, or two users would get the same object. Its
// contents are left as they are.
void ReleaseLogEntry(RunContext& ctx, LogEntry* entry) {
  ctx.State<LogParseState>().freeEntries.push_back(entry);
}

void SetCollectedEntryField(RunContext& ctx, std::string_view key, int field, std::string_view value) {
  LogParseState& state = ctx.State<LogParseState>();
  LogEntry*& entry = state.collectedEntries[LowerCaseKey(key)];
  if (!entry) {
    entry = GetFreeLogEntry(ctx);
    entry->StartLine(ctx, "");
    // Keeps LineParser from parsing the empty line given to StartLine.
    entry->fieldsSetByScript = true;
  }
  const LogFieldNumbers& numbers = entry->Layout().numbers;
  if (field == numbers.date || field == numbers.time || field == numbers.dateTime) entry->Reset();
  entry->SetField(ctx, field, value);
  entry->lastTouched = state.lineCount;
}

LogEntry* LookUpCollectedEntry(RunContext& ctx, std::string_view key, bool remove) {
  LogParseState& state = ctx.State<LogParseState>();
  auto found = state.collectedEntries.find(LowerCaseKey(key));
  if (found == state.collectedEntries.end()) return nullptr;
  LogEntry* entry = found->second;
  entry->lastTouched = state.lineCount;
  if (remove) state.collectedEntries.erase(found);
  return entry;
}

void RekeyCollectedEntry(RunContext& ctx, std::string_view from, std::string_view to) {
  LogParseState& state = ctx.State<LogParseState>();
  std::string newKey = LowerCaseKey(to);
  auto found = state.collectedEntries.find(LowerCaseKey(from));
  // ID7 and id7 are the same key, so such a change does nothing, not even a touch.
  if (found == state.collectedEntries.end() || found->first == newKey) return;
  LogEntry* moved = found->second;
  state.collectedEntries.erase(found);
  LogEntry*& place = state.collectedEntries[newKey];
  if (place) ReleaseLogEntry(ctx, place);
  place = moved;
  moved->lastTouched = state.lineCount;
}

void ClearCollectedEntryDates(RunContext& ctx) {
  for (auto& [key, entry] : ctx.State<LogParseState>().collectedEntries) {
    int dateTime = entry->Layout().numbers.dateTime;
    // Only a date_time worked out from other fields depends on the date in force.
    if (dateTime != -1 && entry->Layout().fields[dateTime].derived) entry->Reset();
  }
}
