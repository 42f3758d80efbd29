#pragma once

#include <string>
#include <string_view>

// In one line.
std::string EncodeBase64(std::string_view bytes);
// White space around the text is no part of it. Empty for what is no base64.
std::string DecodeBase64(std::string_view text);
