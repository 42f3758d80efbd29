#pragma once

#include "tables/ksql/ksql_query.h"
#include "tables/local_file_table.h"

// Runs the part of a query that begins with "select".

// Into a new table of this name, which takes the place of an older one. It ends with its object, unless the caller
// wants to keep it: a table that could not be completed is gone.
std::unique_ptr<LocalFileTable> SelectIntoNewTable(RunContext& ctx, DatabaseFiles& database, const KSQLQuery& query,
                                                   const sstring& name);
// To the end of a table that exists. Its columns are filled in their order, whatever their names are. The order that
// the query asks for becomes that of the whole table.
void SelectIntoTable(RunContext& ctx, const KSQLQuery& query, LocalFileTable& target);
