#pragma once

#include <string_view>

// Names and values with a meaning of their own in .cfg text.
inline constexpr std::string_view anonymousNodeName = "uttl_int";         // of a group without a name
inline constexpr std::string_view namePlaceholder = "_name_placeholder";  // of a node that waits for its name
inline constexpr std::string_view noValue = "_no_value";                  // of an entry "name ;"
