#include "config/display_format.h"

#include <gtest/gtest.h>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/labels.h"
#include "config/language.h"
#include "config/node_access.h"
#include "support/test_context.h"

class DisplayFormatTest : public testing::Test, protected TestContext {
 protected:
  void SetUp() override {
    installation.Write("language/english/lang_stats.cfg", R"cfg(lang_stats = {
        numbers = { thousands_divider = ","  decimal_divider = "." }
        months_short = { Mar = Mrz }
        weekdays = { 1 = Sunday 7 = Saturday corrupt_date_time = "(none)" }
        hours = { 0 = midnight }
        miscellaneous.default_page = "(default page)"
      })cfg");
    state.SetUpRoot(ctx);
  }
};

TEST_F(DisplayFormatTest, FormatsEachType) {
  struct Case {
    const char* value;
    const char* type;
    const char* expected;
  };
  const Case cases[] = {
      {"999", "integer", "999"},
      {"1000", "integer", "1,000"},
      {"-123", "integer", "-123"},
      {"-100000", "integer", "-100,000"},
      {"1.5e6", "integer", "1,500,000"},
      {"1e300", "integer", "9,200,000,000,000,000,000"},
      {"1234567.891", "float", "1,234,567.89"},
      {"-12.5", "two_digit_fixed", "-12.50"},
      {"0", "bandwidth", "0 B"},
      {"1024", "bandwidth", "1024 B"},
      {"1025", "bandwidth", "1.00 K"},
      {"1572864", "bandwidth", "1.50 M"},
      {"1073741825", "bandwidth", "1.00 G"},
      {"2748779069440", "bandwidth", "2.50 T"},
      {"3725", "duration_hhmmss", "1:02:05"},
      {"61005", "duration_milliseconds", "00:01:01.005"},
      {"__/Mar/2024 __:__:__", "date_time", "Mrz/2024"},
      {"/dir/{default}", "page", "/dir/ (default page)"},
      {"7", "day_of_week", "Saturday"},
      {"9", "day_of_week", "(none)"},
      {"00", "hour_of_day", "midnight"},
      {"as it is", "", "as it is"},
  };
  for (const Case& c : cases) EXPECT_EQ(FormatByDisplayType(ctx, c.value, c.type), c.expected) << c.type;
  EXPECT_THROW(FormatByDisplayType(ctx, "1", "nonsense"), Error);
}

TEST_F(DisplayFormatTest, UsesTheDividersOfTheProfileAsSoonAsThereIsOne) {
  EXPECT_EQ(FormatIntegerWithDividers(ctx, 1'000'000), "1,000,000");
  auto use = [&](const char* name, const char* thousandsDivider) {
    ConfigNode* profile = AddSubnode(state.profiles, name);
    SetNodeString(profile, "output.number_thousands_divider", thousandsDivider);
    SetNodeString(profile, "output.number_decimal_divider", ",");
    SetCurrentProfile(ctx, profile);
  };
  use("plain", "none");
  EXPECT_EQ(FormatIntegerWithDividers(ctx, 1'000'000), "1000000");
  use("swiss", "'");
  EXPECT_EQ(FormatByDisplayType(ctx, "1234.5", "float"), "1'234,50");
  EXPECT_EQ(FormatByteCount(ctx, 1'572'864), "1,50 M");
  SetNodeString(state.profile, "log.fields.page.type", "page");
  SelectCurrentLanguage(ctx);
  EXPECT_EQ(GetNodeValueOrName(ctx, "FIELD_DESCRIPTION_page"), "Page");
  SetNodeBool(state.profile, "output.use_base_ten_for_byte_display", true);
  EXPECT_EQ(FormatByteCount(ctx, 1'500'000), "1,50 M");
}

TEST_F(DisplayFormatTest, LabelsPeriods) {
  const std::pair<const char*, const char*> periods[] = {
      {"", "entire log period"},
      {"__/___/2004 __:__:__", "2004"},
      {"05/Mar/2024", "05/Mrz/2024"},
      {"05/Mar/2024 14:__:__", "05/Mrz/2024 14"},
      {"05/Mar/2024 14:03:__", "05/Mrz/2024 14:03"},
      {"05/Jan/2024 14:03:09", "05/Jan/2024 14:03:09"},
      {"today", "today"},
  };
  for (const auto& [period, label] : periods) EXPECT_EQ(DescribeDateRangeText(ctx, period), label);
}

TEST_F(DisplayFormatTest, LabelsNetworksAndShadesColours) {
  const std::pair<const char*, const char*> networks[] = {
      {"", "entire network"}, {".ipnumberonly", "IP numbers"}, {".com", ".com"}, {"example", "example"}};
  for (const auto& [item, label] : networks) {
    EXPECT_EQ(LabelIpNumberItem(item), label);
    EXPECT_EQ(IsNamedNetworkItem(item), std::string_view(item) == "example");
  }
  const OwnedNode node(NewStringNode(ctx, "ff8000"));
  const Color orange = GetNodeColor(node.get());
  const std::pair<double, const char*> shades[] = {{0, "#ff8000"}, {0.25, "#7f4000"}, {0.5, "#ff8000"}, {1, "#ffffff"}};
  for (const auto& [fraction, text] : shades) EXPECT_EQ(ShadeColorAsHex(orange, fraction), text);
  SetNodeInt(node.get(), "red", 1);
  SetNodeInt(node.get(), "green", 2);
  SetNodeInt(node.get(), "blue", 3);
  EXPECT_EQ(GetNodeColor(node.get()), (Color{1, 2, 3}));
}
