/*
 * Holds one log line and works out its fields on demand. A field goes from Unset to Raw, when the
 * parser or a computation delivers it, and to Final, when GetFieldValue has tidied it up. Values
 * are views into the line, into the entry's own texts or into lasting text, so they need care when
 * the line moves or the entry is copied. StartLine must come first, because it brings the layout
 * that sizes the tables. Setting a field sends those derived from it back to Unset.
 */
#include "logs/entries/log_entry.h"

#include <algorithm>

#include "base/ip_address.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/line_parser.h"
#include "logs/entries/log_entries.h"
#include "logs/entries/parse_trace.h"
#include "logs/recognition/item_descriptions.h"

Profile& LogEntry::GetProfile() const {
  return entries.GetProfile();
}

RunContext& LogEntry::GetContext() const {
  return entries.GetContext();
}

const std::string& LogEntry::GetGlobalDate() const {
  return entries.GetGlobalDate();
}

const MissingYear& LogEntry::GetMissingYear() const {
  return entries.GetMissingYear();
}

void LogEntry::StartLine(std::string_view newLine) {
  line = newLine;
  const std::shared_ptr<const LineLayout>& newest = GetLineLayout(entries.GetProfile());
  if (layout != newest) layout = newest;
  // Old views stay in the table, but their state is Unset, and nothing may read a value in that
  // state.
  values.resize(layout->fields.size());
  states.assign(layout->fields.size(), State::Unset);
  texts.Clear();
  parsed = rejectedByFormat = false;
  ForgetDateTime();
  screenQuery = {};

  filterResult = FilterResult::None;
  fieldsSetByScript = false;
  lastTouched = 0;
  if (!resolvedAddress.empty()) resolvedAddress = "";
}

void LogEntry::OwnTexts() {
  const std::string_view old = line;
  line = texts.Copy(old);
  auto move = [&](std::string_view& text) {
    // Views into the old buffer are moved by their offset: one that began 10 characters into the
    // line begins 10 characters into the copy. Others already lie elsewhere and stay.
    bool inLine = !text.empty() && text.data() >= old.data() && text.data() < old.data() + old.size();
    if (inLine) text = line.substr(static_cast<size_t>(text.data() - old.data()), text.size());
  };
  for (std::string_view& value : values) move(value);
  move(screenQuery);
}

void LogEntry::CopyFrom(const LogEntry& other) {
  // The other entry must not be this one, whose texts are given up here before they are copied.
  texts.Clear();
  line = texts.Copy(other.line);
  layout = other.layout;
  values.clear();
  // What is not set may be a text of an earlier line, whose memory is gone.
  for (size_t i = 0; i < other.values.size(); i++)
    values.push_back(other.states[i] == State::Unset ? std::string_view() : texts.Copy(other.values[i]));
  states = other.states;
  parsed = other.parsed;
  rejectedByFormat = other.rejectedByFormat;
  // The normalized texts are not copied; they are worked out anew from the copied fields.
  ForgetDateTime();
  screenQuery = texts.Copy(other.screenQuery);
  filterResult = other.filterResult;
  fieldsSetByScript = other.fieldsSetByScript;
  lastTouched = other.lastTouched;
  resolvedAddress = other.resolvedAddress;
}

bool LogEntry::IsRejectedByFormat() {
  if (!parsed) LineParser::Parse(*this);
  return rejectedByFormat;
}

void LogEntry::TakeNewestLayout() {
  // Fields known so far keep their values and states, which requires that the newer layout leaves
  // their numbers alone. Added ones start as Unset.
  layout = GetLineLayout(entries.GetProfile());
  values.resize(layout->fields.size());
  states.resize(layout->fields.size(), State::Unset);
}

std::string_view LogEntry::GetFieldValue(int field) {
  if (field < 0) return "unknown";
  MakeRoomFor(field);
  if (states[field] != State::Final) FinishField(field);
  return values[field];
}

std::string_view LogEntry::GetValueForDatabaseField(int databaseField) {
  std::string_view value = GetFieldValue(layout->logFieldOfDatabaseField[databaseField]);
  return value.empty() ? emptyFieldValue : value;
}

LogEntry& LogEntry::GetExcerpt(int field) {
  if (!excerpt) excerpt = std::make_unique<LogEntry>(entries);
  excerpt->StartLine("");
  excerpt->fieldsSetByScript = true;
  excerpt->resolvedAddress = resolvedAddress;
  if (HasValue(field)) {
    // The value is shared, not copied. StoreView marks it Raw, so the state is copied afterwards;
    // otherwise a final value would be finished a second time.
    excerpt->StoreView(field, values[field]);
    excerpt->states[field] = states[field];
  }
  return *excerpt;
}

