/*
 * Writes columns, operands and whole conditions back as text, either as a query would have them or
 * as an indented tree for people. Two tables of strings are indexed by the number of the
 * KSQLConditionType, so a new type needs an entry at the same place in both.
 */
#include "engine/sql/ksql_condition.h"

#include "engine/sql/ksql_tokens.h"

const char* KSQLConditionTypeAsString(KSQLConditionType type) {
  // The parser recognizes comparisons by the first six of these, so changing one changes what
  // queries may contain.
  constexpr const char* names[] = {">=", "<=", ">", "<", "=", "!=", "IS NULL", "NOT", "AND", "OR", "TRUE"};
  return names[static_cast<int>(type)];
}

void KSQLColumn::AppendTo(std::string& text) const {
  if (!tableName.empty()) {
    AppendKSQLName(text, tableName);
    text += '.';
  }
  AppendKSQLName(text, columnName);
}

std::string KSQLColumn::ToText() const {
  std::string text;
  AppendTo(text);
  return text;
}

void KSQLOperand::AppendTo(std::string& text) const {
  switch (kind) {
    case Kind::Column:
      return column.AppendTo(text);
    case Kind::Number:
      // A number stays as it was written and is never converted; a text has lost its quotes and
      // needs AppendKSQLText.
      text += constant;
      return;
    case Kind::Text:
      return AppendKSQLText(text, constant);
  }
}

static void DumpOperand(const KSQLOperand& operand, const std::string& indentation, std::ostream& out) {
  std::string text;
  operand.AppendTo(text);
  out << indentation << (operand.kind == KSQLOperand::Kind::Column ? "Identifier: " : "Constant: ") << text << '\n';
}

void KSQLCondition::Dump(const std::string& indentation, std::ostream& out) const {
  constexpr const char* headings[] = {"GreaterThanOrEqual:", "LessThanOrEqual:", "GreaterThan:", "LessThan:", "Equal:",
                                      "NotEqual:",           "Is NULL:",         "Not:",         "And:",      "Or:",
                                      "Always true"};
  out << indentation << headings[static_cast<int>(type)] << '\n';
  const std::string below = indentation + "  ";
  // The other types leave their operands at the defaults, which would show up as empty constants.
  if (IsComparison() || type == KSQLConditionType::IsNull) DumpOperand(left, below, out);
  if (IsComparison()) DumpOperand(right, below, out);
  for (const KSQLCondition& part : parts) part.Dump(below, out);
}
