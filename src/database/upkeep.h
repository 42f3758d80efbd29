#pragma once

#include <string>
#include <vector>

class Profile;
class SQLDatabase;

// For whoever has changed the log entries of a database, or how their profile keeps them: brings up to date all that
// follows from them. These are the derived tables, the tables on a database server, and the indices. The caller has the
// write lock, and has written the database's info.
void UpdateAllTables(SQLDatabase& database);
// The steps in which it shows its progress.
std::vector<std::string> GetUpkeepSteps(const Profile& profile);
