#pragma once

#include <string>
#include <string_view>

class DatabaseFiles;

// A name for a table that is to end with its object (see LocalFileTable::SetDropOnClose). Threads may ask for names at
// once.
std::string NewTemporaryTableName();
// Whether it is the name of such a table, or of what a process is just making.
bool IsTemporaryTableName(std::string_view name);

// Deletes such tables whose process was killed, and what it left of tables that it was just making.
void RemoveAbandonedTables(const DatabaseFiles& database);
