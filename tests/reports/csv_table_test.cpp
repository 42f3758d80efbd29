/*
 * Passes hand-made answers to WriteCsvTable, collects the pieces of text it hands back, and
 * compares them with the expected CSV. The numbers are tested as the only cell of a table whose
 * heading is cut off again. The formulas are tested as headings of a table without rows, so the
 * heading line is the whole output.
 */
#include "reports/csv_table.h"

#include "reports/log_entries_fixture.h"

struct CsvTableTest : LogEntriesFixture {
  struct SingleCell : ElementAnswer {
    explicit SingleCell(ReportCell cell) : ElementAnswer({ReportColumn{.label = "Total"}}), cell(cell) {}
    void GiveRows(const TakeRow& takeRow) override { takeRow({&cell, 1}); }
    uint64_t GetRowCount() const override { return 1; }
    const ReportCell cell;
  };
  std::string Write(ReportCell cell) {
    SingleCell answer(cell);
    std::string csv;
    WriteCsvTable(*fields, answer, {}, [&](std::string_view text) { csv += text; });
    // Drops the heading line: "Total\n63799.99\n" becomes "63799.99\n".
    return csv.substr(csv.find('\n') + 1);
  }
};

TEST_F(CsvTableTest, HasSumsAsSomebodyWouldWriteThem) {
  EXPECT_EQ(Write(ReportCell::OfFloat(63799.990000000034)), "63799.99\n");
  EXPECT_EQ(Write(ReportCell::OfFloat(123'456'789'012'345)), "123456789012345\n");
  EXPECT_EQ(Write(ReportCell::OfFloat(0.00000025)), "0.00000025\n");
  EXPECT_EQ(Write(ReportCell::OfInt(INT64_MAX)), "9223372036854775807\n");
}

// A spreadsheet would run them, but has to add up what is below zero. Headings come from logs, too, and are written
// alike.
TEST_F(CsvTableTest, DisarmsFormulasAndLeavesNumbers) {
  // An apostrophe goes before a text that starts like a formula, unless it is a number or a lone
  // minus. "-1.234,56" counts as a number, and is quoted only because of its comma.
  const std::pair<const char*, const char*> cases[] = {
      {"=SUM(A1)", "'=SUM(A1)"},
      {"@home", "'@home"},
      {"+49 30 1234", "'+49 30 1234"},
      {"-1+cmd|' /C calc'!A0", "'-1+cmd|' /C calc'!A0"},
      {"-A1", "'-A1"},
      {"\t=1", "'\t=1"},
      {"-15.07", "-15.07"},
      {"+5", "+5"},
      {"-1.234,56", "\"-1.234,56\""},
      {"-", "-"},
  };
  for (const auto& [text, written] : cases) {
    struct : ElementAnswer {
      using ElementAnswer::ElementAnswer;
      void GiveRows(const TakeRow&) override {}
      uint64_t GetRowCount() const override { return 0; }
    } answer({ReportColumn{.label = text}});
    std::string csv;
    WriteCsvTable(*fields, answer, {.isForSpreadsheets = true}, [&](std::string_view piece) { csv += piece; });
    EXPECT_EQ(csv, std::string(written) + '\n');
  }
}
