#include "base/hexadecimal.h"

static constexpr std::string_view hexDigits = "0123456789abcdef";

std::string ToHexadecimal(std::string_view bytes) {
  std::string digits;
  digits.reserve(2 * bytes.size());
  for (unsigned char byte : bytes) {
    digits += hexDigits[byte >> 4];
    digits += hexDigits[byte & 15];
  }
  return digits;
}

bool FromHexadecimal(std::string_view digits, std::string& bytes) {
  bytes.clear();
  if (digits.size() % 2 != 0) return false;
  for (size_t i = 0; i < digits.size(); i += 2) {
    size_t high = hexDigits.find(digits[i]);
    size_t low = hexDigits.find(digits[i + 1]);
    if (high == hexDigits.npos || low == hexDigits.npos) return false;
    bytes += static_cast<char>(high << 4 | low);
  }
  return true;
}
