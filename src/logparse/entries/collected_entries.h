#pragma once

#include <string_view>

class LogEntry;
class RunContext;

// Some logs tell one event in several lines, tied together by an identifier. Scripts put such an event
// together in a collected entry, which they find by a key; capital and small letters are the same in it.

// Sets a field of the entry with this key; the first one makes the entry.
void SetCollectedEntryField(RunContext& ctx, std::string_view key, int field, std::string_view value);
// The entry with this key, or null. Removed, it belongs to the caller, as a finished entry that needs no filters.
LogEntry* LookUpCollectedEntry(RunContext& ctx, std::string_view key, bool remove);
// Gives an entry another key. An entry that had the new key is dropped.
void RekeyCollectedEntry(RunContext& ctx, std::string_view from, std::string_view to);
// Another date is in force for lines without one: open entries that use it work their dates out anew.
void ClearCollectedEntryDates(RunContext& ctx);

// Entries come from a pool of the context and go back to it.
LogEntry* GetFreeLogEntry(RunContext& ctx);
void ReleaseLogEntry(RunContext& ctx, LogEntry* entry);
