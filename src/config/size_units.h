#pragma once

#include <cstdint>
#include <string_view>

class RunContext;

// 1024, or 1000 when the profile shows byte counts in powers of ten.
unsigned GetByteUnitBase(RunContext& ctx);

// The bytes of a size such as "500 MB". A number without a unit is in kilobytes; "512 bytes" are bytes.
// A size that does not fit gives the largest number.
uint64_t ParseSizeWithUnits(RunContext& ctx, std::string_view text);
