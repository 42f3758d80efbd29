/*
 * Gathers entries as delimited lines in memory and writes them out when 64 KB have come together
 * or a safe point is reached. The constructor settles the delimiter, the columns and the header;
 * Add then sends the values through AddValue, which quotes those that would break up the line.
 * Lines left after the last entry are written only by Flush.
 */
#include "loading/entry_printer.h"

#include <cstdio>
#include <ctime>

#include "base/csv_text.h"
#include "base/standard_output.h"
#include "config/database_fields.h"
#include "config/profile.h"
#include "logs/entries/log_entry.h"
#include "logs/entries/log_options.h"

constexpr size_t writeSize = 64 << 10;

EntryPrinter::EntryPrinter(Profile& profile) {
  const LogProcessingOutputOptions& options = profile.Prepared<LogOptions>().output;
  delimiter = options.fieldDelimiter.empty() ? "," : options.fieldDelimiter;
  // The default delimiter has to be in place by now, as its first character is used. The cast
  // keeps bytes above 127 from becoming negative indexes.
  for (char c : {'\n', '\r', delimiter[0]}) endsValue[static_cast<unsigned char>(c)] = true;
  emptyValue = profile.GetOption("log.processing.output.empty_output_value", emptyFieldValue);
  if (options.outputDateTimeFormat != "%d/%b/%Y %H:%M:%S") dateTimeFormat = options.outputDateTimeFormat;

  const DatabaseFieldSet& set = profile.GetDatabaseFields();
  dateTimeField = set.Numbers().dateTime;
  for (int i = 0; i < static_cast<int>(set.GetNumFields()); i++) {
    if (set.IsShown(i)) fields.push_back(i);
  }
  // Only the header comes after this, so members have to be set above it.
  if (profile.GetOptionBool("log.processing.output.suppress_output_header", false)) return;
  for (int field : fields) {
    if (field != fields.front()) text += delimiter;
    text += set.GetField(field).GetName();
  }
  text += '\n';
}

void EntryPrinter::Add(LogEntry& entry) {
  // What follows from a referrer or a page follows from the one that the log has.
  for (int field : fields) entry.GetValueForDatabaseField(field);
  entry.ApplyDefaultValues();
  for (int field : fields) {
    if (field != fields.front()) text += delimiter;
    if (field == dateTimeField && !dateTimeFormat.empty()) {
      AddDateTime(entry);
    } else {
      AddValue(entry.GetValueForDatabaseField(field));
    }
  }
  text += '\n';
  if (text.size() >= writeSize) Flush();
}

bool EntryPrinter::NeedsQuotes(std::string_view value) const {
  if (value.starts_with('"')) return true;
  for (size_t i = 0; i < value.size(); i++) {
    if (!endsValue[static_cast<unsigned char>(value[i])]) continue;
    // Line breaks always need quotes, a delimiter only where it is complete: with "::", "a:b"
    // stays plain and "a::b" is quoted.
    if (value[i] != delimiter[0] || value.substr(i).starts_with(delimiter)) return true;
  }
  return false;
}

// A value that could be taken for several columns or lines stands in quotes.
void EntryPrinter::AddValue(std::string_view value) {
  if (NeedsQuotes(value)) return AppendInQuotes(text, value);
  text += value == emptyFieldValue ? std::string_view(emptyValue) : value;
}

void EntryPrinter::AddDateTime(LogEntry& entry) {
  time_t seconds = entry.GetDateTimeSeconds();
  tm parts;
  gmtime_r(&seconds, &parts);
  char formatted[100];
  // A format may contain the delimiter, as "%b %d, %Y" does, so the result is checked like other
  // values. If it does not fit, strftime returns 0 and the value is empty.
  AddValue({formatted, std::strftime(formatted, sizeof formatted, dateTimeFormat.c_str(), &parts)});
}

void EntryPrinter::ReachSafePoint() {
  // The lines go out first, since the base class may stop a cancelled run.
  Flush();
  EntrySink::ReachSafePoint();
}

void EntryPrinter::Flush() {
  std::fwrite(text.data(), 1, text.size(), stdout);
  FlushStandardOutput();
  text.clear();
}
