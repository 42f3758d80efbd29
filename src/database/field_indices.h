#pragma once

#include <vector>

#include "database/main_table.h"

class SQLDatabase;

// The indices of the main table. Reports and queries use them to find the entries with a rare item, whoever made them.

// The columns that can have one.
std::vector<MainTableColumn> GetIndexedColumns(const DatabaseFieldSet& fields);
// Makes the indices of these columns anew.
void MakeFieldIndices(SQLDatabase& database, const std::vector<MainTableColumn>& columns);
// Brings all that exist up to date, so that no report has to. Where the profile wants an index of each field, those
// that are missing are made.
void UpdateFieldIndices(SQLDatabase& database);

constexpr const char* indexingStep = "indexing_main_table";  // in which they show their progress
