#pragma once

#include "logparse/entries/log_entry.h"

// The filters of a profile are script text. They run on every entry and may read and change its fields; one that
// answers "reject" drops the entry, one that answers "done" accepts it without asking the filters behind it.

// log.filter_preprocessor: runs on the raw line, before anything is read from it.
FilterResult ApplyPreprocessorFilter(RunContext& ctx, LogEntry& entry);
// log.parsing_filters: right after the fields were read from the line.
FilterResult ApplyParsingFilters(RunContext& ctx, LogEntry& entry);
// log.filters: when the entry is complete.
FilterResult ApplyLogFilters(RunContext& ctx, LogEntry& entry);
