/*
 * Reads each text twice, with the point and then the comma as the decimal sign, and compares the
 * optional results exactly; an empty optional means that the text as a whole is no number under
 * that sign.
 */
#include "loading/table_number.h"

#include <gtest/gtest.h>

TEST(TableNumbers, AreNumbersInAllOfTheirCharacters) {
  const struct {
    const char* text;
    // One text may be valid under both signs with different values: "1,234" is 1234 with the point
    // and 1.234 with the comma.
    std::optional<double> withPoint, withComma;  // before the decimals
  } cases[] = {
      {"12", 12, 12},
      {" -0.5 ", -0.5, {}},
      {"+1e-05", 1e-05, 1e-05},
      {".5", 0.5, {}},
      {"7,5", {}, 7.5},
      {"0,125", {}, 0.125},
      {"1,234", 1234, 1.234},
      {"1.234", 1.234, 1234},
      {"-1,234,567.89", -1234567.89, {}},
      {"1.234.567,89", {}, 1234567.89},
      {"12,34,567.5", 1234567.5, {}},  // India
      {"1'234.50", 1234.5, {}},
      {"1’234", 1234, 1234},
      {"1 234 567,5", {}, 1234567.5},
      {"1\u202f234", 1234, 1234},
      {"1\xa0"
       "234,5",
       {},
       1234.5},  // in Latin-1
      {"1 23", {}, {}},
      {"1'234,567.5", {}, {}},
      {"25,00-", {}, {}},
      {"(25.00)", {}, {}},
      {"5 kg", {}, {}},
      {"--5", {}, {}},
      {"1.2.3", {}, {}},
      {"nan", {}, {}},
      {"-", {}, {}},
      {"", {}, {}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ReadTableNumber(c.text, DecimalSign::Point), c.withPoint) << c.text;
    EXPECT_EQ(ReadTableNumber(c.text, DecimalSign::Comma), c.withComma) << c.text;
  }
}
