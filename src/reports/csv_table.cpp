/*
 * Turns the cells of report elements into comma-separated text and hands it to a callback in
 * pieces. WriteReportAsCsv runs one query for the whole report and passes each of its elements to
 * WriteCsvTable. There a CsvText gathers the lines, while AddCell chooses by the kind of a cell
 * how its value becomes text. The format is kept in the CsvText, so that the functions for labels,
 * times and numbers all decide by the same one.
 */
#include "reports/csv_table.h"

#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <type_traits>

#include "base/csv_text.h"
#include "base/dates.h"
#include "base/sstring.h"
#include "config/database_fields.h"
#include "database/database.h"
#include "reports/report_fields.h"
#include "reports/report_query.h"

namespace {

constexpr size_t textAtOnce = 64 << 10;

// A sign alone does not make a formula: "-12.5" and "-" count as numbers, since nothing but
// digits, points and commas follows the sign. "-2+3" is a formula because of its second sign, and
// "=1" because only signs are excepted.
bool IsFormula(std::string_view text) {
  constexpr std::string_view beginnings = "=+-@\t\r";
  const bool hasSign = text.starts_with('-') || text.starts_with('+');
  const bool isNumber = hasSign && text.find_first_not_of("0123456789.,", 1) == text.npos;  // or "-", for none
  return !text.empty() && beginnings.find(text[0]) != beginnings.npos && !isNumber;
}

// "2024-03-05 14:03:09" for "05/Mar/2024 14:03:09", and the same for a day alone.
std::string GetTimeForSpreadsheets(const std::string& time) {
  // The day's text has fixed places: the year begins at 7, the month at 3 and the day at 0. The
  // "00" holds the place of the month, whose two digits are then written over it from text[5] on.
  // A text of fewer than seven characters would make substr throw.
  std::string text = time.substr(7, 4) + "-00-" + time.substr(0, 2);
  PutTwoDigits(&text[5], ParseMonth(std::string_view(time).substr(3)));
  // The day takes 11 characters and a blank follows, so the hour begins at 12. Without a digit
  // there, only the day is given. Unknown parts behind a known hour become zeros: "14:__:__" gives
  // "14:00:00".
  const bool hasTime = time.size() > 12 && IsDigit(time[12]);
  return hasTime ? text + " " + ReplaceAll(time.substr(12), "__", "00") : text;
}

class CsvText {
 public:
  explicit CsvText(CsvFormat format) : format(format) {}

