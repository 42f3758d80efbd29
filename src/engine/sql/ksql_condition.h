#pragma once

#include <ostream>
#include <string>
#include <vector>

// A column as a query calls it, in small letters like all names.
struct KSQLColumn {
  std::string tableName;  // or an alias of it; empty when the query leaves it out
  std::string columnName;

  // As it stands in a query.
  std::string ToText() const;
  void AppendTo(std::string& text) const;
  bool operator==(const KSQLColumn&) const = default;
};

// What a comparison compares: a column, a number, or a text that stood in quotes.
struct KSQLOperand {
  enum class Kind { Column, Number, Text };
  Kind kind = Kind::Number;
  KSQLColumn column;
  std::string constant;  // as it was written, without the quotes

  void AppendTo(std::string& text) const;
  bool operator==(const KSQLOperand&) const = default;
};

enum class KSQLConditionType {
  GreaterOrEqual,
  LessOrEqual,
  Greater,
  Less,
  Equal,
  NotEqual,
  IsNull,
  Not,
  And,
  Or,
  True,
};

// What a query demands of a row.
struct KSQLCondition {
  KSQLConditionType type = KSQLConditionType::True;
  KSQLOperand left, right;           // of a comparison; IsNull has the left one
  std::vector<KSQLCondition> parts;  // of And and Or at least two, of Not one

  bool IsComparison() const { return type <= KSQLConditionType::NotEqual; }

  // A line for each part, those below it indented, for people.
  void Dump(const std::string& indentation, std::ostream& out) const;
  bool operator==(const KSQLCondition&) const = default;
};

// ">=", "<=", ">", "<", "=", "!=", "IS NULL", "NOT", "AND", "OR" or "TRUE".
const char* KSQLConditionTypeAsString(KSQLConditionType type);
