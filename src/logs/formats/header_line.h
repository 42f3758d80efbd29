#pragma once

#include <string_view>

class FormatFields;

// Many logs say in a header line what their columns are.

enum class LinePlace {
  InLog,
  BeginsTable,  // the first line of a CSV log, which always is a header
  InTable,      // behind it: rows may begin with any text, also with what other logs begin a header with
};

// The kind of a line, or null when it is no such header.
const char* FindFormatLineKind(std::string_view line, LinePlace place);
// Turns a header line into the log fields and format options of a profile. Kinds: "W3C", "WebSTAR",
// "Netscape", "FW1NG", "FW1", "CSV", "CSV GENERIC". With `hasDate`, a line of its own has told the date of the lines.
void DeriveFormatFromFieldsLine(FormatFields& fields, std::string_view line, std::string_view kind, bool hasDate);
