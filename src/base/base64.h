#pragma once

#include <string>
#include <string_view>

// In one line.
std::string EncodeBase64(std::string_view bytes);