  void AddText(std::string_view value) {
    StartCell();
    const bool isDisarmed = format.isForSpreadsheets && IsFormula(value);
    isDisarmed ? AppendCsvText(text, "'" + std::string(value)) : AppendCsvText(text, value);
  }
  template <class Number>
  void AddNumber(Number number) {
    StartCell();
    // Fixed notation never has an exponent, so the largest doubles need 309 digits before the
    // point and the smallest more than 320 behind it. Both fit in here with their sign. Without a
    // precision, to_chars writes the fewest digits that read back as the same number.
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
  // Without the last digits of a sum, in which decimals such as 0.1 leave a trace; but with its cents. Most are whole.
  void AddSum(double number) {
    // Below 1e15 a double holds whole numbers exactly, and they fit in an int64_t, so the cast
    // loses nothing.
    if (std::trunc(number) == number && std::abs(number) < 1e15) return AddNumber(static_cast<int64_t>(number));
    char digits[400];
    // Twelve significant digits turn 0.30000000000000004 into 0.3. From 1e10 on they would no
    // longer reach the cents: 12345678901.25 has eleven digits before the point, so that two
    // decimals are asked for instead. Reading the text back lets AddNumber write it without an
    // exponent or zeros at the end.
    snprintf(digits, sizeof digits, std::abs(number) < 1e10 ? "%.12g" : "%.2f", number);
    AddNumber(strtod(digits, nullptr));
  }
  void EndLine() {
    text += '\n';
    isFirst = true;
  }

  const CsvFormat format;
  std::string text;

 private:
  void StartCell() {
    if (!isFirst) text += ',';
    isFirst = false;
  }

  // Kept apart from the text, because that is emptied between lines while a table is being written
  // and so can't tell where a line begins.
  bool isFirst = true;
};

std::string GetLabel(ReportFields& fields, const ReportColumn& column, uint32_t number, CsvFormat format) {
  const std::string item = fields.GetItems(column.field).GetText(number);
  // Items of the date field that don't begin with a digit, or are empty, can't be taken apart as
  // dates and get their usual label below.
  const bool isDay = column.field == fields.fields.Numbers().dateTime && !item.empty() && IsDigit(item[0]);
  if (format.isForSpreadsheets && isDay) return GetTimeForSpreadsheets(item);
  const std::string label = fields.GetLabels(column.field).GetLabel(item);
  const bool showsLevels = column.levels != ReportColumn::everyStoredItem;
  return showsLevels ? label + fields.GetRemarkBesideLevel(column.field, number) : label;
}

// How many of the units that a duration is counted in make a second.
double GetUnitsPerSecond(const ReportColumn& column) {
  return column.displayType == "duration_milliseconds" ? 1e3 : column.displayType == "duration_microseconds" ? 1e6 : 1;
}

// The order of the cases matters: a duration in small units is converted before the rounding for
// sessions can apply. 1234.567 milliseconds become 1234.57 and then 1.23457 seconds, and AddSum
// removes what the division leaves behind.
void AddReal(CsvText& csv, const ReportColumn& column, double number) {
  const double units = GetUnitsPerSecond(column);
  if (units > 1) return csv.AddSum(std::round(number * 100) / 100 / units);
  const bool isRounded = csv.format.isForSpreadsheets && column.sessionNumber != SessionNumber::None;
  if (isRounded && column.displayType == "duration_compact") return csv.AddNumber(std::llround(number));
  if (isRounded || column.denominator != -1) return csv.AddAverage(number);
  csv.AddSum(number);
}

void AddCell(CsvText& csv, ReportFields& fields, const ReportColumn& column, const ReportCell& cell) {
  switch (cell.kind) {
    case ReportCell::Item:
      return csv.AddText(GetLabel(fields, column, static_cast<uint32_t>(cell.integer), csv.format));
    case ReportCell::Time:
    case ReportCell::Day:
      return csv.AddText(csv.format.isForSpreadsheets ? GetTimeForSpreadsheets(cell.GetTimeText())
                                                      : cell.GetTimeText());
    case ReportCell::Float:
      return AddReal(csv, column, cell.real);
    case ReportCell::Int:
      // Only durations in small units go through a double, as 1500 milliseconds become 1.5. Other
      // integers are written directly and stay exact at any size.
      if (GetUnitsPerSecond(column) > 1) return AddReal(csv, column, cell.AsFloat());
      return csv.AddNumber(cell.integer);
    case ReportCell::Nothing:
      // Even an empty cell has to be started, or the commas of this line would no longer match the
      // headings.
      return csv.AddText("");
  }
}

}  // namespace

void WriteCsvTable(ReportFields& fields, ElementAnswer& answer, CsvFormat format,
                   const std::function<void(std::string_view)>& write) {
  const std::vector<ReportColumn> columns = answer.GetFileColumns();
  CsvText csv(format);
  for (const ReportColumn& column : columns) csv.AddText(column.label);
  csv.EndLine();
  answer.GiveFileRows([&](std::span<const ReportCell> cells) {
    for (size_t i = 0; i < cells.size(); i++) AddCell(csv, fields, columns[i], cells[i]);
    csv.EndLine();
    // Looked at only behind a complete line, so that each piece ends with one. The callback must
    // use or copy its text before it returns, since the buffer is emptied and filled again.
    if (csv.text.size() >= textAtOnce) {
      write(csv.text);
      csv.text.clear();
    }
  });
  write(csv.text);
}

void WriteReportAsCsv(RunContext& ctx, ConfigNode* report, CsvFormat format,
                      const std::function<void(std::string_view)>& write) {
  ReportQuery query(GetCurrentDatabase(ctx), report, GetCurrentView(ctx), ReportQuery::ElementsAlone);
  // The UTF-8 byte order mark. It belongs at the very beginning of the output, so it is written
  // here once and not for each table.
  if (format.isForSpreadsheets) write("\xEF\xBB\xBF");
  for (const ReportQuery::Element& element : query.GetElements()) {
    if (&element != &query.GetElements().front()) write("\n");
    WriteCsvTable(query.GetFields(), *element.answer, format, write);
  }
}
