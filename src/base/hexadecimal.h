#pragma once

#include <string>
#include <string_view>

// Two lower-case digits for each byte.
std::string ToHexadecimal(std::string_view bytes);
// False when the text is no such pairs of digits.
bool FromHexadecimal(std::string_view digits, std::string& bytes);
