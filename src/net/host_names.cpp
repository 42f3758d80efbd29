#include "net/host_names.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <unistd.h>

#include "base/ip_address.h"
#include "config/node_access.h"

static sstring ToText(const sockaddr* address) {
  char text[INET6_ADDRSTRLEN];
  const auto* v4 = reinterpret_cast<const sockaddr_in*>(address);
  const auto* v6 = reinterpret_cast<const sockaddr_in6*>(address);
  const bool isV4 = address->sa_family == AF_INET;
  return inet_ntop(address->sa_family, isV4 ? static_cast<const void*>(&v4->sin_addr) : &v6->sin6_addr, text,
                   sizeof text);
}

// Empty when no interface but the machine's own loop has an address.
static sstring GetInterfaceIPAddress(int family) {
  ifaddrs* interfaces = nullptr;
  if (getifaddrs(&interfaces) != 0) return "";
  sstring address;
  for (const ifaddrs* i = interfaces; i; i = i->ifa_next) {
    bool usable = i->ifa_addr && i->ifa_addr->sa_family == family && !(i->ifa_flags & IFF_LOOPBACK);
    // An address such as fe80::1 is for neighbours alone.
    if (usable && (address.empty() || address.starts_with("fe80:"))) address = ToText(i->ifa_addr);
  }
  freeifaddrs(interfaces);
  return address;
}

sstring GetLocalIPAddress() {
  for (const int family : {AF_INET, AF_INET6}) {
    if (sstring address = GetInterfaceIPAddress(family); !address.empty()) return address;
  }
  const sstring address = ResolveHostToIPAddress(GetLocalHostName());
  return IsNumericIPAddress(address) ? address : "127.0.0.1";
}

bool HasIPv4Address() {
  return !GetInterfaceIPAddress(AF_INET).empty();
}

sstring GetLocalHostName() {
  char name[256] = "";
  return gethostname(name, sizeof name - 1) == 0 ? name : "(unresolvable)";
}

std::string GetFullHostName() {
  const std::string name = GetLocalHostName();
  if (Contains(name, '.')) return name;
  addrinfo wanted{}, *found = nullptr;
  wanted.ai_flags = AI_CANONNAME;
  if (getaddrinfo(name.c_str(), nullptr, &wanted, &found) != 0) return "";
  const std::string fullName = found->ai_canonname ? found->ai_canonname : "";
  freeaddrinfo(found);
  return Contains(fullName, '.') ? fullName : "";
}

sstring ResolveHostToIPAddress(const sstring& host) {
  if (IsNumericIPAddress(host)) return host;
  addrinfo wanted{};
  wanted.ai_family = AF_INET;
  addrinfo* addresses = nullptr;
  if (getaddrinfo(host.c_str(), nullptr, &wanted, &addresses) != 0) return host;
  sstring address = ToText(addresses->ai_addr);
  freeaddrinfo(addresses);
  return address;
}

std::string GetLocalDomainName() {
  char name[256] = "";
  const bool isKnown = getdomainname(name, sizeof name - 1) == 0 && std::string_view(name) != "(none)";
  return isKnown ? name : "";
}

std::string ResolveHostIfUnqualified(const std::string& host) {
  const bool isQualified = Contains(host, '.') && !Contains(host, '/') && !Contains(host, ':');
  return isQualified ? host : ResolveHostToIPAddress(host);
}

std::string QualifyHostName(const std::string& host) {
  if (IsNumericIPAddress(host)) return host;
  std::string name = host;
  if (!Contains(name, '.')) {
    const std::string domain = GetLocalDomainName();
    if (!domain.empty()) name += domain.starts_with('.') ? domain : "." + domain;
    if (!Contains(name, '.')) return ResolveHostToIPAddress(name);
  }
  for (const char* ending : {".com.", ".org.", ".net.", ".edu.", ".mil.", ".gov."}) {
    if (name.ends_with(ending)) name.pop_back();
  }
  return name;
}

std::string GetShortHostName(const std::string& host) {
  return host.substr(0, host.find('.'));
}

std::string ReverseLookUpWithResolver(RunContext& ctx, const std::string& address) {
  if (GetOptionBool(ctx, "never_look_up_ip_numbers", false)) return address;
  sockaddr_in wanted{};
  wanted.sin_family = AF_INET;
  char name[NI_MAXHOST];
  const bool isFound =
      inet_pton(AF_INET, address.c_str(), &wanted.sin_addr) == 1 &&
      getnameinfo(reinterpret_cast<sockaddr*>(&wanted), sizeof wanted, name, sizeof name, nullptr, 0, NI_NAMEREQD) == 0;
  return isFound ? ToLowerASCII(name) : address;
}
