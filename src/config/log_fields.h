#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/sstring.h"

class ConfigNode;
class Profile;
class RunContext;

// The values are stored by other parts of the program: never renumber them.
enum class LogFieldType {
  Page = 2,
  Url,
  DateTime,
  Date,
  Time,
  Host,
  VisitorId,
  Response,
  Agent,
  Size,
  Integer,
  Hierarchical,
  Flat,
  DurationHms,
};

// How the lines of a log become fields: columns by their numbers, groups of a regular expression, or only by filters.
enum class LineFormat : uint8_t { Columns, Pattern, Script };
LineFormat GetLineFormat(const Profile& profile);

// One field of a parsed log line, as its node under "log.fields" describes it. The set that holds
// the definitions keeps them up to date.
class LogFieldDef {
 public:
  explicit LogFieldDef(ConfigNode* node) : node(node) {}
  void Load();

  const char* GetName() const { return name.c_str(); }
  ConfigNode* GetNode() const { return node; }
  LogFieldType GetType() const { return type; }
  // The column of the field's value, from 1, and the word within that column, from 1; 0 is the whole column.
  int GetIndex() const { return index; }
  int GetSubindex() const { return subindex; }
  bool HasColumn() const { return index > 0 && (index != noColumn || subindex != noColumn); }
  // The characters that split a value into hierarchy levels.
  const char* GetHierarchyDividers() const { return hierarchyDividers.c_str(); }
  bool IsLeftToRight() const { return leftToRight; }
  bool IsCaseSensitive() const { return caseSensitive; }

  // The numbers of the fields from which the program computes this one; -1 for a field that the log delivers.
  int GetFirstSource() const { return firstSource; }
  int GetSecondSource() const { return secondSource; }
  bool IsDerived() const { return firstSource != -1; }

  static constexpr int noColumn = 999;  // as index and subindex: tables may have so many columns

 private:
  friend class LogFieldSet;

  ConfigNode* node;
  sstring name;
  LogFieldType type = LogFieldType::Flat;
  int index = 0;
  int subindex = 0;
  sstring hierarchyDividers;
  bool leftToRight = true;
  bool caseSensitive = false;
  int firstSource = -1;
  int secondSource = -1;
};

// The numbers of the log fields that have a meaning of their own; -1 where the profile has no such field.
struct LogFieldNumbers {
  // By their type.
  int page = -1, host = -1, url = -1, agent = -1, dateTime = -1, date = -1, time = -1;
  int query = -1;  // the query of the requested URL, where the log has a column for it
  // Derived by the program, unless the log delivers them.
  int pageQuery = -1, fileType = -1, worm = -1, screenDepth = -1, screenDimensions = -1;
  int webBrowser = -1, operatingSystem = -1, spider = -1;
  int domainDescription = -1, location = -1, country = -1, region = -1, city = -1;
  int organization = -1, isp = -1, domain = -1;
  int referrerDescription = -1, searchEngine = -1, searchPhrase = -1;
  int dayOfWeek = -1, hourOfDay = -1, dayOfYear = -1, weekOfYear = -1;
  // Chosen in "log.field_options".
  int sessionVisitorId = -1, sessionPage = -1, sessionEvent = -1, sessionId = -1;
};

// The log fields of a profile, numbered from 0 in the order of their nodes. Loading adds the standard derived fields
// (web_browser, day_of_week, ...) for which the profile has the source field. See Profile::GetLogFields.
class LogFieldSet {
 public:
  void Load(Profile& profile);

  size_t GetNumFields() const { return fields.size(); }
  // Definitions stay readable as long as the set, also after their node is gone.
  const LogFieldDef& GetField(size_t n) const { return *fields[n]; }
  // The first field of exactly this name, or -1.
  int FindField(std::string_view name) const;
  const LogFieldNumbers& Numbers() const { return numbers; }

 private:
  void ReadFields();
  void FindNumbers();
  void FindOutWhatReadsLines(const Profile& profile);
  bool IsDelivered(int field) const;
  void AddDateTime();
  void AddDerivedFields();
  void FindSessionFields(const Profile& profile);

  ConfigNode* node = nullptr;  // "log.fields" of the profile
  LineFormat lineFormat = LineFormat::Columns;
  size_t numGroups = 0;             // of the expression that reads the line: each fills the field with its number
  std::string scriptsThatReadLine;  // one behind the other
  std::vector<std::unique_ptr<LogFieldDef>> fields;
  std::vector<std::unique_ptr<LogFieldDef>> retired;  // of removed nodes: somebody may still hold them
  std::unordered_map<std::string_view, int> numberOfName;
  LogFieldNumbers numbers;
};

// The number of the field of exactly this name; an unknown one is added to the log fields of the profile. Raises for a
// name with a dot.
int GetLogFieldNum(Profile& profile, std::string_view name);

// --- For built-ins and the parser of scripts: those of the current profile.
const LogFieldSet& GetLogFieldSet(RunContext& ctx);
int FindLogField(RunContext& ctx, std::string_view name);  // -1 also without a profile
