#include "base/ip_address.h"

#include <arpa/inet.h>

#include <algorithm>
#include <charconv>

#include "base/sstring.h"

namespace {

// The first 32 bits, which tell apart all networks that matter here: those of "10.1.0.0", or of "2606:4700::1".
constexpr uint32_t ReadStart(std::string_view address, bool isVersion4) {
  const uint32_t base = isVersion4 ? 10 : 16;
  uint32_t start = 0;
  for (int parts = isVersion4 ? 4 : 2; parts > 0; parts--) {
    uint32_t part = 0;
    for (; !address.empty() && address[0] != '.' && address[0] != ':'; address.remove_prefix(1)) {
      const char c = address[0];
      part = part * base + static_cast<uint32_t>(IsDigit(c) ? c - '0' : (c | ' ') - 'a' + 10);
    }
    start = (isVersion4 ? start << 8 : start << 16) + part;
    if (!address.empty()) address.remove_prefix(1);
  }
  return start;
}

struct Network {
  // "10.0.0.0/8"
  constexpr Network(const char* text) {
    const std::string_view network = text;
    const size_t slash = network.find('/');
    isVersion4 = network.find('.') != network.npos;
    start = ReadStart(network.substr(0, slash), isVersion4);
    for (const char digit : network.substr(slash + 1)) size = size * 10 + (digit - '0');
  }

  bool isVersion4 = false;
  uint32_t start = 0;
  int size = 0;
};

constexpr Network networksOfProxies[] = {
    // Own ones: nobody comes from there over the internet.
    "0.0.0.0/8", "10.0.0.0/8", "127.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16", "169.254.0.0/16", "100.64.0.0/10",
    "::/32", "fc00::/7", "fe80::/10",
    // Those that Cloudflare publishes, for sites behind it.
    "173.245.48.0/20", "103.21.244.0/22", "103.22.200.0/22", "103.31.4.0/22", "141.101.64.0/18", "108.162.192.0/18",
    "190.93.240.0/20", "188.114.96.0/20", "197.234.240.0/22", "198.41.128.0/17", "162.158.0.0/15", "104.16.0.0/13",
    "104.24.0.0/14", "172.64.0.0/13", "131.0.72.0/22", "2400:cb00::/32", "2606:4700::/32", "2803:f800::/32",
    "2405:b500::/32", "2405:8100::/32", "2a06:98c0::/29", "2c0f:f248::/32"};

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

bool MayBeProxy(std::string_view address) {
  constexpr std::string_view version4In6 = "::ffff:";
  if (address.starts_with(version4In6)) address.remove_prefix(version4In6.size());
  const bool isVersion4 = Contains(address, '.');
  const uint32_t start = ReadStart(address, isVersion4);
  const auto isInside = [&](const Network& network) {
    return network.isVersion4 == isVersion4 && (start ^ network.start) >> (32 - network.size) == 0;
  };
  return std::ranges::any_of(networksOfProxies, isInside) && IsIPAddress(address);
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
