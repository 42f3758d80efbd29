#include "loading/host_lookups.h"

#include <algorithm>

#include "base/ip_address.h"
#include "config/profile.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_entry.h"
#include "net/host_name_cache.h"

// Entries that wait are kept in memory; when there are so many, the run waits for answers, too.
constexpr size_t mostWaitingEntries = 10000;
// No visitor has such a name; databases know it by a short text.
constexpr int64_t tooLongName = 200;

static sstring ChooseName(const DNSAnswer& answer) {
  if (answer.hostName.empty()) return answer.address;
  return answer.hostName.length() >= tooLongName ? "(mint)" : answer.hostName;
}

HostLookups::HostLookups(const Profile& profile, std::function<void(LogEntry*)> goOn)
    : ctx(profile.GetContext()), profile(profile), goOn(std::move(goOn)) {}

void HostLookups::Add(LogEntry* entry) {
  if (!client) {
    client = std::make_unique<DNSClient>(profile);
    mostLookups =
        static_cast<size_t>(std::max(1, profile.GetOptionInt("network.maximum_simultaneous_dns_lookups", 10)));
  }
  entry->OwnTexts();
  Continue(entry, 0);
  while (waiting.size() > mostLookups || waitingEntries > mostWaitingEntries) TakeAnswers(true);
}

void HostLookups::Finish() {
  while (!waiting.empty()) TakeAnswers(true);
  if (client) SaveCachedHostNames(profile);
}

// Looks at the fields from this one on, up to an address whose name is not known yet.
void HostLookups::Continue(LogEntry* entry, int firstField) {
  const auto& fields = entry->Layout().fields;
  for (int field = firstField; field < static_cast<int>(fields.size()); field++) {
    if (!fields[field].derived && !Resolve(entry, field)) return;
  }
  goOn(entry);
}

// False when the entry has to wait for the name.
bool HostLookups::Resolve(LogEntry* entry, int field) {
  std::string_view address = entry->GetFieldValue(field);
  if (!IsNumericIPAddress(address)) return true;
  if (const sstring* known = LookUpCachedHostName(profile, address)) {
    if (field == entry->Layout().numbers.host) entry->resolvedAddress = address;
    if (*known != address) entry->SetField(field, *known);
    return true;
  }
  auto found = waiting.find(address);
  if (found == waiting.end()) {
    if (!client->SendDNSQuery(address)) {
      StoreCachedHostName(profile, address, std::string(address), false);
      return true;
    }
    found = waiting.emplace(address, std::vector<WaitingEntry>()).first;
  }
  found->second.push_back({entry, field});
  waitingEntries++;
  return false;
}

void HostLookups::TakeAnswers(bool wait) {
  if (waiting.empty()) return;
  for (const DNSAnswer& answer : client->ReadDNSResponses(ctx, wait)) {
    StoreCachedHostName(profile, answer.address, ChooseName(answer), answer.isCertain);
    // An entry that goes on may begin new look-ups.
    std::vector<WaitingEntry> entries = std::move(waiting.extract(answer.address).mapped());
    waitingEntries -= entries.size();
    for (const WaitingEntry& next : entries) Continue(next.entry, next.field);
  }
}
