#pragma once

#include "logs/entries/log_entry.h"
#include "script/interp/value.h"

class Profile;

// The filters of a profile are script text. They run on every entry and may read and change its fields; one that
// answers "reject" drops the entry, one that answers "done" accepts it without asking the filters behind it.

// log.filter_preprocessor: runs on the raw line, before anything is read from it.
FilterResult ApplyPreprocessorFilter(LogEntry& entry);
// log.parsing_filters: right after the fields were read from the line. Where they are what reads it, the entry gets its
// visitor behind them.
FilterResult ApplyParsingFilters(LogEntry& entry);
// log.filters: when the entry is complete.
FilterResult ApplyLogFilters(LogEntry& entry);

// Runs a script of the profile, which becomes the current one, and stays so when the script chooses another.
Value RunLogScript(Profile& profile, ConfigNode* script);
