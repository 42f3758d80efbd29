#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "base/log_dates.h"
#include "base/regexp.h"
#include "config/run_context.h"
#include "logs/entries/text_arena.h"

class LogEntries;
class Profile;
struct LineLayout;

// The value of a field for which the line has nothing.
inline constexpr std::string_view emptyFieldValue = "(empty)";

enum class FilterResult : uint8_t { None, Accept, Reject };

// One log line and the values of its log fields, by the numbers that LogFieldSet gives them. Fields are
// read from the line, or computed from each other, when they are first asked for. An entry serves line
// after line; what it returned is valid until the next line, or until the field is set again.
class LogEntry {
 public:
  // Entries are made by LogEntries::GetFreeLogEntry.
  explicit LogEntry(LogEntries& entries) : entries(entries) {}

  // Starts a new line and forgets the one before. The text is not copied: it must stay where it is
  // until the next line, or until OwnTexts.
  void StartLine(std::string_view newLine);
  std::string_view Line() const { return line; }
  // Makes the entry independent of the buffer that its line came from, for entries that wait.
  void OwnTexts();
  // Takes over the values that another entry has.
  void CopyFrom(const LogEntry& other);
  // True when the line does not match the regular expression of its format.
  bool IsRejectedByFormat();

  // The final value of a field: without enclosing quotes and trailing blanks, date_time as
  // "dd/Mmm/yyyy hh:mm:ss", a host without a dot at its end, "(empty)" where the line has nothing. "unknown" for
  // field -1.
  std::string_view GetFieldValue(int field);
  // What the line itself has for a field, as it stands there. Only after IsRejectedByFormat.
  std::string_view GetLineValue(int field) const { return HasValue(field) ? values[field] : std::string_view(); }
  bool IsFinal(int field) const { return field != -1 && states[field] == State::Final; }
  // The date in force for lines without one.
  const std::string& GetGlobalDate() const;
  const MissingYear& GetMissingYear() const;
  // The same as the database keeps it: "(empty)" also where a script has set an empty text.
  std::string_view GetValueForDatabaseField(int databaseField);
  // An entry with nothing but this one's value of a field, to see what follows from that. Good until the next call.
  LogEntry& GetExcerpt(int field);
  // Copies the value. Fields derived from this one are computed anew when they are asked for.
  void SetField(int field, std::string_view value);
  // --- Date and time. The three texts are "{corrupt}" when the line has no usable date or time.
  std::string_view GetNormalizedDate();      // dd/Mmm/yyyy
  std::string_view GetNormalizedTime();      // hh:mm:ss
  std::string_view GetNormalizedDateTime();  // both, with a blank between them
  // Seconds since 1970 of the final date_time, taken as UTC; 0 when it is corrupt.
  int64_t GetDateTimeSeconds();
  bool IsDateTimeCorrupt() const { return dateTimeCorrupt; }
  // Forgets the date and time, so that they are worked out again from the fields.
  void Reset();

  // Completes the values of hierarchical fields: "/docs/" becomes "/docs/{default}".
  void ApplyDefaultValues();
  // "field0=... field1=... " with the values of all database fields, for traces.
  std::string DescribeDatabaseFields();

  // --- For the computations of fields: these store a value and leave all other fields alone.
  void StoreField(int field, std::string_view value) { StoreView(field, texts.Copy(value)); }
  // Does not copy: the text stands in the line or lives as long as the program.
  void StoreView(int field, std::string_view value) {
    if (field == -1) return;
    values[field] = value;
    states[field] = State::Raw;
  }
  bool HasValue(int field) const { return field != -1 && states[field] != State::Unset; }
  const LineLayout& Layout() const { return *layout; }
  const std::shared_ptr<const LineLayout>& ShareLayout() const { return layout; }
  Profile& GetProfile() const;
  RunContext& GetContext() const;
  // The query of a request by which a browser reports the size of its screen; empty for all other requests.
  std::string_view GetScreenQuery();

  FilterResult filterResult = FilterResult::None;  // None: the log filters have yet to run
  bool fieldsSetByScript = false;                  // assembled by a script: fields that it did not set are empty
  uint32_t lastTouched = 0;                        // the count of log lines when a script last used it
  sstring resolvedAddress;                         // the visitor's address where a name has taken its place

 private:
  friend class LineParser;
  enum class State : uint8_t { Unset, Raw, Final };

  // A script may have added log fields to the profile since the line began.
  void MakeRoomFor(int field) {
    if (static_cast<size_t>(field) >= values.size()) TakeNewestLayout();
  }
  void TakeNewestLayout();
  // The field counts as never read: the next reader parses or computes it.
  void ClearField(int field) {
    if (field != -1) states[field] = State::Unset;
  }
  std::string_view RawValue(int field);
  void FinishField(int field);
  std::string_view FinishDateTime();
  std::string_view NormalizeDateTime(std::string_view text);
  std::string_view FinishPage(std::string_view page);
  void ForgetDateTime();
  void KeepAddress(std::string_view newHost);

  LogEntries& entries;  // those of the same run
  std::string_view line;
  std::shared_ptr<const LineLayout> layout;  // to which the numbers of the fields belong
  std::vector<std::string_view> values;
  std::vector<State> states;
  TextArena texts;  // values that do not stand in the line
  bool parsed = false;
  bool rejectedByFormat = false;

  bool dateTimeCorrupt = false;
  std::string_view normalizedDate, normalizedTime, normalizedDateTime;  // empty until computed
  std::optional<int64_t> dateTimeSeconds;
  std::string_view screenQuery;
  RegexpMatch match;  // of the line, where a regular expression reads it
  std::unique_ptr<LogEntry> excerpt;
};
