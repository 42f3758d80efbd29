#pragma once

#include <string>

#include "reports/filter_condition.h"

class Profile;

// What a filter asks of one field, for the heading of a report: "Page: /docs/ or /shop/", "Date: 01/Mar/2024 -
// 03/Mar/2024", or "All data".
std::string DescribeFieldFilter(Profile& profile, const FilterCondition& condition, int field);

// What it asks of several fields at once, of sessions, or in a way that has no such short form, as an expression.
std::string DescribeOtherFilters(Profile& profile, const FilterCondition& condition);
