#pragma once

#include "base/sstring.h"

class RunContext;

// What the system's resolver and its list of network interfaces know. Nothing here raises: what cannot be found out
// is answered as said below. A look-up may take seconds.

// The first address of this machine that others can reach, of IPv6 only where it has none of IPv4; "127.0.0.1" without
// any.
sstring GetLocalIPAddress();
bool HasIPv4Address();             // besides that of its own loop
sstring GetLocalHostName();        // "(unresolvable)" when the system has none
std::string GetFullHostName();     // with its domain; "" when nobody knows one
std::string GetLocalDomainName();  // often empty

// The IPv4 address of a host; a name that nobody knows comes back unchanged.
sstring ResolveHostToIPAddress(const sstring& host);
// The same for a name that other machines may not know: one without a dot.
std::string ResolveHostIfUnqualified(const std::string& host);
// A name by which other machines find the host: with the domain of this machine, or else its address.
std::string QualifyHostName(const std::string& host);
// The name up to its first dot.
std::string GetShortHostName(const std::string& host);
// The name of an address, in lower case; the address itself without one, or when the profile wants no look-ups.
std::string ReverseLookUpWithResolver(RunContext& ctx, const std::string& address);
