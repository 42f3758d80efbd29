#pragma once

#include <ostream>

class SQLDatabase;

// Prints how much room each part of a database takes: after a line with the name of its profile a name, " = " and a
// value in each line. The names are those of the files of earlier versions, whose main table had several segments.
void PrintDatabaseStatistics(SQLDatabase& database, std::ostream& out);
