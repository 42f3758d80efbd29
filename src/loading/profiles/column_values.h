#pragma once

#include <string>
#include <vector>

#include "logs/formats/date_columns.h"

class ConfigNode;

// Tables call their columns anything, so that their values tell what they hold.

// The log fields, in the order of the profile, and the values that those with a column have in the lines.
std::vector<ColumnValues> ReadColumnValues(ConfigNode* profile, const std::vector<std::string>& lines);

// Decides what the columns of a table with so many rows are, whose log fields have the types that their names suggest:
// only those keep such a type whose values fit. Where the date and the time stand is noted in log.format.date_column
// and log.format.time_column, which are empty where there is none. All other log fields with a column go.
void DecideColumns(ConfigNode* profile, const std::vector<ColumnValues>& columns, size_t rowCount);

// Adds columns that hold numbers to those that may be counted: sizes, which are counted unless somebody says otherwise;
// with `ofAnyName` all others, too, for users to choose.
void OfferNumbers(ConfigNode* profile, const std::vector<ColumnValues>& columns, bool ofAnyName);

// Filters of the format that change the time which a request took go from profiles that do not need them: all where no
// column has it, and seconds_to_milliseconds where it is in whole milliseconds, as IIS writes it.
void ChooseFiltersOfTime(ConfigNode* profile, const std::vector<ColumnValues>& columns);
