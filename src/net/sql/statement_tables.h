#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>

#include "config/sql_names.h"

// Names in a statement for a database server, in small letters, as far as they may be those of tables: without quotes,
// and without the database in front.
struct StatementTables {
  // All but those that select, show, explain or describe stand before: it may change or delete these.
  std::set<std::string> changed;
  // Among them, where rows are changed: what the statement says first. These may also be names of views, and of parts
  // of the statement, whose rows belong to other tables.
  std::set<std::string> targets;
  // Whole databases that it may change or delete.
  std::set<std::string> databases;
  // For each part that has a name, such as "o" in "with o as (select ...)", all names in it.
  std::map<std::string, std::set<std::string>> parts;
  std::set<std::string> all;
};

StatementTables FindStatementTables(SQLServerType server, std::string_view statement);
