/*
 * Lends out log entries from a pool and keeps those that scripts assemble under a key. The pool
 * owns the entries; the map and the free list merely point to them. While the object lives, the
 * scripts of its context find it through LogScriptState. The running line count serves as a clock:
 * an entry notes it when a script uses it, and its age is the difference. Open entries can be
 * written as config text and read back by another run.
 */
#include "logs/entries/log_entries.h"

#include "base/sstring.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_entry.h"
#include "logs/entries/log_options.h"

// Puts itself in place of the entries that scripts worked on before and remembers them. Nested
// objects must therefore be destroyed in reverse order, or the state would point to one that is
// gone.
LogEntries::LogEntries(Profile& profile)
    : ctx(profile.GetContext()), profile(profile), outer(std::exchange(ctx.State<LogScriptState>().entries, this)) {
  SetLatestTime(0);
}

LogEntries::~LogEntries() {
  ctx.State<LogScriptState>().entries = outer;
}

// A reused entry still has the values of its last line, so the caller must begin with StartLine.
LogEntry* LogEntries::GetFreeLogEntry() {
  if (free.empty()) return all.emplace_back(std::make_unique<LogEntry>(*this)).get();
  LogEntry* entry = free.back();
  free.pop_back();
  return entry;
}

// Release an entry once only: the list does not look for duplicates and would lend the same entry
// to two callers.
void LogEntries::ReleaseLogEntry(LogEntry* entry) {
  free.push_back(entry);
}

void LogEntries::SetCollectedEntryField(std::string_view key, int field, std::string_view value) {
  // A reference to the place in the map: an unknown key gets a null pointer there, which the new
  // entry then fills.
  LogEntry*& entry = collected[ToLowerASCII(key)];
  if (!entry) {
    entry = GetFreeLogEntry();
    entry->StartLine("");
    entry->fieldsSetByScript = true;
  }
  const LogFieldNumbers& numbers = entry->Layout().numbers;
  if (field == numbers.date || field == numbers.time || field == numbers.dateTime) entry->Reset();
  entry->SetField(field, value);
  entry->lastTouched = lineCount;
  lineWasUsed = true;
}

LogEntry* LogEntries::LookUpCollectedEntry(std::string_view key, bool remove) {
  auto found = collected.find(ToLowerASCII(key));
  if (found == collected.end()) return nullptr;
  LogEntry* entry = found->second;
  entry->lastTouched = lineCount;
  // This takes the entry out of the map but not back to the pool; whoever removes it has to
  // release it.
  if (remove) collected.erase(found);
  return entry;
}

void LogEntries::RekeyCollectedEntry(std::string_view from, std::string_view to) {
  std::string newKey = ToLowerASCII(to);
  auto found = collected.find(ToLowerASCII(from));
  // Keys that differ just in capitals, such as "A1" and "a1", are the same key, so there is
  // nothing to move.
  if (found == collected.end() || found->first == newKey) return;
  LogEntry* moved = found->second;
  collected.erase(found);
  LogEntry*& place = collected[newKey];
  if (place) ReleaseLogEntry(place);
  place = moved;
  moved->lastTouched = lineCount;
}

std::vector<std::string> LogEntries::GetUntouchedKeys(uint32_t lines) const {
  std::vector<std::string> keys;
  for (const auto& [key, entry] : collected) {
    if (lineCount - entry->lastTouched >= lines) keys.push_back(key);
  }
  return keys;
}

std::string LogEntries::WriteCollectedEntries() const {
  if (collected.empty()) return "";
  OwnedNode list(NewNode(ctx, nullptr, "collected_entries"));
  for (const auto& [key, entry] : collected) {
    ConfigNode* node = AddSubnode(list.get(), std::to_string(list->GetSubnodeCount()).c_str());
    SetNodeString(node, "key", key);
    SetNodeInt(node, "age", lineCount - entry->lastTouched);
    ConfigNode* values = AddSubnode(node, "fields");
    const std::vector<LineLayout::Field>& fields = entry->Layout().fields;
    // Fields are written by name, as their numbers may differ in the run that reads them.
    for (size_t field = 0; field < fields.size(); field++) {
      if (entry->HasValue(static_cast<int>(field)))
        SetNodeString(values, fields[field].name, entry->GetLineValue(static_cast<int>(field)));
    }
  }
  return ToConfigText(list.get());
}

void LogEntries::ReadCollectedEntries(std::string_view text) {
  OwnedNode list(NewNode(ctx, nullptr, "collected_entries"));
  ReadConfigFromString(list.get(), text, "collected_entries");
  for (ConfigNode* node : list->Subnodes()) {
    const std::string key = GetNodeString(node, "key");
    for (ConfigNode* value : node->GetSubnodeByPath("fields", IfMissing::Create)->Subnodes()) {
      int field = profile.GetLogFields().FindField(value->GetName());
      if (field != -1) SetCollectedEntryField(key, field, value->GetText());
    }
    if (LogEntry* entry = LookUpCollectedEntry(key, false))
      entry->lastTouched = lineCount - static_cast<uint32_t>(GetNodeInt(node, "age"));
  }
}

void LogEntries::SetLatestTime(int64_t seconds) {
  const MissingYear next = ReadMissingYear(profile.Prepared<LogOptions>().processing.defaultLogDateYear,
                                           seconds > 0 ? seconds : time(nullptr));
  if (next == missingYear) return;
  // Open entries keep the year of their own lines.
  for (auto& [key, entry] : collected) {
    const LogFieldNumbers& numbers = entry->Layout().numbers;
    if (entry->HasValue(numbers.date) || entry->HasValue(numbers.dateTime)) entry->GetNormalizedDate();
  }
  // Has to follow the loop, whose dates are still worked out with the old year.
  missingYear = next;
}

void LogEntries::SetGlobalDate(std::string_view date) {
  globalDate = date;
  // Open entries that use it work their dates out anew.
  for (auto& [key, entry] : collected) {
    int dateTime = entry->Layout().numbers.dateTime;
    if (dateTime != -1 && entry->Layout().fields[dateTime].derived) entry->Reset();
  }
}
