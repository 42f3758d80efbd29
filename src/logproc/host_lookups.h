#pragma once

#include <chrono>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "logsource/dns_client.h"

class LogEntry;

// Puts host names in the place of the IP addresses in log entries. Many questions are under way at once, while the
// run goes on reading; entries with the same address wait for the same answer. An address without a name stays.
class HostLookups {
 public:
  // Takes the entry over. It goes on to DisposeLogEntry once all its addresses have been looked up.
  void Add(RunContext& ctx, LogEntry* entry);
  // Looks at the answers that have arrived.
  void Service(RunContext& ctx) { Wait(ctx, std::chrono::milliseconds(0)); }
  // Waits until no entry is left.
  void Finish(RunContext& ctx);

 private:
  using Clock = std::chrono::steady_clock;
  struct WaitingEntry {
    LogEntry* entry;
    int field;  // that has the address
  };
  struct Lookup {
    std::string address;
    std::unique_ptr<DNSQuery> query;
    Clock::time_point started;
    std::vector<WaitingEntry> entries;
  };

  void Continue(RunContext& ctx, LogEntry* entry, int firstField);
  bool Resolve(RunContext& ctx, LogEntry* entry, int field);
  void Wait(RunContext& ctx, std::chrono::milliseconds time);
  void Answer(RunContext& ctx, std::list<Lookup>::iterator lookup, const sstring& hostName);

  std::list<Lookup> lookups;  // the oldest first
  std::map<std::string, std::list<Lookup>::iterator, std::less<>> lookupOfAddress;
  size_t waitingEntries = 0;
};
