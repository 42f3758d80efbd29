#pragma once

#include <array>
#include <string>
#include <vector>

#include "loading/entry_sink.h"

class Profile;

// Prints every accepted entry as one delimited line on the standard output, with a column for each database field.
class EntryPrinter : public EntrySink {
 public:
  // With a header line of the field names, unless the profile suppresses it.
  explicit EntryPrinter(Profile& profile);

  void Add(LogEntry& entry) override;
  void ReachSafePoint() override;
  void Flush();

 private:
  bool NeedsQuotes(std::string_view value) const;
  void AddValue(std::string_view value);
  void AddDateTime(LogEntry& entry);

  std::string delimiter;
  std::array<bool, 256> endsValue{};  // the characters at which a value may be taken for ended
  std::string dateTimeFormat;         // of strftime; empty for the form that entries have
  std::string emptyValue;
  std::vector<int> fields;  // of the database; those of sessions are worked out later and have no value here
  int dateTimeField;        // -1 without one
  std::string text;         // lines that are not written yet
};
