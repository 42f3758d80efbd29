#pragma once

#include <string_view>

#include "logs/formats/format_fields.h"

// What columns become whose names many programs use.

struct KnownColumn {
  std::string_view names;  // separated by "|", compared without regard to case
  const char* type;
  LogFieldLayout layout;
  const char* field = nullptr;       // the name of the field, where it is not the column's
  const char* dateFormat = nullptr;  // of the whole log, when it has this column
  const char* timeFormat = nullptr;
};
inline constexpr LogFieldLayout textLayout{.leftToRight = true};
inline constexpr LogFieldLayout dateLayout{.hierarchyDividers = "/", .leftToRight = true};
inline constexpr LogFieldLayout timeLayout{.hierarchyDividers = ":", .leftToRight = true, .caseSensitive = true};
inline constexpr LogFieldLayout sizeLayout{.caseSensitive = true};

// Null where nobody knows such a name.
const KnownColumn* FindKnownColumn(std::string_view name);

// A column that holds a request, "GET /index.html HTTP/1.1", has three fields.
struct RequestColumn {
  std::string_view name;
  struct Field {
    const char* name;
    const char* type;
    LogFieldLayout layout;
  } fields[3];
};
const RequestColumn* FindRequestColumn(std::string_view name);

bool IsNamed(std::string_view names, std::string_view name);
