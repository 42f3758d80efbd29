#pragma once

#include <memory>

#include "engine/sql/ksql_query.h"
#include "engine/tables/table.h"

// The table of this name, as a query with this alias sees it. Older queries call the main table "%main_table".
std::unique_ptr<Table> OpenKSQLTable(DatabaseFiles& database, const std::string& name, const std::string& alias);

// What a query reads its rows from: one table, or several that are joined.
std::unique_ptr<Table> GetJoinedTable(DatabaseFiles& database, const KSQLQuery& query);

// The column that a query means. Raises when there is none.
colnum_t FindKSQLColumn(Table& table, const KSQLColumn& column);
