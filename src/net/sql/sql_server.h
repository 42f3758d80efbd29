#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>

#include "config/sql_names.h"

class ConfigNode;

// A database server of another program, where profiles can keep their log entries (database.options.server).
struct SQLServer {
  SQLServerType type = SQLServerType::MySQL;
  std::string host;        // MySQL
  uint16_t port = 0;       // 0: the usual one
  std::string socket;      // MySQL, in place of host and port
  std::string dataSource;  // ODBC: as odbc.ini names it
  std::string username;
  std::string password;
  std::string database;
  std::string tablePrefix, tableSuffix;  // several profiles can share a database
  unsigned timeout = 600;                // seconds that it may take to answer a statement
  // Whether rows reach it in files: "load data infile", "bulk insert", or the program sqlldr.
  bool readsLoadFiles = false;
  std::string loadDirectory, loadDirectoryOnServer;  // where we write them, and the same place as the server names it
  std::set<std::string> keywords;                    // in capitals

  // As in "db.example.com:3306", for messages.
  std::string GetName() const;
  // With prefix and suffix, without quotes; in small letters, because some servers know no others.
  std::string GetFullTableName(std::string_view name) const;
  // How long the name of a table, column or index can be.
  size_t GetLongestName() const;
  // A name of a table, column or database as it stands in a statement: in quotes where the server needs them.
  std::string QuoteName(std::string_view name) const;
};

// The server of the profile. Raises when an option that it needs is missing, or makes no sense.
SQLServer GetSQLServer(const Profile& profile);
// The same for a node that is like database.options.server of the profile of this name.
SQLServer GetSQLServer(std::string_view profileName, ConfigNode* options);

// A text as it stands in a statement, with its quotes.
std::string QuoteText(SQLServerType type, std::string_view text);
