#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// True for a dotted IPv4 address: digits and exactly three dots, never two in a row. The size of the groups is not
// tested.
bool IsNumericIPAddress(std::string_view text);

// Whether it is an address that a program can connect to, of either kind: "192.168.1.5", "2001:db8::5".
bool IsIPAddress(std::string_view text);

// Whether who has this address may ask for somebody else: a machine of an own network, be it a proxy or somebody in the
// same building, or one of a content network, from which no visitor comes.
bool MayBeProxy(std::string_view address);

// The number of a dotted address: 10.1.0.0 is 10 * 2^24 + 2^16. Parts that are missing count as 0.
uint32_t IPStringToNumber(std::string_view text);
std::string NumberToIPString(uint32_t number);
