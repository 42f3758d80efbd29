#pragma once

#include <string>
#include <string_view>

#include "base/sstring.h"

// Converts a text between two character sets, with the names that iconv knows. What the target cannot represent is
// left out. An unknown character set raises an error.
sstring ConvertCharset(std::string_view text, const sstring& from, const sstring& to);

// To and from the 16-bit characters of ODBC. Characters that cannot be converted are left out.
std::u16string ConvertUTF8ToUCS2(std::string_view text);
std::string ConvertUCS2ToUTF8(std::u16string_view text);

// Takes the first character off a UTF-8 text, which must not be empty. A byte that belongs to none gives U+FFFD.
std::string_view TakeCharacter(std::string_view& text);

// Texts of logs, which may mix character sets: bytes that are no UTF-8 are taken for characters of Windows-1252. With
// `buffer` for the text where that changes it.
std::string_view ToUTF8(std::string_view text, std::string& buffer);
