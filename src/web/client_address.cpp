#include "web/client_address.h"

#include <arpa/inet.h>

#include <algorithm>
#include <string>

bool ListsAddress(std::string_view list, std::string_view address) {
  while (!list.empty()) {
    const std::string_view entry = list.substr(0, list.find(' '));
    list.remove_prefix(std::min(entry.size() + 1, list.size()));
    if (!entry.empty() && (address == entry || (entry.ends_with('.') && address.starts_with(entry)))) return true;
  }
  return false;
}

std::string GetNetwork(const std::string& address) {
  in6_addr number;
  if (inet_pton(AF_INET6, address.c_str(), &number) != 1 || IN6_IS_ADDR_V4MAPPED(&number)) return address;
  std::fill(number.s6_addr + 8, number.s6_addr + 16, 0);
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(AF_INET6, &number, text, sizeof text);
}
