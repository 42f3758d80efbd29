#pragma once

#include <optional>
#include <string_view>

// The number that a value of a table is in all of its characters, as programs write it or people do: 1234.5, 1e-05,
// 1,234.50, 1'234.50; with a comma before the decimals 1.234,50 and 1 234,50. Nothing for "5 kg".
enum class DecimalSign : char { Point = '.', Comma = ',' };
std::optional<double> ReadTableNumber(std::string_view text, DecimalSign decimalSign);
