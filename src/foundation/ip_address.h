#pragma once

#include <string_view>

// True for a dotted IPv4 address: digits and exactly three dots, never two in a row. The size of the groups is not
// tested.
bool IsNumericIPAddress(std::string_view text);
