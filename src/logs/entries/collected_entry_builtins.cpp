#include <algorithm>
#include <map>
#include <string>

#include "base/errors.h"
#include "base/regexp.h"
#include "base/split_string.h"
#include "config/log_fields.h"
#include "config/profile.h"
#include "config/web_text.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/log_entry.h"
#include "logs/entries/log_field_argument.h"
#include "logs/entries/log_options.h"

// The built-ins by which the script of a log format puts one entry together from several lines.

namespace {

using ValueMap = std::map<std::string, std::string, std::less<>>;

void SetField(Call& call, std::string_view key, int field, std::string_view value) {
  LogEntries& entries = CurrentEntries(call);
  if (call.Tracing()) {
    std::string_view name = entries.GetProfile().GetLogFields().GetField(field).GetName();
    call.Trace("$lang_messages.MSG_SETTING_COLLECTED_LOG_FIELD", {key, name, value});
  }
  entries.SetCollectedEntryField(key, field, value);
}

Value SetCollectedField(Call& call) {
  int field = LogFieldArgument(call, 1, IfUnknownField::ReturnMinusOne);
  if (field != -1) {
    SetField(call, call.Text(0), field, call.Text(2));
  } else {
    call.Trace("$lang_messages.MSG_NO_LOG_FIELD_EXISTS", {call.Text(1)});
  }
  return {};
}

Value GetCollectedField(Call& call) {
  int field = LogFieldArgument(call, 1, IfUnknownField::Add);
  LogEntry* entry = CurrentEntries(call).LookUpCollectedEntry(call.Text(0), false);
  // Copied: the entry may serve another event before the script is done with the text.
  Value value = entry ? Value(entry->GetFieldValue(field)) : Value();
  call.Trace("$lang_messages.MSG_GETTING_COLLECTED_LOG_FIELD", {call.Text(1), call.Text(0), value.Text(call.ctx)});
  return value;
}

// Hands the entry on as if it were one line. With carryover it stays, and a copy goes.
void AcceptEntry(Call& call, std::string_view key, bool carryover) {
  LogEntries& entries = CurrentEntries(call);
  LogEntry* entry = entries.LookUpCollectedEntry(key, !carryover);
  if (!entry) {
    call.Trace("$lang_messages.MSG_NO_COLLECTED_ENTRY", {});
    return;
  }
  if (carryover) {
    LogEntry* copy = entries.GetFreeLogEntry();
    copy->CopyFrom(*entry);
    entry = copy;
  }
  if (call.ctx.State<LogScriptState>().runsLogFilters) entry->filterResult = FilterResult::Accept;
  entries.accepted.push_back(entry);
  entries.lineWasUsed = true;
}

bool IsCarryover(Call& call, size_t argument) {
  return call.Text(argument) == "true";
}

Value AcceptCollectedEntry(Call& call) {
  AcceptEntry(call, call.Text(0), IsCarryover(call, 1));
  return {};
}

Value RekeyEntry(Call& call) {
  CurrentEntries(call).RekeyCollectedEntry(call.Text(0), call.Text(1));
  call.Trace("$lang_messages.MSG_REKEYING_LOG_ENTRY", {call.Text(0), call.Text(1)});
  return {};
}

// Whether the expression matches the current line. The groups lie in the line.
bool MatchLine(Call& call, const Regexp& expression, RegexpMatch& match) {
  call.Trace("$lang_messages.MSG_MATCHING_LINE_WITH_REGEXP", {expression.Pattern()});
  bool matched = expression.Search(CurrentEntry(call).Line(), match);
  call.Trace(matched ? "$lang_messages.MSG_LOG_REGEXP_MATCHED" : "$lang_messages.MSG_LOG_REGEXP_DID_NOT_MATCH", {});
  return matched;
}

Value AcceptCollectedEntryUsingRegexp(Call& call) {
  RegexpMatch match;
  if (MatchLine(call, call.Pattern(0), match)) AcceptEntry(call, match[1], IsCarryover(call, 1));
  return {};
}

// "*KEY*,date,time": what the groups of the expression hold, from the first one on.
struct FieldCollector {
  Regexp expression;
  RegexpMatch match;
  std::vector<int> fields;  // by group; -1 for the key and for names that are no log field
  size_t keyGroup = 1;
};

FieldCollector ReadFieldCollector(Call& call) {
  FieldCollector collector;
  collector.expression = CompileRegexp(call.Text(0));
  const LogFieldSet& logFields = CurrentEntries(call).GetProfile().GetLogFields();
  for (const sstring& name : SplitString(call.Text(1), ",")) {
    if (name == "*KEY*") collector.keyGroup = collector.fields.size() + 1;
    collector.fields.push_back(logFields.FindField(name));
  }
  return collector;
}

Value CollectFieldsUsingRegexp(Call& call) {
  auto& collector = call.Prepared<FieldCollector>([&] { return ReadFieldCollector(call); });
  if (!MatchLine(call, collector.expression, collector.match)) return {};
  std::string_view key = collector.match[collector.keyGroup];
  call.Trace("$lang_messages.MSG_GOT_KEY", {key});
  for (size_t i = 0; i < collector.fields.size(); i++) {
    if (collector.fields[i] != -1) SetField(call, key, collector.fields[i], collector.match[i + 1]);
  }
  return {};
}

// How a line lists names and values: "src=10.0.0.1 user="J. Doe" port=80" has the separator "=" and the divider " ".
struct ListLayout {
  Regexp expression;  // finds the key and the list in the line; of collect_listed_fields_using_regexp only
  RegexpMatch match;
  std::string divider;
  std::string separator;
  ValueMap fieldOfName;  // for names that differ from those of the log fields
};

ListLayout ReadListLayout(Call& call, size_t firstArgument) {
  ListLayout layout;
  layout.divider = call.Text(firstArgument);
  layout.separator = call.Text(firstArgument + 1);
  if (layout.divider.empty() || layout.separator.empty()) {
    throw PlainError(std::string(call.Name()) + "() needs a divider and a separator");
  }
  for (const sstring& piece : SplitString(call.Text(firstArgument + 2), "|")) {
    std::string_view pair = piece;
    size_t equals = pair.find('=');
    if (equals != pair.npos) layout.fieldOfName[std::string(pair.substr(0, equals))] = pair.substr(equals + 1);
  }
  return layout;
}

// The field of this name, also where the log writes it with capitals, blanks and the like; else -1.
int FindListedField(const LogFieldSet& fields, std::string_view name) {
  int field = fields.FindField(name);
  return field != -1 ? field : fields.FindField(MakeLowercaseIdentifier(name));
}

// Where the value at the beginning of the text ends.
size_t EndOfListedValue(const ListLayout& layout, std::string_view text, bool mayHoldDividers) {
  size_t end = std::min(text.find(layout.divider), text.size());
  if (!mayHoldDividers || end == text.size()) return end;
  // The value goes on to the last divider before the next name.
  size_t nextSeparator = text.find(layout.separator, end);
  return nextSeparator == std::string_view::npos ? text.size() : text.rfind(layout.divider, nextSeparator);
}

void CollectListedFields(Call& call, const ListLayout& layout, std::string_view key, std::string_view list) {
  Profile& profile = CurrentEntries(call).GetProfile();
  const LogFieldSet& logFields = profile.GetLogFields();
  const bool mayHoldDividers = profile.Prepared<LogOptions>().format.allowSpacesInListedFieldValues;
  size_t separator;
  while ((separator = list.find(layout.separator)) != std::string_view::npos) {
    std::string_view name = list.substr(0, separator);
    name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
    list.remove_prefix(separator + layout.separator.size());
    std::string_view value;
    if (list.starts_with('"')) {
      size_t end = std::min(list.find('"', 1), list.size());
      value = list.substr(1, end - 1);
      list.remove_prefix(std::min(end + 1, list.size()));
    } else {
      value = list.substr(0, EndOfListedValue(layout, list, mayHoldDividers));
      list.remove_prefix(value.size());
    }
    list.remove_prefix(std::min(layout.divider.size(), list.size()));

    // Some firewalls put a further pair into a field of this number.
    if (size_t equals = value.find('='); name == "5000" && equals != std::string_view::npos) {
      name = value.substr(0, equals);
      value.remove_prefix(equals + 1);
    }
    auto mapped = layout.fieldOfName.find(name);
    if (mapped != layout.fieldOfName.end() && !mapped->second.empty()) name = mapped->second;
    int field = FindListedField(logFields, name);
    if (field != -1) {
      SetField(call, key, field, value);
    } else {
      call.Trace("$lang_messages.MSG_NO_LOG_FIELD_EXISTS", {name});
    }
  }
}

Value CollectListed(Call& call) {
  auto& layout = call.Prepared<ListLayout>([&] { return ReadListLayout(call, 2); });
  CollectListedFields(call, layout, call.Text(0), call.Text(1));
  return {};
}

Value CollectListedUsingRegexp(Call& call) {
  auto& layout = call.Prepared<ListLayout>([&] {
    ListLayout made = ReadListLayout(call, 1);
    made.expression = CompileRegexp(call.Text(0));
    return made;
  });
  if (MatchLine(call, layout.expression, layout.match)) {
    CollectListedFields(call, layout, layout.match[1], layout.match[2]);
  }
  return {};
}

const BuiltinFamily collectedEntryBuiltins{
    {"set_collected_field", SetCollectedField},
    {"get_collected_field", GetCollectedField},
    {"accept_collected_entry", AcceptCollectedEntry},
    {"accept_collected_entry_using_regexp", AcceptCollectedEntryUsingRegexp},
    {"rekey_collected_entry", RekeyEntry},
    {"collect_fields_using_regexp", CollectFieldsUsingRegexp},
    {"collect_listed_fields", CollectListed},
    {"collect_listed_fields_using_regexp", CollectListedUsingRegexp},
};

}  // namespace