void LogEntry::SetField(int field, std::string_view value) {
  MakeRoomFor(field);
  const LogFieldNumbers& numbers = layout->numbers;
  if (field == numbers.dateTime || field == numbers.date || field == numbers.time) ForgetDateTime();
  // What was final stays as it is set, so that a filter can put a finished date and time into date_time. An empty text
  // stays one, too.
  State state = states[field] == State::Final || value.empty() ? State::Final : State::Raw;
  if (field == numbers.dateTime && state == State::Final && !value.empty()) value = NormalizeDateTime(value);
  // Must run before the new value is stored, since KeepAddress reads the old host from the field.
  if (field == numbers.host && GetContext().State<LogScriptState>().runsLogFilters) KeepAddress(value);
  StoreField(field, value);
  // StoreField has just set the state to Raw, so the chosen one must come after it.
  states[field] = state;
  for (int dependent : layout->fields[field].dependents) ClearField(dependent);
}

// A log filter may give the visitor a name: he stays in the country of his address.
void LogEntry::KeepAddress(std::string_view newHost) {
  // A new address makes the kept one pointless. A first name saves the current host; further names
  // leave it alone, so an address renamed to "office" and then to "berlin" is still known.
  if (IsIPAddress(newHost)) {
    resolvedAddress = "";
  } else if (resolvedAddress.empty()) {
    resolvedAddress = GetFieldValue(layout->numbers.host);
  }
}

// The value as the line or a computation gives it; empty when there is none.
std::string_view LogEntry::RawValue(int field) {
  if (field == -1) return {};
  if (states[field] == State::Unset) {
    if (!parsed) LineParser::Parse(*this);
    if (states[field] == State::Unset) {
      // Marks the field as read before it is computed. A computation that asks for its own field
      // thus gets an empty text instead of calling itself without end, and a field without a value
      // is not computed again.
      StoreView(field, {});
      if (FieldComputation compute = layout->fields[field].compute) {
        compute(*this, field);
        TraceField(GetContext(), "$lang_messages.MSG_FOUND_FIELD", layout->fields[field].name, values[field]);
      }
    }
  }
  return values[field];
}

void LogEntry::FinishField(int field) {
  std::string_view value = RawValue(field);
  // The length check keeps a lone quote from counting as both the opening and the closing one.
  const bool isQuoted = value.size() >= 2 && value.front() == '"' && value.back() == '"';
  if (isQuoted && !layout->quotesBeginValues) value = value.substr(1, value.size() - 2);
  if (field == layout->numbers.dateTime) value = FinishDateTime();
  if (field == layout->numbers.page) value = FinishPage(value);
  if (field == layout->numbers.host && value.ends_with('.')) value.remove_suffix(1);
  while (!value.empty() && value.back() == ' ') value.remove_suffix(1);
  // Something is put in even when nothing is left, so an empty final value can only come from
  // SetField.
  values[field] = value.empty() ? emptyFieldValue : value;
  states[field] = State::Final;
}

// Pages can carry a script that asks for this picture, with what the browser knows about the visitor's screen.
std::string_view LogEntry::FinishPage(std::string_view page) {
  constexpr std::string_view request = "/log_analysis_screen_info.gif";
  constexpr size_t longestQuery = 99;
  // Without a ? the search gives npos, and the minimum turns that into the whole length.
  const size_t end = std::min(page.find('?'), page.size());
  if (!page.substr(0, end).ends_with(request)) return page;
  if (end < page.size()) {
    // For "/a/log_analysis_screen_info.gif?width=800" this keeps "width=800". Formats with a
    // separate query field take the next branch.
    screenQuery = page.substr(end + 1, longestQuery);
  } else if (layout->numbers.query != -1) {
    screenQuery = GetFieldValue(layout->numbers.query).substr(0, longestQuery);
  } else {
    return page;
  }
  // Reports from different folders thus get one common page name in place of their own.
  return GetItemDescriptions(GetContext()).screenInfo;
}

std::string_view LogEntry::GetScreenQuery() {
  // Called for its side effect: finishing the page is what fills in screenQuery.
  GetFieldValue(layout->numbers.page);
  return screenQuery;
}

void LogEntry::ApplyDefaultValues() {
  constexpr std::string_view item = "{default}";
  for (const LineLayout::HierarchyField& field : layout->hierarchyFields) {
    std::string_view value = GetFieldValue(field.field);
    if (value.empty()) continue;
    char edge = field.leftToRight ? value.back() : value.front();
    // Read from the left, a value is open if it ends with one of the first two dividers: "/docs/"
    // is, "/docs/a.html" is not. Read from the right, it must begin with the first divider: with a
    // dot, ".example.com" becomes "{default}.example.com".
    bool open = field.leftToRight ? field.dividers.find(edge) < 2 : edge == field.dividers[0];
    if (!open) continue;
    char* text = texts.Take(value.size() + item.size());
    std::string_view first = field.leftToRight ? value : item;
    std::string_view second = field.leftToRight ? item : value;
    first.copy(text, first.size());
    second.copy(text + first.size(), second.size());
    // Written straight into the table: the field stays final, and fields derived from it are not
    // cleared.
    values[field.field] = {text, value.size() + item.size()};
  }
}

std::string LogEntry::DescribeDatabaseFields() {
  std::string text;
  for (size_t i = 0; i < layout->logFieldOfDatabaseField.size(); i++) {
    text += "field" + std::to_string(i) + "=";
    // Reading makes these fields final, so a trace taken early also settles when they are
    // computed.
    text += GetValueForDatabaseField(static_cast<int>(i));
    text += ' ';
  }
  return text;
}
