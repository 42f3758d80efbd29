#pragma once

#include <cstdint>
#include <string>

#include "base/dates.h"

// Times in the form of SQL, "2024-03-05 14:03:09", by the clock that the seconds were counted by.
ShortText<20> FormatSQLTime(int64_t secondsSince1970);
// The same for a statement, in the form that all servers know, whatever their language and the layout of their dates.
std::string QuoteSQLTime(int64_t secondsSince1970);
// 0 for what is no date with time. Fractions of a second are left out.
int64_t ParseSQLTime(std::string_view text);
