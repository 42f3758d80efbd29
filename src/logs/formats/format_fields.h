#pragma once

#include <map>
#include <string_view>
#include <utility>

#include "base/sstring.h"
#include "config/log_fields.h"

class ConfigNode;
class RunContext;

// Where a log field stands in a line and how its values form a hierarchy.
struct LogFieldLayout {
  int index = 0;     // column, from 1; 0: no column feeds the field
  int subindex = 0;  // word within the column, from 1; 0: the whole column
  const char* hierarchyDividers = "";
  bool leftToRight = false;
  bool leadingDivider = false;
  bool caseSensitive = false;
};
inline constexpr LogFieldLayout pageLayout{.hierarchyDividers = "/?", .leftToRight = true, .leadingDivider = true};

struct DatabaseFieldLayout {
  std::string_view type = "string";
  std::string_view displayFormatType;  // empty: the one of the type
  int suppressTop = 0;
  int suppressBottom = 2;
  bool alwaysIncludeLeaves = false;
};

// Writes the fields that follow from a log format into a profile: log fields below "log.fields" and, where a profile is
// being made, database fields below "database.fields".
class FormatFields {
 public:
  enum class DatabaseFields : bool { Leave, Add };
  explicit FormatFields(ConfigNode* profile, DatabaseFields databaseFields = DatabaseFields::Leave);

  // Writes the log field, and the database fields that go with its type. A profile has one field each of type "host"
  // and "page": a further one becomes "flat". Returns the node of the field. `heading`: what the log calls it, where
  // that is not the name.
  ConfigNode* AddLogField(std::string_view name, std::string_view type, const LogFieldLayout& layout,
                          std::string_view heading = {});
  void AddDatabaseField(std::string_view name, std::string_view label, std::string_view logField,
                        const DatabaseFieldLayout& layout);
  // How the database keeps the values of a log field, by the field's name and type.
  DatabaseFieldLayout GetDatabaseFieldLayout(std::string_view name, std::string_view logFieldType);
  // Whether the format keeps this field out of the database.
  bool IsOmittedFromDatabase(std::string_view name);

  RunContext& ctx;
  ConfigNode* const profile;

 private:
  bool IsListed(const char* option, std::string_view name);
  void AddDerivedFields(int LogFieldNumbers::*source);
  void AddFieldsOfDatabase(std::string_view name, const std::string& label, std::string_view type);

  void TakeColumn(ConfigNode* fields, ConfigNode* owner, const LogFieldLayout& layout);

  const bool addsDatabaseFields;
  // Names by index and subindex. Others may have changed or deleted the fields since.
  std::multimap<std::pair<int, int>, std::string> fieldsOfColumns;
};

// "cs(User-Agent)" becomes "cs_user_agent".
sstring MakeLogFieldName(std::string_view name);
// The reference to the label in the language module, or the name with blanks for "_".
sstring LogFieldLabel(RunContext& ctx, std::string_view name);
