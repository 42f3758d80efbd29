#pragma once

#include <string>
#include <vector>

class ConfigNode;

// Tables call their columns anything, so that their values tell what they hold.

// The log fields with a column, and their values in the lines, without empty ones.
struct ColumnValues {
  std::string field;
  std::vector<std::string> values;
};
std::vector<ColumnValues> ReadColumnValues(ConfigNode* profile, const std::vector<std::string>& lines);

// Notes in the format of the profile which columns hold the date and the time: log.format.date_column and
// log.format.time_column. `hasDates`: a column with dates is known by its name, and at most one with times is missing.
// Returns false when there is none to note.
bool FindDateColumns(ConfigNode* profile, const std::vector<ColumnValues>& columns, bool hasDates);

// Adds columns that hold numbers to those that may be counted: sizes, which are counted unless somebody says otherwise;
// with `ofAnyName` all others, too, for users to choose.
void OfferNumbers(ConfigNode* profile, const std::vector<ColumnValues>& columns, bool ofAnyName);

// IIS writes the time that a request took as whole milliseconds, others as seconds with a fraction: these need the
// filter seconds_to_milliseconds of the format, which goes from all other profiles.
void ChooseUnitOfTime(ConfigNode* profile, const std::vector<ColumnValues>& columns);
