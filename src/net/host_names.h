#pragma once

#include "base/sstring.h"

// What the system's resolver and its list of network interfaces know. Nothing here raises: what cannot be found out
// is answered as said below. A look-up may take seconds.

// The first address of this machine that others can reach, of IPv6 only where it has none of IPv4; "127.0.0.1" without
// any.
sstring GetLocalIPAddress();
bool HasIPv4Address();          // besides that of its own loop
sstring GetLocalHostName();     // "(unresolvable)" when the system has none
std::string GetFullHostName();  // with its domain; "" when nobody knows one

// The IPv4 address of a host; a name that nobody knows comes back unchanged.
sstring ResolveHostToIPAddress(const sstring& host);
