#pragma once

#include <cstdint>

class SQLDatabase;
struct ReportView;

// Removes the log entries that the view shows, and counts them. All others are numbered anew, so that everything made
// from the main table has to be made anew, too.
uint64_t RemoveDatabaseData(SQLDatabase& database, const ReportView& view);
