/*
 * Keeps the names found for addresses in the state of the context, keyed by the number of the
 * address. The display function, which a hook offers to other code, sends no query itself: it
 * shows an address unchanged until a name has been stored for it.
 */
#include "logsource/host_name_cache.h"

#include "config/node_access.h"
#include "foundation/hooks.h"
#include "foundation/ip_address.h"
#include "logsource/log_source_state.h"

// More addresses than that start a new cache, so that it never grows with the log.
constexpr size_t mostAddresses = 1000000;

const sstring* LookUpCachedHostName(RunContext& ctx, std::string_view address) {
  auto& names = ctx.State<LogSourceState>().hostNames;
  auto found = names.find(IPStringToNumber(address));
  return found == names.end() ? nullptr : &found->second;
}

void StoreCachedHostName(RunContext& ctx, std::string_view address, const sstring& hostName) {
  auto& names = ctx.State<LogSourceState>().hostNames;
  // Clearing also ends the pointers that earlier look-ups gave out.
  if (names.size() >= mostAddresses) names.clear();
  names.insert_or_assign(IPStringToNumber(address), hostName);
}

sstring LookUpHostNameIfEnabled(RunContext& ctx, const char* host) {
  if (!IsNumericIPAddress(host) || !GetOptionBool(ctx, "network.look_up_ip_numbers", false)) return host;
  const sstring* name = LookUpCachedHostName(ctx, host);
  return name ? *name : host;
}

static const bool hooksRegistered = [] {
  hooks.hostNameForDisplay = LookUpHostNameIfEnabled;
  return true;
}();
