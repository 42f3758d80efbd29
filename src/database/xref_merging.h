#pragma once

#include <cstdint>
#include <string>

#include "database/xref_tables.h"

// Each update adds rows for keys that the table already has. When it has grown to twice its size, they become one
// again, which costs about as much as the updates did. Returns how many there are then.
uint64_t MergeXrefRows(DatabaseFiles& files, const XrefTable& xref);
// The name of the new table until it is in its place.
std::string GetNameWhileMerging(const XrefTable& xref);
