#pragma once

#include <string>
#include <vector>

class DatabaseFieldSet;
class Profile;
class SQLDatabase;
class UploadProgress;
struct SQLServer;

// Brings the items, hierarchies and sessions of the server up to date with those here, which are up to date themselves.
// How far they are is noted in the database's info, but for sessions, which have a file of their own.
void UpdateTableCopies(SQLDatabase& database, UploadProgress& progress);
// Lets the next update make them anew.
void ForgetTableCopies(SQLDatabase& database);

// The names of all tables that the profile has on a server, without prefix and suffix.
std::vector<std::string> GetServerTableNames(Profile& profile, const SQLServer& server);
// Among them: the one with the texts of a field, and a view.
std::string GetServerItemTable(const SQLServer& server, const DatabaseFieldSet& fields, int field);
inline constexpr const char* sessionsView = "sessions_join";
