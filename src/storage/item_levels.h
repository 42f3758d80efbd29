#pragma once

#include <string_view>

class RunContext;

// Whether an item of a database field stands for itself, as "/a/b.html" does, and not for all items below a level of
// the field's hierarchy, as "/a/" does.
bool IsBottomLevelItem(RunContext& ctx, int databaseField, std::string_view item);
