/*
 * Maps the database type of a profile to a server type, and field names to names that tables can
 * use. MakeSqlColumnName first lets GetNameInTables avoid the names with a meaning of their own,
 * then looks the result up among the keywords to see whether it needs quotes.
 */
#include "config/sql_names.h"

#include <string>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/process_state.h"
#include "config/profile.h"

namespace {

constexpr const char* typeOption = "database.options.server.type";
constexpr std::string_view withFieldIndices = "internal";

}  // namespace

SQLServerType GetSQLServerType(const Profile& profile) {
  // A profile that names no type counts as "internal_sql", and so has no field indices.
  return GetSQLServerType(profile.GetOption(typeOption, "internal_sql"));
}

SQLServerType GetSQLServerType(std::string_view type) {
  if (type == "mysql") return SQLServerType::MySQL;
  if (type == "odbc_mssql") return SQLServerType::MSSQL;
  if (type == "odbc_oracle") return SQLServerType::Oracle;
  if (type == "internal_sql" || type == withFieldIndices) return SQLServerType::Internal;
  throw PlainError("Unknown database type: " + std::string(type));
}

bool HasFieldIndices(const Profile& profile) {
  return profile.GetOption(typeOption) == withFieldIndices;
}

ConfigNode* GetSqlKeywords(RunContext& ctx) {
  return ctx.processState.root->GetSubnodeByPath("sql_keywords", IfMissing::Raise);
}

// "_size" becomes "Ssize" and "loadorder" becomes "Sloadorder", while "date_time" in any case
// becomes "bottomleveldate".
std::string GetNameInTables(std::string_view fieldName) {
  if (EqualsIgnoreCase(fieldName, "date_time")) return "bottomleveldate";
  if (fieldName.starts_with('_')) return "S" + std::string(fieldName.substr(1));
  const bool isTaken = EqualsIgnoreCase(fieldName, "bottomleveldate") || EqualsIgnoreCase(fieldName, "loadorder");
  return (isTaken ? "S" : "") + std::string(fieldName);
}

sstring MakeSqlColumnName(RunContext& ctx, std::string_view name, SQLServerType serverType) {
  const sstring column = GetNameInTables(name);
  // The keywords are nodes named in capitals, hence the conversion. If "ORDER" is among them,
  // "order" gets backquotes for MySQL and double quotes for the others.
  if (!GetSqlKeywords(ctx)->FindSubnode(ToUpperASCII(column))) return column;
  char quote = serverType == SQLServerType::MySQL ? '`' : '"';
  return quote + column + quote;
}
