#pragma once

#include <string>
#include <string_view>

// Adds a text to a line of comma-separated ones: in quotes, when it holds a comma, a quote or a line end.
void AppendCsvText(std::string& line, std::string_view text);
// The same in quotes whatever it holds. Two of them stand for one.
void AppendInQuotes(std::string& line, std::string_view text);
