#pragma once

#include "reports/queried_entries.h"

class SQLConnection;

// Asks the server that has the rows of the main table for the log entries of a query, as far as they are in these
// ranges, and leaves them in a temporary table.
QueriedEntries FetchEntries(SQLDatabase& database, SQLConnection& server, const EntriesQuery& query,
                            const RowRanges& ranges);
