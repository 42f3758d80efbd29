#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "net/remote_file_client.h"

// What FTP servers answer to "MLSD". Times are exact.
std::vector<RemoteFile> ParseMachineListing(std::string_view listing);

// What they answer to "LIST", which was made for people: in the style of Unix or DOS, with dates in many forms. Those
// are not exact and are left out. When no line can be read, `strangeLine` is the first one.
std::vector<RemoteFile> ParseListing(std::string_view listing, std::string& strangeLine);

// A time such as "20240305101500.123", in seconds since 1970; 0 when it is none.
int64_t ParseFtpTime(std::string_view text);
