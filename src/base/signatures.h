#pragma once

#include <string_view>

// Whether the bytes were signed with the Ed25519 key that belongs to this public key, which is written as in its PEM
// file, without the first and the last line. False also when the text is no such key.
bool IsSignedWithKey(std::string_view bytes, std::string_view signature, std::string_view publicKey);
