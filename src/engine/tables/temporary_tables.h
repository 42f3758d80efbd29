#pragma once

#include <string>

class DatabaseFiles;
// A name for a table that is to end with its object (see LocalFileTable::SetDropOnClose). Threads may ask for names at
// once.
std::string NewTemporaryTableName();

// Deletes such tables whose process was killed, and what it left of tables that it was just making.
void RemoveAbandonedTables(const DatabaseFiles& database);
