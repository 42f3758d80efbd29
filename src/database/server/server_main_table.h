#pragma once

#include <cstdint>
#include <string>

#include "database/main_table.h"
#include "database/table_access.h"
#include "engine/tables/row_ranges.h"

class SQLConnection;
class SQLDatabase;

// The main table of a profile whose log entries lie on a database server. There it has the columns of main_table.h, and
// loadorder as its key. Items stand in it by their numbers.

// Before rows are added: deletes what was left behind those that count, or makes the table anew when none do. Returns
// how many rows the server has. Raises when some of them are gone.
uint64_t PrepareServerMainTable(SQLDatabase& database);

// Raises when the server lacks rows that only it should have.
void CheckServerRows(SQLConnection& server, uint64_t numRows);

// Reads rows from the server as ForEachBlock does from the table here.
void ReadServerRows(SQLConnection& server, LocalFileTable& mainTable, RowRange rows, const RowBlockBody& body);
// Makes an index on a column, if there is none. The server keeps it up to date.
void IndexServerColumn(SQLConnection& connection, const MainTableColumn& column);

// Puts rows from the server back into the table here.
void FetchRows(SQLConnection& server, LocalFileTable& mainTable, RowRange rows);
