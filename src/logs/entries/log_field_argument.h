#pragma once

#include <memory>

#include "script/interp/builtin.h"

class LogEntries;
class LogEntry;
struct LineLayout;

// For the built-ins by which scripts work on log entries. All of them raise when no log line is being handled.

// The entry that a filter reads and changes.
LogEntry& CurrentEntry(Call& call);
// The entries of the log run that the script belongs to.
LogEntries& CurrentEntries(Call& call);

enum class IfUnknownField : bool { ReturnMinusOne, Add };

// The number of the log field that an argument names. It is looked up once for each place in a script. Uses the
// Prepared slot of the call.
int LogFieldArgument(Call& call, size_t argument, IfUnknownField ifUnknown);
