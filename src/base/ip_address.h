#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// True for a dotted IPv4 address: digits and exactly three dots, never two in a row. The size of the groups is not
// tested.
bool IsNumericIPAddress(std::string_view text);

// The number of a dotted address: 10.1.0.0 is 10 * 2^24 + 2^16. Parts that are missing count as 0.
uint32_t IPStringToNumber(std::string_view text);
std::string NumberToIPString(uint32_t number);
