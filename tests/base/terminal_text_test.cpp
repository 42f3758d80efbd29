#include "base/terminal_text.h"

#include <gtest/gtest.h>

TEST(TerminalText, HoldsNoCommands) {
  struct Case {
    std::string_view text, shown;
  };
  const Case cases[] = {
      {"plain\ttext\r\n", "plain\ttext\r\n"},
      {"\x1b]0;title\a\x7f", "\\x1b]0;title\\x07\\x7f"},
      {"hidden\rshown", "hidden\\x0dshown"},
      {"progress\r", "progress\r"},
      // Letters hold bytes that are commands by themselves, and commands have a long form.
      {"caf\u00e9 \u00c0 \u20ac \u00a9 \U0001f600", "caf\u00e9 \u00c0 \u20ac \u00a9 \U0001f600"},
      {"\u009b2J", "\\x9b2J"},
      {"\x9b\xc2x\xe9\n\x9b", "\\x9b\xc2x\xe9\n\\x9b"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(TerminalText().Show(c.text), c.shown);
    // It comes in pieces of any size.
    TerminalText text;
    std::string shown;
    if (c.text.find('\r') != c.text.npos) continue;
    for (const char byte : c.text) shown += text.Show({&byte, 1});
    EXPECT_EQ(shown, c.shown);
  }
  EXPECT_EQ(TerminalText(TerminalText::WithinLine).Show("caf\u00e9\r\n\t\x9b"), "caf\u00e9\\x0d\\x0a\\x09\\x9b");
}

TEST(PlainLine, IsShortAndHasNoHalfCharacters) {
  EXPECT_EQ(MakePlainLine("550 \x1b[2J no\r\nsuch file"), "550  [2J no  such file");
  const std::string line = MakePlainLine(std::string(499, 'x') + "\u00e9" + std::string(1 << 20, 'x'));
  EXPECT_EQ(line, std::string(499, 'x'));
}
