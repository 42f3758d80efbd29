#pragma once

#include <string>
#include <string_view>

class DatabaseFiles;
// Names of tables, columns and indices become names of files. Raises for one that would lead elsewhere.
void CheckTableFileName(std::string_view name);
// The directory of a table, without a "/" at its end.
std::string GetTableDirectory(const DatabaseFiles& database, std::string_view name);
// The lock that whoever uses the indices of a table holds, since he finds them by their paths.
std::string GetIndexLockPath(const std::string& tableDirectory);

void RemoveTableDirectory(const std::string& directory);
// Puts a new table in the place of an older one, if there is one. At each moment there is one or the other.
void ReplaceTableDirectory(const std::string& directory, const std::string& newDirectory);
