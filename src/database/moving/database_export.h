#pragma once

#include <string>

class SQLDatabase;

// Writes the database as a folder of text files, which export_files.cpp describes. An empty folder or an older export
// is replaced when the new one is complete; any other folder is refused.
void ExportDatabase(SQLDatabase& database, const std::string& directory);
