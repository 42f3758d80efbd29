/*
 * Compares addresses of clients as texts and reduces them to networks.
 */
#include "web/client_address.h"

#include <arpa/inet.h>

#include <algorithm>
#include <string>

#include "base/split_string.h"

bool ListsAddress(std::string_view list, std::string_view address) {
  return std::ranges::any_of(SplitWords(list), [&](const std::string& entry) {
    return address == entry || (entry.ends_with('.') && address.starts_with(entry));
  });
}

std::string GetNetwork(const std::string& address) {
  in6_addr number;
  // A mapped IPv4 address differs from others only in its last half, so it stays whole.
  if (inet_pton(AF_INET6, address.c_str(), &number) != 1 || IN6_IS_ADDR_V4MAPPED(&number)) return address;
  std::fill(number.s6_addr + 8, number.s6_addr + 16, 0);
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(AF_INET6, &number, text, sizeof text);
}
