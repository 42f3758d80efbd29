/*
 * Packs dotted addresses into five bytes and back, flagging parts of zero in the first byte.
 */
#include "engine/items/packed_ip_address.h"

#include <charconv>

namespace {

constexpr int parts = 4;
constexpr char packedZero = 0x2A;

}  // namespace

// On false, some of the packed bytes may already be written.
bool PackIpAddress(std::string_view text, char* packed) {
  unsigned flags = 1;
  const char* p = text.data();
  const char* end = p + text.size();
  for (int part = 0; part < parts; part++) {
    if (part > 0 && (p == end || *p++ != '.')) return false;
    if (p == end || *p < '0' || *p > '9') return false;
    unsigned char value;
    auto [behind, error] = std::from_chars(p, end, value);
    // Refuses parts above 255 and leading zeros: 01 would come back as 1.
    if (error != std::errc() || (*p == '0' && behind != p + 1)) return false;
    if (value == 0) flags += 16u << part;
    packed[1 + part] = value == 0 ? packedZero : static_cast<char>(value);
    p = behind;
  }
  packed[0] = static_cast<char>(flags);
  return p == end;
}

void UnpackIpAddress(const char* packed, char* text) {
  char* p = text;
  for (int part = 0; part < parts; part++) {
    if (part > 0) *p++ = '.';
    // Only the flag decides, because a part of 42 is stored as 2A too.
    bool isZero = packed[0] & (16 << part);
    p = std::to_chars(p, p + 3, isZero ? 0 : static_cast<unsigned char>(packed[1 + part])).ptr;
  }
  *p = '\0';
}
