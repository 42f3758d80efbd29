#include "web/client_address.h"

#include <arpa/inet.h>

#include <algorithm>
#include <string>

bool IsClientAddress(std::string_view text) {
  const std::string address(text);
  in6_addr number;
  return inet_pton(AF_INET, address.c_str(), &number) == 1 || inet_pton(AF_INET6, address.c_str(), &number) == 1;
}

bool ListsAddress(std::string_view list, std::string_view address) {
  while (!list.empty()) {
    const std::string_view entry = list.substr(0, list.find(' '));
    list.remove_prefix(std::min(entry.size() + 1, list.size()));
    if (!entry.empty() && (address == entry || (entry.ends_with('.') && address.starts_with(entry)))) return true;
  }
  return false;
}
