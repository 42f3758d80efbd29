#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "base/sstring.h"

// Passwords and keys that are given as options must not reach a log, a message or a file that others read.

// Whether an option or parameter of this name holds a secret.
bool IsSecretName(std::string_view name);

// An address such as ftp://user:password@host/file, without its password.
std::string HideAddressPassword(std::string text);
// Command-line words as others may see them: secrets are shown as "*****".
std::vector<sstring> HideSecrets(std::span<const sstring> words);
// The same as one text for a log or a message, with a blank before each word.
sstring DescribeArguments(std::span<const sstring> words);
