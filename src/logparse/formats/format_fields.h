#pragma once

#include <string_view>

#include "foundation/sstring.h"

class ConfigNode;
class RunContext;

// The fields that follow from a log format, written into the current profile: log fields below
// "log.fields" and, while a profile is being created, database fields below "database.fields".

// Where a log field stands in a line and how its values form a hierarchy.
struct LogFieldLayout {
  int index = 0;     // column, from 1; 0: no column feeds the field
  int subindex = 0;  // word within the column, from 1; 0: the whole column
  const char* hierarchyDividers = "";
  bool leftToRight = false;
  bool leadingDivider = false;
  bool caseSensitive = false;
};

// Writes the log field, and the database fields that go with its type. A profile has one field each of
// type "host" and "page": a further one becomes "flat". Returns the node of the field.
ConfigNode* AddLogField(RunContext& ctx, std::string_view name, std::string_view type, const LogFieldLayout& layout);

struct DatabaseFieldLayout {
  std::string_view type = "string";
  std::string_view displayFormatType;  // empty: the one of the type
  int suppressTop = 0;
  int suppressBottom = 2;
  bool alwaysIncludeLeaves = false;
};
void AddDatabaseField(RunContext& ctx, std::string_view name, std::string_view label, std::string_view logField,
                      const DatabaseFieldLayout& layout);
// How the database keeps the values of a log field, by the field's name and type.
DatabaseFieldLayout GetDatabaseFieldLayout(RunContext& ctx, std::string_view name, std::string_view logFieldType);

// From here on AddLogField adds database fields, too.
void StartAddingDatabaseFields(RunContext& ctx);
void StopAddingDatabaseFields(RunContext& ctx);

// Whether the format keeps this field out of the database.
bool IsOmittedFromDatabase(RunContext& ctx, std::string_view name);

// "cs(User-Agent)" becomes "cs_user_agent".
sstring MakeLogFieldName(std::string_view name);
// The reference to the label in the language module, or the name with blanks for "_".
sstring LogFieldLabel(RunContext& ctx, std::string_view name);
