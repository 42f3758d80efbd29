#pragma once

#include <string_view>

class ConfigNode;
class RunContext;

// Turning a log format into the fields of the current profile.

// Where a log field stands in a line and how its values form a hierarchy.
struct LogFieldLayout {
  int index = 0;     // column, from 1; 0: no column feeds the field
  int subindex = 0;  // word within the column, from 1; 0: the whole column
  const char* hierarchyDividers = "";
  bool leftToRight = false;
  bool leadingDivider = false;
  bool caseSensitive = false;
};

// Writes the log field below log.fields, and, while a profile is being created, the database fields
// that follow from it. The name is written in small letters, digits and underscores.
void AddLogField(RunContext& ctx, std::string_view name, std::string_view type, const LogFieldLayout& layout);

struct DatabaseFieldLayout {
  const char* type = "string";
  const char* displayFormatType = nullptr;
  int suppressTop = 0;
  int suppressBottom = 2;
  bool alwaysIncludeLeaves = false;
};
// Writes the field below database.fields.
void AddDatabaseField(RunContext& ctx, std::string_view name, std::string_view label, std::string_view logField,
                      const DatabaseFieldLayout& layout);

// Adds the numerical fields (hits, sizes, visitors) that the answers chose; without a choice those
// that the format offers by default.
void SetUpNumericalFields(RunContext& ctx, ConfigNode* answers);

// "cs(User-Agent)" becomes "cs_user_agent".
const char* MakeLogFieldName(RunContext& ctx, std::string_view name);
// The reference to the label in the language module, or the name with blanks.
const char* LogFieldLabel(RunContext& ctx, std::string_view name);
