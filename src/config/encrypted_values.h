#pragma once

#include <string_view>

#include "base/sstring.h"

// Secrets that must be stored, such as the password of an FTP server, are encrypted under a random key that each
// installation makes for itself (the file EncryptionKey, readable for its owner only). An encrypted value is a marker
// followed by hexadecimal digits. A value from another installation cannot be read.

sstring EncryptText(std::string_view text);
// Raises an error when the value was changed or belongs to another key.
sstring DecryptText(std::string_view encrypted);
// A text that is not in the encrypted form is returned as it is.
sstring DecryptIfEncrypted(std::string_view text);

// A text that only this installation can compute from the given one, and from which nobody learns anything about it.
std::string SignText(std::string_view text);
