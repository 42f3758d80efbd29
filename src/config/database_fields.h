#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/sstring.h"
#include "config/item_levels.h"
#include "config/labels.h"
#include "engine/tables/aggregation.h"

class ConfigNode;
class LogFieldSet;
class Profile;
class RunContext;

// The values stand in stored files: never renumber them.
enum class DatabaseFieldType { String = 1, Int = 2, Float = 3, Unique = 5 };

// One field of the database, as its node under "database.fields" describes it. The set that holds
// the definitions keeps them up to date.
class DatabaseFieldDef {
 public:
  explicit DatabaseFieldDef(ConfigNode* node) : node(node) {}
  void Load(Profile& itsProfile);

  const char* GetName() const { return name.c_str(); }
  ConfigNode* GetNode() const { return node; }
  // The column that holds the field in the tables of the profile's SQL database.
  const sstring& GetSQLColumnName() const;
  DatabaseFieldType GetType() const { return type; }
  Aggregation GetAggregation() const { return aggregation; }
  // True for fields whose values are kept as items, with item numbers in the tables.
  bool HasItemNums() const {
    return (type == DatabaseFieldType::String && aggregation == Aggregation::None) ||
           (type == DatabaseFieldType::Unique && aggregation == Aggregation::Unique);
  }

  // The log field that feeds the database field. Asking for its number adds a missing log field to the profile.
  const char* GetLogFieldName() const { return logFieldName.c_str(); }
  int GetLogFieldNum() const;

  const ItemLevels& GetLevels() const { return levels; }
  // Which levels of a hierarchy the database keeps.
  int GetSuppressTop() const { return suppressTop; }
  int GetSuppressBottom() const { return suppressBottom; }
  bool GetAlwaysIncludeBottomLevelItems() const { return alwaysIncludeBottomLevelItems; }
  bool IsCaseSensitive() const { return caseSensitive; }

  int GetFieldLength() const { return fieldLength; }
  const char* GetIntegerTypeName() const { return integerTypeName; }  // "int", "int8", ... "int64"
  // The option "color"; black without it.
  Color GetColor() const { return color; }
  bool IsEntriesField() const { return entriesField; }
  // True for a field that has a 1 where the log tells a value, and else 0: an average is divided by it.
  bool CountsValues() const { return countsValues; }
  bool HasDecimalComma() const { return decimalComma; }  // in the log
  // Of a "unique" field: the number without which an entry does not count, such as the page views; "" for none.
  const char* GetOnlyWith() const { return onlyWith.c_str(); }

 private:
  ConfigNode* node;
  Profile* profile = nullptr;
  sstring name;
  mutable sstring sqlColumnName;  // empty until asked for
  sstring logFieldName;
  sstring onlyWith;
  DatabaseFieldType type = DatabaseFieldType::String;
  Aggregation aggregation = Aggregation::None;
  int suppressTop = 0;
  int suppressBottom = 2;
  int fieldLength = 65535;
  const char* integerTypeName = "int";
  Color color;
  bool alwaysIncludeBottomLevelItems = false;
  ItemLevels levels;
  bool caseSensitive = false;
  bool entriesField = false;
  bool countsValues = false;
  bool decimalComma = false;
};

// The numbers of the database fields that play a part in reports and sessions; -1 where there is none.
struct DatabaseFieldNumbers {
  // Fed by the log field of that meaning.
  int dateTime = -1, host = -1, page = -1;
  int dayOfWeek = -1, hourOfDay = -1, weekOfYear = -1;
  // Fed by the log fields chosen in "log.field_options".
  int sessionEvent = -1, sessionPage = -1, sessionVisitorId = -1, sessionId = -1;
  // The columns of the session table, by their names: "ssession_duration" and so on.
  int ssessionDuration = -1, ssessionId = -1, ssessionUsers = -1, ssessionDateTime = -1, ssessionBegin = -1;
  int ssessionEnd = -1, ssessionPage = -1, ssessionUser = -1, ssessionEvents = -1;
  int ssessions = -1, ssessionEntrances = -1, ssessionExits = -1;
  int entries = -1;  // counts log entries
};

// The database fields of a profile, numbered from 0 in the order of their nodes. See Profile::GetDatabaseFields.
class DatabaseFieldSet {
 public:
  void Load(Profile& profile);

  size_t GetNumFields() const { return fields.size(); }
  // Definitions stay readable as long as the set, also after their node is gone.
  const DatabaseFieldDef& GetField(size_t n) const { return *fields[n]; }
  // The field of exactly this name, or -1.
  int FindField(std::string_view name) const;
  const DatabaseFieldNumbers& Numbers() const { return numbers; }
  // True when the profile has what sessions need: date and time, a visitor id, page views and "ssession_events".
  bool AreSessionsPossible() const { return sessionsPossible; }
  // True for the fields of the session table, which the log does not feed.
  bool IsSessionField(int n) const;
  // False for fields that only others need.
  bool IsShown(int n) const { return !IsSessionField(n) && !fields[n]->CountsValues(); }

 private:
  void FindNumbers(const LogFieldSet& logFields);

  std::vector<std::unique_ptr<DatabaseFieldDef>> fields;
  std::vector<std::unique_ptr<DatabaseFieldDef>> retired;  // of removed nodes: somebody may still hold them
  std::unordered_map<std::string_view, int> numberOfName;
  DatabaseFieldNumbers numbers;
  bool sessionsPossible = false;
};

// --- For built-ins: those of the current profile.
const DatabaseFieldSet& GetDatabaseFieldSet(RunContext& ctx);
