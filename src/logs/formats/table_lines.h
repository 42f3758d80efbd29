#pragma once

#include <cstdint>
#include <string_view>

// What lines of a table with separators are, before anybody knows its columns.

// What may stand above the names of the columns: spreadsheets write "sep=;" there, and rows of a database begin with
// the mark.
bool IsAboveHeading(std::string_view line);
inline constexpr std::string_view databaseTableMark = "#Software: Korvane ODBC Query Exporter";

// What may stand between the columns of a table.
inline constexpr std::string_view tableSeparators[] = {",", ";", "\t", "|"};
// How many values of a row are not empty.
int32_t CountFilledValues(std::string_view line, std::string_view separator);
// Whether a row has none. Spreadsheets write hundreds of them below their tables.
bool IsBlankRow(std::string_view line);
