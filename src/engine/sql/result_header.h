#pragma once

#include "engine/sql/result_column.h"

// What a query selects from its source.
std::vector<ResultValue> FindResultValues(const KSQLQuery& query, Table& source);

// The header of a new table for these values: with the columns that "create table" names, or else with columns like
// those of the source. The caller deletes it.
ConfigNode* MakeResultHeader(RunContext& ctx, const KSQLQuery& query, Table& source,
                             const std::vector<ResultValue>& values);
// The node of a column that "create table" names.
ConfigNode* MakeKSQLColumnNode(RunContext& ctx, const KSQLCreateColumn& column);
