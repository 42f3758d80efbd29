#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>

#include "config/sql_names.h"

// Columns by the names of their tables, all in small letters.
using TableColumns = std::map<std::string, std::set<std::string>>;

// The first of these columns that a question for a database server compares with a text; empty when it does so with
// none of them.
std::string FindTextComparison(SQLServerType server, std::string_view statement, const TableColumns& columns);
