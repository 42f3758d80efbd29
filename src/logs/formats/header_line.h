#pragma once

#include <string>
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
// Whether it is one that tells the columns of the lines behind it, or their date: "#Fields: time c-ip".
bool IsW3cHeader(std::string_view line);
// What a header line says holds for all lines behind it, until one that begins with the same word comes. Adds the line
// to those that hold, and takes away the one before it.
void AddHeader(std::string& headers, std::string_view line);
// Turns a header line into the log fields and format options of a profile. Kinds: "W3C", "WebSTAR",
// "Netscape", "FW1NG", "FW1", "CSV", "CSV GENERIC". With `hasDate`, a line of its own has told the date of the lines.
void DeriveFormatFromFieldsLine(FormatFields& fields, std::string_view line, std::string_view kind, bool hasDate);
