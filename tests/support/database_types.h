#pragma once

#include <gtest/gtest.h>

#include <map>
#include <string>

#include "support/mariadb_server.h"

// What databases promise they keep with own tables and on a server: tests of it are TEST_P with these as parameter.
inline const char* const databaseTypes[] = {"internal_sql", "mysql"};
#define INSTANTIATE_FOR_DATABASE_TYPES(Test)                                      \
  INSTANTIATE_TEST_SUITE_P(DatabaseTypes, Test, testing::ValuesIn(databaseTypes), \
                           [](const auto& test) { return std::string(test.param); })

// The options below "database.options.server" of a profile with such a database, which is empty.
inline std::map<std::string, std::string> GetServerOptions(const std::string& type) {
  if (type == "internal_sql") return {{"type", type}};
  MariaDBServer::Get().Run("drop database if exists test");
  return {{"type", type}, {"hostname", MariaDBServer::GetHostName()}, {"database_name", "test"}};
}

// The same for the text of a profile: "{ type = ... }".
inline std::string GetServerGroup(const std::string& type) {
  std::string group = "{";
  for (const auto& [option, value] : GetServerOptions(type)) group += " " + option + " = \"" + value + "\"";
  return group + " }";
}

// To be called when a process that wrote such a database was killed.
inline void AwaitServer(const std::string& type) {
  if (type != "internal_sql") MariaDBServer::Get().AwaitEndOfConnections();
}
