#pragma once

#include "tables/ksql/ksql_query.h"
#include "tables/local_file_table.h"

// The description of a column that "create table" names, for the header of the table.
ConfigNode* MakeKSQLColumnNode(RunContext& ctx, const KSQLCreateColumn& column);

// Runs the part of a query that begins with "select".

// Into a new table of this name, which takes the place of an older one, and may end with its object.
std::unique_ptr<LocalFileTable> SelectIntoNewTable(RunContext& ctx, const KSQLQuery& query, const sstring& name,
                                                   bool dropOnClose);
// To the end of a table that exists. Its columns are filled in their order, whatever their names are. The order that
// the query asks for becomes that of the whole table.
void SelectIntoTable(RunContext& ctx, const KSQLQuery& query, LocalFileTable& target);
