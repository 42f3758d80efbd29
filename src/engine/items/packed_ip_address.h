#pragma once

#include <cstddef>
#include <string_view>

// An IP address such as 10.0.2.1 in five bytes without a NUL: a byte 1, plus 10, 20, 40 or 80 (hexadecimal) for a
// first, second, third or fourth part of 0, and the four parts, with 2A for 0.
inline constexpr size_t packedIpAddressSize = 5;
inline constexpr size_t longestIpAddress = 15;

// False for a text that unpacking would not give back as it was.
bool PackIpAddress(std::string_view text, char* packed);
// The text gets a NUL at its end.
void UnpackIpAddress(const char* packed, char* text);
