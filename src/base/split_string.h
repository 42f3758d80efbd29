#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/sstring.h"

// The pieces between the dividers, empty ones included: always one more than there are dividers. Without a divider
// the text is one piece.
std::vector<sstring> SplitString(std::string_view text, std::string_view divider);
// What stands between blanks and ends of lines, however many there are.
std::vector<std::string> SplitWords(std::string_view text);
