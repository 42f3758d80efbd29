#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "reports/report_columns.h"

// One element of a report as the profile describes it, with what a page has chosen:
//
//   page = {
//     report_element_type = "table"     others: overview, log_detail, calendar, and those of report_columns.cpp
//     header = { page = { subitems_level = "1" } hits = "" size = "" }    the fields; without numbers `number` is added
//     number = "hits"                   whose shares are shown; by default that of the report
//     sort_by = "-hits"                 by default the number, largest first, whether it lies above or below zero
//     starting_row = "0"
//     ending_row = "19"                 the last one; without it there is no end
//     find = "some words"               only stored items with these words, at any level
//     omit_empty_items = "true"         leaves out entries that have no item
//     filters = ""                      beside those of the report
//   }
struct ReportElement {
  ReportElement(Profile& profile, ConfigNode* node, std::string_view reportNumber);

  // A list of days, weekdays or hours.
  bool IsAboutTime() const { return columns.size() > 0 && columns[0].isItem && columns[0].isTime; }

  std::string name;
  std::string type;
  std::vector<ReportColumn> columns;
  int number = -1;      // of the column whose shares are shown; -1 without numbers
  int sortColumn = -1;  // -1 when the rows have an order of their own
  bool largestFirst = true;
  bool isBySize = false;  // the largest first, whether gains or losses
  uint64_t firstRow = 0;
  uint64_t endRow = UINT64_MAX;  // behind the last one
  std::string find;
  bool omitEmptyItems = false;
  std::string filters;
  std::string through;                 // the page of session paths; see session_paths_answer.h
  std::vector<std::string> openPaths;  // of session paths

 private:
  int FindColumn(std::string_view columnName) const;  // -1 when there is none
  void ReadOrder(std::string_view order);
};

// What a page asks for: a report with its elements, or a single element.
struct ReportDefinition {
  ReportDefinition(Profile& profile, ConfigNode* node);

  bool isSingleElement = false;
  std::string number;  // of the graph
  std::string filters;
  int listsShown = allLists;            // the first ones of fields that have some items, but not too many
  std::vector<ReportElement> elements;  // without those on fields of the next build, as long as there are others

  static constexpr int allLists = -1;
};

// Raises what a report of the profile asks for in vain, before any data is read.
void CheckReport(Profile& profile, ConfigNode* report);
