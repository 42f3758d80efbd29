/*
 * Turns the answer to a report element into a tree of nodes. ElementWriter writes the columns
 * first, then the rows as the answer gives them, and at last the totals. Shares and bars are added
 * to the row nodes afterwards, because they depend on the totals or on all rows given. Single
 * values go through WriteNumberNode, which also serves for shares, bars and totals.
 */
#include "reports/element_nodes.h"

#include <algorithm>
#include <cmath>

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
    // The element's number is an index into the columns, negative when there is none. Rows then
    // get neither shares nor bars.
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
  struct NumberOfRow {
    ConfigNode* node;
    double number;
  };

  void WriteRows(ConfigNode* rows) {
    size_t numRows = 0;
    // Remembers each row's node with its number, since the largest number, by which bars are
    // measured, is known only after the last row.
    std::vector<NumberOfRow> numbers;
    answer.GiveRows([&](std::span<const ReportCell> cells) {
      ConfigNode* row = AddSubnode(rows, std::to_string(numRows++));
      if (element.number >= 0) numbers.push_back({row, cells[element.number].AsFloat()});
      ConfigNode* cellNodes = AddSubnode(row, "cells");
      for (size_t i = 0; i < cells.size(); i++) WriteCell(cellNodes, answer.GetColumns()[i], cells[i]);
      answer.WriteMoreOfRow(row);
    });
    if (numbers.empty()) return;
    const bool areParts = !totals.empty() && answer.GetColumns()[element.number].isPartOfTotal;
    // Zero stands for a missing total too, and then WriteBars goes by the signs of the rows alone.
    const double total = areParts ? totals[element.number].AsFloat() : 0;
    if (areParts) WriteShares(numbers, total);
    WriteBars(numbers, total);
  }

  // Where gains and losses cancel out, nothing is a share of what is left. A few refunds do no harm, unless a part is
  // more than the whole.
  void WriteShares(const std::vector<NumberOfRow>& numbers, double total) {
    const auto [losses, largest] = answer.GetExtremes();
    constexpr double whole = 1.0001;  // sums of decimals depend a little on their order
    // The total less the losses is the sum of the gains, so the smaller of both sides is compared
    // with a quarter of the total. Gains of 600 and 400 with losses of 100 make 900, and 100 is
    // below 225: shares are written. With losses of 400 the total is 600, and 400 is above 150:
    // none are.
    if (largest > whole * std::abs(total) || std::min(-losses, total - losses) > 0.25 * std::abs(total)) return;
    for (const NumberOfRow& row : numbers) {
      // A total of zero gets this far only when there are no gains or losses at all; the check for
      // zero then avoids dividing zero by zero.
      WriteNumberNode(row.node, "share", ReportCell::OfFloat(row.number == 0 ? 0 : row.number / total));
    }
  }

  // Losses have bars only where they make the total, or where there is nothing else.
  void WriteBars(const std::vector<NumberOfRow>& numbers, double total) {
    const bool hasGains = std::ranges::any_of(numbers, [](const NumberOfRow& row) { return row.number > 0; });
    // With a sign of -1 the losses are turned into lengths: -50 and -20 without a total get bars
    // of 1 and 0.4. With a total of 20, rows of 30 and -10 get 1 and 0.
    const double sign = total < 0 || (total == 0 && !hasGains) ? -1 : 1;
    double largest = 0;
    for (const NumberOfRow& row : numbers) largest = std::max(largest, sign * row.number);
    for (const NumberOfRow& row : numbers) {
      const double length = std::max(0.0, sign * row.number);
      WriteNumberNode(row.node, "bar", ReportCell::OfFloat(largest > 0 ? length / largest : 0));
    }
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
    // When the report is confined to an item of this field, labels are made with regard to that
    // item. The short way for single labels is only for stored items without one above them.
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
  // The first 11 characters are the day, as in "05/Mar/2024".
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

// Times become text, while numbers keep their type and full precision. Any other kind leaves the
// node without a value, so WriteCell has to deal with items before it calls this.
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
