#include "base/ip_address.h"

#include <charconv>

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
