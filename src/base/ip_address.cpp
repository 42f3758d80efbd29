#include "base/ip_address.h"

#include <arpa/inet.h>

#include <algorithm>
#include <charconv>

namespace {

struct Network {
  std::string_view start;
  uint32_t first = 0, last = 255;  // of the second part
};
constexpr Network ownNetworks[] = {
    {"0."}, {"10."}, {"127."}, {"172.", 16, 31}, {"192.", 168, 168}, {"169.", 254, 254}, {"100.", 64, 127},
};

// Most addresses of a log begin with another one.
constexpr std::string_view firstCharactersOfOwn = "01:f";
static_assert(std::ranges::all_of(ownNetworks, [](const Network& network) {
  return firstCharactersOfOwn.find(network.start[0]) != std::string_view::npos;
}));

}  // namespace

bool IsNumericIPAddress(std::string_view text) {
  int dots = 0;
  char previous = '\0';
  for (char c : text) {
    if (c == '.') {
      if (previous == '.') return false;
      dots++;
    } else if (c < '0' || c > '9') {
      return false;
    }
    previous = c;
  }
  return dots == 3;
}

bool IsIPAddress(std::string_view text) {
  if (text.find('\0') != text.npos) return false;
  const std::string address(text);
  in6_addr number;
  return inet_pton(AF_INET, address.c_str(), &number) == 1 || inet_pton(AF_INET6, address.c_str(), &number) == 1;
}

bool IsOfOwnNetwork(std::string_view address) {
  if (address.empty() || firstCharactersOfOwn.find(address[0]) == std::string_view::npos) return false;
  constexpr std::string_view version4In6 = "::ffff:";
  if (address.starts_with(version4In6)) address.remove_prefix(version4In6.size());
  const auto isInside = [&](const Network& network) {
    if (!address.starts_with(network.start)) return false;
    const uint32_t second = IPStringToNumber(address) >> 16 & 255;
    return second >= network.first && second <= network.last;
  };
  if (std::ranges::any_of(ownNetworks, isInside)) return IsNumericIPAddress(address);
  const bool isLocal6 = address.starts_with("fc") || address.starts_with("fd") || address.starts_with("fe80:");
  return address == "::1" || address == "::" || (isLocal6 && IsIPAddress(address));
}

uint32_t IPStringToNumber(std::string_view text) {
  uint32_t address = 0;
  for (int shift = 24; shift >= 0; shift -= 8) {
    uint32_t part = 0;
    std::from_chars(text.data(), text.data() + text.size(), part);
    address += part << shift;
    size_t dot = text.find('.');
    if (dot == text.npos) break;
    text.remove_prefix(dot + 1);
  }
  return address;
}

std::string NumberToIPString(uint32_t number) {
  std::string text = std::to_string(number >> 24);
  for (int shift = 16; shift >= 0; shift -= 8) text += "." + std::to_string(number >> shift & 255);
  return text;
}
