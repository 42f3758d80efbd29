#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "reports/element_answer.h"

class ConfigNode;
class ReportFields;
class RunContext;

struct CsvFormat {
  // Spreadsheets run a text that begins like a formula: an apostrophe in front of it keeps it a text. They know dates
  // as 2024-03-05, and letters by a mark at the beginning of the file. Averages of sessions are rounded as on pages.
  bool isForSpreadsheets = false;
};

// Writes the rows of an element as comma-separated text, with a line of headings: items as people read them, numbers
// without dividers, and durations in seconds.
void WriteCsvTable(ReportFields& fields, ElementAnswer& answer, CsvFormat format,
                   const std::function<void(std::string_view)>& write);
// The same for all tables of a report, or for one of its elements, with the numbers of the database in use.
void WriteReportAsCsv(RunContext& ctx, ConfigNode* report, CsvFormat format,
                      const std::function<void(std::string_view)>& write);
