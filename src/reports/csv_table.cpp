#include "reports/csv_table.h"

#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <type_traits>

#include "reports/report_fields.h"

namespace {

constexpr size_t textAtOnce = 64 << 10;

bool IsFormula(std::string_view text) {
  constexpr std::string_view beginnings = "=+-@\t\r";
  return !text.empty() && beginnings.find(text[0]) != beginnings.npos && text != "-";
}

class CsvText {
 public:
  explicit CsvText(CsvFormat format) : format(format) {}

  void AddText(std::string_view value) {
    StartCell();
    const bool isDisarmed = format.disarmsFormulas && IsFormula(value);
    if (value.find_first_of(",\"\n\r") == value.npos) {
      if (isDisarmed) text += '\'';
      text += value;
      return;
    }
    text += isDisarmed ? "\"'" : "\"";
    for (char c : value) {
      if (c == '"') text += '"';
      text += c;
    }
    text += '"';
  }
  template <class Number>
  void AddNumber(Number number) {
    StartCell();
    char digits[400];
    char* end = digits;
    if constexpr (std::is_floating_point_v<Number>) {
      end = std::to_chars(digits, digits + sizeof digits, number, std::chars_format::fixed).ptr;
    } else {
      end = std::to_chars(digits, digits + sizeof digits, number).ptr;
    }
    text.append(digits, end);
  }
  void AddAverage(double number) { AddNumber(std::round(number * 100) / 100); }
  // Without the last digits of a sum, in which decimals such as 0.1 leave a trace.
  void AddSum(double number) {
    char digits[40];
    snprintf(digits, sizeof digits, "%.15g", number);
    AddNumber(strtod(digits, nullptr));
  }
  void EndLine() {
    text += '\n';
    isFirst = true;
  }

  std::string text;

 private:
  void StartCell() {
    if (!isFirst) text += ',';
    isFirst = false;
  }

  const CsvFormat format;
  bool isFirst = true;
};

}  // namespace

void WriteCsvTable(ReportFields& fields, ElementAnswer& answer, CsvFormat format,
                   const std::function<void(std::string_view)>& write) {
  const std::vector<ReportColumn> columns = answer.GetFileColumns();
  CsvText csv(format);
  for (const ReportColumn& column : columns) csv.AddText(column.label);
  csv.EndLine();
  answer.GiveFileRows([&](std::span<const ReportCell> cells) {
    for (size_t i = 0; i < cells.size(); i++) {
      const ReportCell& cell = cells[i];
      if (cell.kind == ReportCell::Item) {
        std::string item = fields.GetItems(columns[i].field).GetText(static_cast<uint32_t>(cell.integer));
        csv.AddText(fields.GetLabels(columns[i].field).GetLabel(item));
      } else if (cell.kind == ReportCell::Time || cell.kind == ReportCell::Day) {
        csv.AddText(cell.GetTimeText());
      } else if (cell.kind == ReportCell::Float && columns[i].denominator != -1) {
        csv.AddAverage(cell.real);
      } else if (cell.kind == ReportCell::Float) {
        csv.AddSum(cell.real);
      } else if (cell.kind == ReportCell::Int) {
        csv.AddNumber(cell.integer);
      } else {
        csv.AddText("");
      }
    }
    csv.EndLine();
    if (csv.text.size() >= textAtOnce) {
      write(csv.text);
      csv.text.clear();
    }
  });
  write(csv.text);
}
