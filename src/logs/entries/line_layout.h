#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "base/log_dates.h"
#include "base/regexp.h"
#include "config/log_fields.h"
#include "config/weak_node.h"

class DatabaseFieldSet;
class LogEntry;
struct LogFormatOptions;

// Works a field of the entry out from other fields and stores it, together with those that come with it.
using FieldComputation = void (*)(LogEntry& entry, int field);

struct LineColumn {
  int field = -1;          // takes the whole column
  std::vector<int> words;  // the fields of its first, second, ... word, -1 for none; empty: it is not split
  size_t pageWord = 0;     // behind which word the page begins; it may hold blanks. As many as words: there is none
};

// How the lines of a log become fields: everything that depends on the profile and not on the line, worked out once.
// It never changes: a profile that changes gets another one, and each entry keeps the one that its fields belong to.
struct LineLayout {
  struct Field {
    std::string name;
    bool derived = false;                // from other fields, not delivered by the line
    bool inLine = false;                 // the line may deliver it
    FieldComputation compute = nullptr;  // of a standard derived field; date_time is worked out by the entry itself
    int onlySource = -1;                 // the field whose value alone decides about a standard derived field
    std::vector<int> dependents;         // what is derived from this one
  };
  // A field of a hierarchy whose values need an item at their end: "/docs/" becomes "/docs/{default}".
  struct HierarchyField {
    int field;
    std::string dividers;
    bool leftToRight;
  };

  struct Filter {
    WeakNode node;  // a filter may delete another one
    bool disabled;
  };

  explicit LineLayout(Profile& profile);

  std::vector<Field> fields;
  LogFieldNumbers numbers;
  std::vector<HierarchyField> hierarchyFields;
  bool systemsHaveLevels = false;  // "Android/15" in the field of operating systems
  std::vector<int> logFieldOfDatabaseField;
  bool databaseHasDateTime = false;
  int forwardedFor = -1;  // the field in which a proxy says for whom it asks
  int virtualHost = -1;   // the field for the name of the site, where no column has it

  LineFormat format;
  Regexp pattern;                 // LineFormat::Pattern
  std::vector<int> fieldOfGroup;  // -1: nobody wants the group

  std::vector<LineColumn> columns;       // LineFormat::Columns; the first column stands at 1
  std::string separator;                 // empty: white space
  std::array<char, 256> closingQuote{};  // by the character that opens a quoted value; 0 for all others
  std::ptrdiff_t wordsOfPlainLine = 0;   // a line with so many has no quoted value; 0: all quotes count
  bool quotesBeginValues = false;        // as QuotedValues reads them
  bool backslashEscapes = false;         // "\"" does not end a quoted value: web servers write quotes in requests so
  bool requestFollowsDate = false;       // of the common log format, as it should
  int userColumn = -1;                   // of the common log format: the name in it may hold blanks and ends before "["
  bool beginsWithClient = false;         // what may stand in front of it is no column
  int agentColumn = -1;                  // of the common log format: behind it may stand for whom a proxy asks

  bool isTable = false;  // where a row may lack the time of the day
  const DateLayout* dateFormat;
  const TimeLayout* timeFormat;
  int dateOffset = 0;  // seconds
  bool looksUpLocations = false;

  WeakNode preprocessor;  // null without that filter
  std::vector<Filter> parsingFilters;
  std::vector<Filter> filters;

 private:
  void LoadFilters(ConfigNode* profile);
  void LoadFields(const LogFieldSet& set);
  void AddDependent(const LogFieldSet& set, int field, int on);
  void LoadColumns(const LogFieldSet& set, const LogFormatOptions& options);
  void LoadDatabaseFields(const LogFieldSet& set, const DatabaseFieldSet& databaseFields);
};

// The layout for the profile as it is now.
const std::shared_ptr<const LineLayout>& GetLineLayout(Profile& profile);

// The computation of a standard derived field, or null for a field that none computes.
FieldComputation FindFieldComputation(const LogFieldNumbers& numbers, int field);
// Whether that needs nothing but the value of the field's source.
bool FollowsFromSource(const LogFieldNumbers& numbers, int field);
