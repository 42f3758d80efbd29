#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/log_dates.h"
#include "config/run_context.h"

class LogEntry;
class Profile;

// The log entries of one run, and what holds for all of them. Entries come from a pool and go back to it.
//
// Some logs tell one event in several lines, tied together by an identifier. Scripts put such an event together in a
// collected entry, which they find by a key; capital and small letters are the same in it.
//
// The scripts of the context work on the entries that were made last, until those are gone.
class LogEntries {
 public:
  explicit LogEntries(Profile& profile);
  ~LogEntries();
  LogEntries(const LogEntries&) = delete;
  LogEntries& operator=(const LogEntries&) = delete;

  Profile& GetProfile() const { return profile; }
  RunContext& GetContext() const { return ctx; }
  LogEntry* GetFreeLogEntry();
  void ReleaseLogEntry(LogEntry* entry);

  // Sets a field of the collected entry with this key; the first one makes the entry.
  void SetCollectedEntryField(std::string_view key, int field, std::string_view value);
  // The entry with this key, or null. Removed, it belongs to the caller, as a finished entry.
  LogEntry* LookUpCollectedEntry(std::string_view key, bool remove);
  // Gives an entry another key. An entry that had the new key is dropped.
  void RekeyCollectedEntry(std::string_view from, std::string_view to);
  // The keys of the collected entries that were last used at least so many lines ago.
  std::vector<std::string> GetUntouchedKeys(uint32_t lines) const;
  // All collected entries as text, from which another run makes them again: the log may go on with them. Empty without
  // any.
  std::string WriteCollectedEntries() const;
  void ReadCollectedEntries(std::string_view text);

  // The date in force for lines that have none of their own: from a header line or the name of the log file.
  void SetGlobalDate(std::string_view date);
  const std::string& GetGlobalDate() const { return globalDate; }
  // The lines that come next were written at this time at the latest, in seconds since 1970; 0: nobody knows.
  void SetLatestTime(int64_t time);
  // The year of dates without one.
  const MissingYear& GetMissingYear() const { return missingYear; }

  std::string logPathname;   // of the log file that is being read
  uint32_t lineCount = 0;    // of log lines handled so far
  bool lineWasUsed = false;  // the current line gave an entry, or a script kept something of it
  // Collected entries that scripts have accepted, each as if it were one line. The run hands them on when the script is
  // done.
  std::vector<LogEntry*> accepted;

 private:
  RunContext& ctx;
  Profile& profile;
  std::string globalDate;
  MissingYear missingYear;
  std::map<std::string, LogEntry*, std::less<>> collected;  // by their keys in small letters
  std::vector<std::unique_ptr<LogEntry>> all;
  std::vector<LogEntry*> free;
  LogEntries* outer;  // those that scripts worked on before
};

// What scripts find of a log run. Null while no log is being read.
struct LogScriptState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::LogParse;

  LogEntries* entries = nullptr;
  LogEntry* currentEntry = nullptr;  // the one that a filter reads and writes
  bool runsLogFilters = false;       // which decide about all entries, also those that they accept
};
