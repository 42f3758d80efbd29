#pragma once

#include "reports/element_answer.h"

class ReportFields;
struct ReportScope;

// Writes the answer to an element as nodes, for pages:
//
//   type = "table"
//   columns = { page = { label = "Page" is_item = "true" }  hits = { label = "Hits" display_format_type = "integer" } }
//   number = "hits"                     whose shares the rows have
//   rows = { 0 = {
//     share = 0.47                      of the total; none for averages and the like
//     bar = 1.0                         of the largest number here
//     cells = { page = "/docs/" { label = "/docs/" has_subitems = "true" }  hits = 1204 }
//   } ... }
//   number_of_rows = 64                 of the whole list
//   totals = { hits = 2560 }            of the log, for the last line
//
// Numbers are raw. A cell without a value is the empty text.
void WriteElementNodes(ConfigNode* result, ReportFields& fields, const ReportElement& element, const ReportScope& scope,
                       ElementAnswer& answer);

void WriteColumnNode(ConfigNode* columns, const ReportColumn& column);
ConfigNode* WriteNumberNode(ConfigNode* parent, std::string_view name, const ReportCell& cell);
