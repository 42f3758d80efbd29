#pragma once

#include <string>
#include <string_view>

class FormatFields;

// The first line of a table has the names of its columns, which may be called anything.

// Gives each column the log field that it has in the profile. `hasDate`: a line above the table has told the date.
void ReadTableHeading(FormatFields& fields, std::string_view heading, bool hasDate);
// For a new profile gives each column a log field of the type that its name suggests: what its values are is to be
// seen. Columns with dates and times are texts like all others.
void AddColumnsByName(FormatFields& fields, std::string_view heading);
void AddUnnamedColumn(FormatFields& fields, int column);
// The log field of a column without a heading. Only a profile that has this field keeps the column.
std::string NameOfUnnamed(int column);
