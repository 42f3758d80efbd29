#pragma once

#include "engine/sql/ksql_query.h"
#include "engine/tables/local_file_table.h"

// Runs the part of a query that begins with "select".

// Into a new table of this name, which takes the place of an older one. It stays when the caller closes it, and is gone
// when it could not be completed. A temporary one ends with its object. So many groups of rows are formed at once; 0 is
// as many as suit the size of the table.
std::unique_ptr<LocalFileTable> SelectIntoNewTable(DatabaseFiles& database, const KSQLQuery& query,
                                                   const std::string& name, bool isTemporary,
                                                   uint32_t groupsAtOnce = 0);
// To the end of a table that exists. Its columns are filled in their order, whatever their names are. The order that
// the query asks for becomes that of the whole table. The rows count when the caller closes the table.
void SelectIntoTable(const KSQLQuery& query, LocalFileTable& target);
