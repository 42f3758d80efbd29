#pragma once

#include "engine/sql/result_column.h"

// What a query selects from its source.
std::vector<ResultValue> FindResultValues(const KSQLQuery& query, Table& source);

// The columns of a new table for these values: those that "create table" names, or else columns like those of the
// source.
TableSchema MakeResultSchema(const KSQLQuery& query, Table& source, const std::vector<ResultValue>& values);
// A column that "create table" names.
TableColumn MakeKSQLColumn(const KSQLCreateColumn& column);
