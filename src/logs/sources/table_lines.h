#pragma once

#include <string_view>

// What lines of a table with separators are, before anybody knows its columns.

// What may stand above the names of the columns: spreadsheets write "sep=;" there, and rows of a database begin with
// the mark.
bool IsAboveHeading(std::string_view line);
inline constexpr std::string_view databaseTableMark = "#Software: Korvane ODBC Query Exporter";

// Whether a row has no value. Spreadsheets write hundreds of them below their tables.
bool IsBlankRow(std::string_view line);
