#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "net/dns_client.h"

class LogEntry;
class Profile;

// Puts host names in the place of the IP addresses in log entries. Many questions are under way at once, while the
// run goes on reading; entries with the same address wait for the same answer. An address without a name stays.
class HostLookups {
 public:
  // `goOn` gets each entry back, once all its addresses have been looked up.
  HostLookups(const Profile& profile, std::function<void(LogEntry*)> goOn);

  void Add(LogEntry* entry);
  // Looks at the answers that have arrived.
  void Service() { TakeAnswers(false); }
  // Waits until no entry is left.
  void Finish();

 private:
  struct WaitingEntry {
    LogEntry* entry;
    int field;  // that has the address
  };

  void Continue(LogEntry* entry, int firstField);
  bool Resolve(LogEntry* entry, int field);
  void TakeAnswers(bool wait);

  RunContext& ctx;
  const Profile& profile;
  std::function<void(LogEntry*)> goOn;
  std::unique_ptr<DNSClient> client;                                      // made with the first entry
  size_t mostLookups = 0;                                                 // at once, as the profile allows
  std::map<std::string, std::vector<WaitingEntry>, std::less<>> waiting;  // by the address that is looked up
  size_t waitingEntries = 0;
};
