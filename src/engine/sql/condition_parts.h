#pragma once

#include "engine/sql/compiled_condition.h"

// What compiled conditions are made of.

using RowNumbers = std::vector<rownum_t>;

class ConstantCondition final : public CompiledCondition {
 public:
  ConstantCondition(Table& table, bool value) : CompiledCondition(table), value(value) {}
  void Filter(RowNumbers& rows) override;
  std::optional<RowNumbers> FindRows() override;

  const bool value;
};

// Value is int64_t, or double for floats and for constants that are no whole numbers.
template <class Value>
class ComparisonWithConstant final : public CompiledCondition {
 public:
  ComparisonWithConstant(Table& table, colnum_t col, KSQLConditionType type, Value constant,
                         bool comparesWholeParts = false)
      : CompiledCondition(table), col(col), type(type), constant(constant), comparesWholeParts(comparesWholeParts) {}
  void Filter(RowNumbers& rows) override;
  RowRanges FindRanges() override;

 private:
  const colnum_t col;
  const KSQLConditionType type;
  const Value constant;
  const bool comparesWholeParts;
  std::vector<Value> values;
};

template <class Value>
class ComparisonOfColumns final : public CompiledCondition {
 public:
  ComparisonOfColumns(Table& table, colnum_t left, KSQLConditionType type, colnum_t right)
      : CompiledCondition(table), left(left), right(right), type(type) {}
  void Filter(RowNumbers& rows) override;

 private:
  const colnum_t left, right;
  const KSQLConditionType type;
  std::vector<Value> leftValues, rightValues;
};

// Holds when the column has one of the values. Reports ask for thousands of items in this way.
class OneOf final : public CompiledCondition {
 public:
  OneOf(Table& table, colnum_t col, int64_t value) : CompiledCondition(table), col(col), values{value} {}
  // Takes over the values of another one. Before the first use.
  void Add(const OneOf& other) { values.insert(values.end(), other.values.begin(), other.values.end()); }
  void Filter(RowNumbers& rows) override;
  std::optional<RowNumbers> FindRows() override;
  RowRanges FindRanges() override;

  const colnum_t col;

 private:
  void Prepare();

  std::vector<int64_t> values;
  std::vector<bool> isValue;  // for the lowest value and those above it; empty when they lie too far apart
  bool isPrepared = false;
  std::vector<int64_t> cells;
};

class NullTest final : public CompiledCondition {
 public:
  NullTest(Table& table, colnum_t col, bool isNull) : CompiledCondition(table), col(col), isNull(isNull) {}
  void Filter(RowNumbers& rows) override;
  std::optional<RowNumbers> FindRows() override;

 private:
  const colnum_t col;
  const bool isNull;
  std::vector<int64_t> ints;
  std::vector<double> floats;
};

using ConditionParts = std::vector<std::unique_ptr<CompiledCondition>>;

class AndCondition final : public CompiledCondition {
 public:
  AndCondition(Table& table, ConditionParts parts) : CompiledCondition(table), parts(std::move(parts)) {}
  void Filter(RowNumbers& rows) override;
  std::optional<RowNumbers> FindRows() override;
  RowRanges FindRanges() override;

 private:
  ConditionParts parts;
};

class OrCondition final : public CompiledCondition {
 public:
  OrCondition(Table& table, ConditionParts parts) : CompiledCondition(table), parts(std::move(parts)) {}
  void Filter(RowNumbers& rows) override;

 private:
  ConditionParts parts;
  RowNumbers rest, found, buffer;
};

class NotCondition final : public CompiledCondition {
 public:
  NotCondition(Table& table, std::unique_ptr<CompiledCondition> part)
      : CompiledCondition(table), part(std::move(part)) {}
  void Filter(RowNumbers& rows) override;

 private:
  std::unique_ptr<CompiledCondition> part;
  RowNumbers all, found;
};

// Whether a comparison holds between two values that are not null.
bool Compare(KSQLConditionType type, double left, double right);
