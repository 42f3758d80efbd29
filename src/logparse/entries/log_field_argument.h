#pragma once

#include <string>

#include "fields/log_fields.h"
#include "foundation/errors.h"
#include "logparse/entries/log_parse_state.h"
#include "script/interp/builtin.h"

// The entry that the script reads and changes. Raises when no log line is being handled.
inline LogEntry& CurrentEntry(Call& call) {
  LogEntry* entry = call.ctx.State<LogParseState>().currentEntry;
  if (!entry) {
    RaiseText(call.ctx, std::string(call.Name()) + "() reads the log line that is being processed, and there is none");
  }
  return *entry;
}

enum class IfUnknownField : bool { ReturnMinusOne, Add };

// The number of the log field that an argument names. It is looked up once for each place in a script and
// profile. Uses the Prepared slot of the call.
inline int LogFieldArgument(Call& call, size_t argument, IfUnknownField ifUnknown) {
  struct Known {
    int number = -1;
    uint64_t profileStamp = 0;
  };
  auto find = [&] {
    std::string_view name = call.Text(argument);
    return ifUnknown == IfUnknownField::Add ? GetLogFieldNum(call.ctx, name) : FindLogField(call.ctx, name);
  };
  if (!call.Constant(argument)) return find();
  Known& known = call.Prepared<Known>([] { return Known(); });
  uint64_t stamp = call.ctx.State<LogParseState>().layout.profileStamp;
  if (known.number == -1 || known.profileStamp != stamp) known = {find(), stamp};
  return known.number;
}
