#pragma once

#include "foundation/sstring.h"

class RunContext;

// The name of the local table that gets the rows of the report element that is being computed. Whoever asks for the
// element names it.
sstring GetReportTableName(RunContext& ctx);
