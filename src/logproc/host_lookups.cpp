#include "logproc/host_lookups.h"

#include <poll.h>

#include <algorithm>

#include "config/node_access.h"
#include "foundation/debug_output.h"
#include "foundation/ip_address.h"
#include "logparse/line_layout.h"
#include "logparse/log_entry.h"
#include "logparse/log_options.h"
#include "logproc/log_run.h"
#include "logsource/host_name_cache.h"

// Entries that wait are kept in memory; when there are so many, the run waits for answers, too.
constexpr size_t mostWaitingEntries = 10000;
// No visitor has such a name; databases know it by a short text.
constexpr int64_t tooLongName = 200;

void HostLookups::Add(RunContext& ctx, LogEntry* entry) {
  entry->OwnTexts();
  Continue(ctx, entry, 0);
  auto mostLookups =
      static_cast<size_t>(std::max(1, GetOptionInt(ctx, "network.maximum_simultaneous_dns_lookups", 10)));
  while (lookups.size() > mostLookups || waitingEntries > mostWaitingEntries) Wait(ctx, std::chrono::milliseconds(100));
}

void HostLookups::Finish(RunContext& ctx) {
  while (!lookups.empty()) Wait(ctx, std::chrono::milliseconds(100));
}

// Looks at the fields from this one on, up to an address whose name is not known yet.
void HostLookups::Continue(RunContext& ctx, LogEntry* entry, int firstField) {
  const auto& fields = entry->Layout().fields;
  for (int field = firstField; field < static_cast<int>(fields.size()); field++) {
    if (!fields[field].derived && !Resolve(ctx, entry, field)) return;
  }
  DisposeLogEntry(ctx, entry);
}

// False when the entry has to wait for the name.
bool HostLookups::Resolve(RunContext& ctx, LogEntry* entry, int field) {
  std::string_view address = entry->GetFieldValue(ctx, field);
  if (!IsNumericIPAddress(address)) return true;
  if (const sstring* known = LookUpCachedHostName(ctx, address)) {
    if (field == entry->Layout().numbers.host) entry->resolvedAddress = address;
    if (!(*known == sstring(address))) entry->SetField(ctx, field, known->view());
    return true;
  }
  auto found = lookupOfAddress.find(address);
  if (found == lookupOfAddress.end()) {
    auto query = SendDNSQuery(ctx, address);
    if (!query) {
      StoreCachedHostName(ctx, address, address);
      return true;
    }
    lookups.push_back({std::string(address), std::move(query), Clock::now(), {}});
    found = lookupOfAddress.emplace(address, std::prev(lookups.end())).first;
  }
  found->second->entries.push_back({entry, field});
  waitingEntries++;
  return false;
}

void HostLookups::Wait(RunContext& ctx, std::chrono::milliseconds time) {
  if (lookups.empty()) return;
  std::vector<pollfd> sockets;
  for (const Lookup& lookup : lookups) sockets.push_back({lookup.query->Socket(), POLLIN, 0});
  poll(sockets.data(), sockets.size(), static_cast<int>(time.count()));

  Clock::time_point oldest = Clock::now() - std::chrono::seconds(std::max(1, GetNetworkOptions(ctx).dnsTimeout));
  auto socket = sockets.begin();
  // An answer lets entries go on, and they may begin new look-ups, which stand at the end.
  for (auto next = lookups.begin(); socket != sockets.end(); ++socket) {
    auto lookup = next++;
    sstring hostName;
    if (socket->revents && ReadDNSResponse(ctx, *lookup->query, hostName)) {
      if (hostName.length() >= tooLongName) hostName = "(mint)";
      Answer(ctx, lookup, hostName.empty() ? sstring(lookup->address) : hostName);
    } else if (lookup->started < oldest) {
      DebugLine(ctx, 'n', "DNS lookup of ", lookup->address, " timed out");
      Answer(ctx, lookup, lookup->address);
    }
  }
}

void HostLookups::Answer(RunContext& ctx, std::list<Lookup>::iterator lookup, const sstring& hostName) {
  DebugLine(ctx, 'n', "Resolved ", lookup->address, " as ", hostName);
  StoreCachedHostName(ctx, lookup->address, hostName);
  std::vector<WaitingEntry> entries = std::move(lookup->entries);
  lookupOfAddress.erase(lookup->address);
  lookups.erase(lookup);
  waitingEntries -= entries.size();
  for (const WaitingEntry& waiting : entries) Continue(ctx, waiting.entry, waiting.field);
}
