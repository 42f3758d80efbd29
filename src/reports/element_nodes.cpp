#include "reports/element_nodes.h"

#include <algorithm>

#include "base/dates.h"
#include "config/config_node.h"
#include "reports/table_answer.h"

namespace {

class ElementWriter {
 public:
  ElementWriter(ReportFields& fields, const ReportElement& element, const ReportScope& scope, ElementAnswer& answer)
      : fields(fields), element(element), scope(scope), answer(answer), totals(answer.GetTotals()) {}

  void WriteTo(ConfigNode* result) {
    const std::vector<ReportColumn>& columns = answer.GetColumns();
    AddSubnode(result, "type", element.type);
    ConfigNode* columnNodes = AddSubnode(result, "columns");
    for (const ReportColumn& column : columns) WriteColumnNode(columnNodes, column);
    if (element.number >= 0) AddSubnode(result, "number", columns[element.number].name);
    WriteRows(AddSubnode(result, "rows"));
    WriteNumberNode(result, "number_of_rows", ReportCell::OfInt(answer.GetRowCount()));
    answer.WriteMore(result);
    if (totals.empty()) return;
    ConfigNode* totalNodes = AddSubnode(result, "totals");
    for (size_t i = 0; i < columns.size(); i++) {
      if (!columns[i].isItem) WriteNumberNode(totalNodes, columns[i].name, totals[i]);
    }
  }

 private:
  void WriteRows(ConfigNode* rows) {
    double largest = 0;
    size_t numRows = 0;
    std::vector<std::pair<ConfigNode*, double>> bars;
    answer.GiveRows([&](std::span<const ReportCell> cells) {
      ConfigNode* row = AddSubnode(rows, std::to_string(numRows++));
      if (element.number >= 0) {
        double number = cells[element.number].AsFloat();
        largest = std::max(largest, number);
        bars.emplace_back(row, number);
        WriteShare(row, number);
      }
      ConfigNode* cellNodes = AddSubnode(row, "cells");
      for (size_t i = 0; i < cells.size(); i++) WriteCell(cellNodes, answer.GetColumns()[i], cells[i]);
      answer.WriteMoreOfRow(row);
    });
    for (auto [row, number] : bars) {
      WriteNumberNode(row, "bar", ReportCell::OfFloat(largest > 0 ? number / largest : 0));
    }
  }

  void WriteShare(ConfigNode* row, double number) {
    if (totals.empty() || !answer.GetColumns()[element.number].isPartOfTotal) return;
    double total = totals[element.number].AsFloat();
    WriteNumberNode(row, "share", ReportCell::OfFloat(total > 0 ? number / total : 0));
  }

  void WriteCell(ConfigNode* cells, const ReportColumn& column, const ReportCell& cell) {
    if (cell.kind != ReportCell::Item) {
      WriteNumberNode(cells, column.name, cell);
      return;
    }
    const FieldItems& items = fields.GetItems(column.field);
    const auto number = static_cast<uint32_t>(cell.integer);
    std::string item = items.GetText(number);
    ConfigNode* node = AddSubnode(cells, column.name, item);
    auto inside = scope.insideOf.find(column.field);
    std::string above = inside == scope.insideOf.end() ? "" : items.GetText(inside->second);
    const bool isSingle = above.empty() && column.levels == ReportColumn::everyStoredItem;
    AddSubnode(node, "label",
               isSingle ? fields.GetLabels(column.field).GetShownSingleLabel(item)
                        : fields.GetShownLabel(column.field, number, above));
    if (items.HasSubitems(number)) AddSubnode(node, "has_subitems", "true");
  }

  ReportFields& fields;
  const ReportElement& element;
  const ReportScope& scope;
  ElementAnswer& answer;
  const std::vector<ReportCell> totals;
};

}  // namespace

std::string ReportCell::GetTimeText() const {
  std::string text(FormatLogDateTime(integer));
  return kind == Day ? text.substr(0, 11) : text;
}

void WriteElementNodes(ConfigNode* result, ReportFields& fields, const ReportElement& element, const ReportScope& scope,
                       ElementAnswer& answer) {
  ElementWriter(fields, element, scope, answer).WriteTo(result);
}

void WriteColumnNode(ConfigNode* columns, const ReportColumn& column) {
  ConfigNode* node = AddSubnode(columns, column.name);
  AddSubnode(node, "label", column.label);
  AddSubnode(node, "display_format_type", column.displayType);
  AddSubnode(node, "is_item", column.isItem ? "true" : "false");
}

ConfigNode* WriteNumberNode(ConfigNode* parent, std::string_view name, const ReportCell& cell) {
  if (cell.kind == ReportCell::Time || cell.kind == ReportCell::Day) {
    return AddSubnode(parent, name, cell.GetTimeText());
  }
  ConfigNode* node = AddSubnode(parent, name);
  if (cell.kind == ReportCell::Int) {
    node->SetType(NodeType::Int);
    node->SetIntValue(cell.integer);
  } else if (cell.kind == ReportCell::Float) {
    node->SetType(NodeType::Float);
    node->SetFloatValue(cell.real);
  }
  return node;
}
