#pragma once

#include <string>
#include <string_view>

#include "base/sstring.h"

class ConfigNode;
class Profile;
class RunContext;

// Where a database can have its log entries ("database.options.server.type"): on a server, or in tables of its own.
enum class SQLServerType { MySQL = 0, MSSQL = 1, Oracle = 2, Internal = 3 };

// Raises when the profile's database is none of these.
SQLServerType GetSQLServerType(const Profile& profile);
SQLServerType GetSQLServerType(std::string_view typeOption);

// Whether a database in tables of its own also has an index of each field, by which reports find what is rare.
bool HasFieldIndices(const Profile& profile);

// The words, in capitals, that need quotes as a name because they have a meaning in SQL.
ConfigNode* GetSqlKeywords(RunContext& ctx);

// What columns and tables of a database field are called: its name, or a similar one when that has another meaning
// there.
std::string GetNameInTables(std::string_view fieldName);
// The column of a database field: its name, made safe for the server.
sstring MakeSqlColumnName(RunContext& ctx, std::string_view name, SQLServerType serverType);
