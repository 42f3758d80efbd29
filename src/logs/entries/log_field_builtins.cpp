/*
 * Lets scripts read and change the fields of the current entry and see its line and the pathname
 * of the log. The table at the end ties each script name to its function, which reaches the entry
 * through the LogScriptState of the call. Without a log line current_log_pathname answers with a
 * fixed text, while the others raise. Changes go straight into the entry.
 */
#include <map>
#include <string>

#include "base/files.h"
#include "config/log_fields.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_entry.h"
#include "logs/entries/log_field_argument.h"
#include "script/interp/builtin.h"

// The built-ins by which a script reads and changes the log entry that is being handled. The parser writes
// "page" and "page = x" as get_log_field and set_log_field where a name is a log field.

namespace {

Value GetLogField(Call& call) {
  int field = LogFieldArgument(call, 0, IfUnknownField::Add);
  std::string_view value = CurrentEntry(call).GetFieldValue(field);
  if (call.Tracing()) call.Trace("$lang_messages.MSG_GOT_LOG_FIELD_VALUE", {call.Text(0), value});
  return Value::Borrowed(value);
}

Value SetLogField(Call& call) {
  std::string_view value = call.Text(1);
  CurrentEntry(call).SetField(LogFieldArgument(call, 0, IfUnknownField::Add), value);
  if (call.Tracing()) call.Trace("$lang_messages.MSG_SET_LOG_FIELD", {call.Text(0), value});
  return {};
}

Value CurrentLogLine(Call& call) {
  return Value::Borrowed(CurrentEntry(call).Line());
}

Value CurrentLogPathname(Call& call) {
  const LogEntries* entries = call.ctx.State<LogScriptState>().entries;
  return entries && !entries->logPathname.empty() ? Value(entries->logPathname) : Value("(unknown -- no log source)");
}

// "name->value|name->value". The pairs may also stand on lines of their own, in a file too: "file:/path".
using ValueMap = std::map<std::string, std::string, std::less<>>;
ValueMap ReadValueMap(std::string_view source) {
  std::string text(source);
  if (source.starts_with("file:")) text = ReadWholeFile(sstring(source.substr(5)));
  ValueMap map;
  for (size_t at = 0; at < text.size();) {
    size_t end = text.find('|', at);
    // A line end counts only where no '|' is left ahead. The last pair may have neither; min then
    // turns npos into the size of the text, which ends the loop.
    if (end == std::string::npos) end = std::min(text.find('\n', at), text.size());
    std::string_view pair = std::string_view(text).substr(at, end - at);
    if (pair.ends_with('\r')) pair.remove_suffix(1);
    size_t arrow = pair.find("->");
    // The first arrow splits, so "a->b->c" maps "a" to "b->c". A later pair replaces an earlier
    // one of the same name, and a piece without an arrow is skipped.
    if (arrow != std::string_view::npos) map[std::string(pair.substr(0, arrow))] = pair.substr(arrow + 2);
    at = end + 1;
  }
  return map;
}

Value ConvertFieldMap(Call& call) {
  const ValueMap& map = call.Prepared<ValueMap>([&] { return ReadValueMap(call.Text(1)); });
  LogEntry& entry = CurrentEntry(call);
  // Not through LogFieldArgument: the Prepared slot of this call holds the map.
  int field = GetLogFieldNum(entry.GetProfile(), call.Text(0));
  auto found = map.find(entry.GetFieldValue(field));
  // A value that the map lacks, or maps to nothing as in "a->", leaves the field as it is.
  if (found == map.end() || found->second.empty()) return {};
  entry.SetField(field, found->second);
  call.Trace("$lang_messages.MSG_SET_LOG_FIELD", {call.Text(0), found->second});
  return {};
}

const BuiltinFamily logFieldBuiltins{
    {"get_log_field", GetLogField},         {"set_log_field", SetLogField},
    {"current_log_line", CurrentLogLine},   {"current_log_pathname", CurrentLogPathname},
    {"convert_field_map", ConvertFieldMap},
};

}  // namespace
