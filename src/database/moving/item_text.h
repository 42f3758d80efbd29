#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// An item as a line of an exported database: see export_files.cpp.

// Appends the line. Returns whether the text was changed for it.
bool AppendItemLine(std::string& lines, uint32_t itemnum, std::string_view text);
// The text that was changed.
std::string RestoreItemText(std::string_view changed);
// Splits a line. False when it has no number in front of "=".
bool SplitItemLine(std::string_view line, uint32_t& itemnum, std::string_view& text);
