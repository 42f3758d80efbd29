/*
 * Finds the entry and entries that the LogScriptState of a call holds, raising an error where
 * there are none, and turns the name of a field into its number, kept for constant names while the
 * layout stays the same.
 */
#include "logs/entries/log_field_argument.h"

#include <string>

#include "base/errors.h"
#include "config/profile.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_entries.h"

[[noreturn]] static void RaiseNoLine(Call& call) {
  throw PlainError(std::string(call.Name()) + "() reads the log line that is being processed, and there is none");
}

LogEntry& CurrentEntry(Call& call) {
  LogEntry* entry = call.ctx.State<LogScriptState>().currentEntry;
  if (!entry) RaiseNoLine(call);
  return *entry;
}

LogEntries& CurrentEntries(Call& call) {
  LogEntries* entries = call.ctx.State<LogScriptState>().entries;
  if (!entries) RaiseNoLine(call);
  return *entries;
}

int LogFieldArgument(Call& call, size_t argument, IfUnknownField ifUnknown) {
  struct Known {
    int number = -1;
    std::shared_ptr<const LineLayout> layout;  // in which the field has this number
  };
  Profile& profile = CurrentEntries(call).GetProfile();
  auto find = [&] {
    std::string_view name = call.Text(argument);
    if (ifUnknown == IfUnknownField::Add) return GetLogFieldNum(profile, name);
    return profile.GetLogFields().FindField(name);
  };
  if (!call.Constant(argument)) return find();
  Known& known = call.Prepared<Known>([] { return Known(); });
  // A -1 is looked up again on the next call, since the field may have been added meanwhile.
  if (known.number == -1 || known.layout != GetLineLayout(profile)) {
    known.number = find();
    // Read after find(), which may add a field. Holding the layout keeps its address from being
    // reused, so comparing pointers is enough.
    known.layout = GetLineLayout(profile);
  }
  return known.number;
}
