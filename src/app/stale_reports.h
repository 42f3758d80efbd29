#pragma once

#include "app/actions.h"

// Deletes what was made from the database of the current profile and will not hold after this change.
void DeleteStaleReports(RunContext& ctx, DatabaseChange change);
