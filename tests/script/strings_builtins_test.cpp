/*
 * Pins down the edge cases of the string built-ins as pairs of a script and the value it must
 * give. Texts count as bytes, and the subnodes that split() makes are read back by further script
 * code.
 */
#include "script/builtins_fixture.h"

using BuiltinsStringsTest = BuiltinsTest;

TEST_F(BuiltinsStringsTest, ComparesAndSearchesBytes) {
  // The two bytes C3 A9 are greater than 'z' (0x7A), so bytes compare as unsigned, and length()
  // counts both. index() with a start still counts from the beginning of the text: from 2 on, 'at'
  // is found at 4.
  ExpectValues({
      {"'cat' eq 'cat'", "true"},
      {"'cat' eq 'CAT'", "false"},
      {"'1' ne '1.0'", "true"},
      {"'Z' lt 'a'", "true"},
      {"'ca' lt 'cat'", "true"},
      {"'cat' lt 'cat'", "false"},
      {"'cat' le 'cat'", "true"},
      {"'\xC3\xA9' gt 'z'", "true"},
      {"'a' ge 'b'", "false"},
      {"starts_with('', '')", "true"},
      {"starts_with('ca', 'cat')", "false"},
      {"ends_with('cat', '')", "true"},
      {"ends_with('at', 'cat')", "false"},
      {"contains('concat', 'cat')", "true"},
      {"contains('concat', 'Cat')", "false"},
      {"index('catcat', 'at')", "1"},
      {"index('catcat', 'at', 2)", "4"},
      {"index('cat', 'x')", "-1"},
      {"index('cat', '', 9)", "-1"},
      {"last_index('catcat', 'at')", "4"},
      {"last_index('catcat', '')", "6"},
      {"last_index('a', 'catcat')", "-1"},
      {"length('\xC3\xA9x')", "3"},
  });
}

TEST_F(BuiltinsStringsTest, CutsAndRewrites) {
  // Replaced text is not searched again, or '.' to '..' would never end. An empty pattern matches
  // nothing in replace_all(), the front in replace_first() and the end in replace_last(). A
  // negative start of substr() becomes 0.
  ExpectValues({
      {"replace_all('aaa', 'aa', 'b')", "ba"},
      {"replace_all('a.b.c', '.', '..')", "a..b..c"},
      {"replace_all('cat', '', 'X')", "cat"},
      {"replace_first('aaa', 'aa', 'b')", "ba"},
      {"replace_first('cat', '', 'X')", "Xcat"},
      {"replace_first('cat', 'dog', 'X')", "cat"},
      {"replace_last('aaa', 'aa', 'b')", "ab"},
      {"replace_last('cat', '', 'X')", "catX"},
      {"replace_last('a', 'cat', 'X')", "a"},
      {"substr('kitten', 2, 3)", "tte"},
      {"substr('kitten', 2, 10)", "tten"},
      {"substr('kitten', 2)", "tten"},
      {"substr('kitten', 6)", ""},
      {"substr('kitten', 7)", ""},
      {"substr('kitten', -3, 2)", "ki"},
      {"substr('kitten', 2, -1)", ""},
      {"lowercase('A\xC3\x89Z[') . uppercase('a\xC3\xA9z{')", "a\xC3\x89z[A\xC3\xA9Z{"},
  });
}

TEST_F(BuiltinsStringsTest, SplitsIntoNumberedSubnodes) {
  // Subnodes that exist stay in front, and the numbers start at 0 regardless of them. Empty pieces
  // count, also the one behind the last comma.
  ExpectValues({
      {"volatile.pieces.7 = 'old'; split('a,,b,', ',', 'volatile.pieces');"
       "node piece; foreach piece 'volatile.pieces' (node_name(piece) . '=' . node_value(piece) . ' ')",
       "7=old 0=a 1= 2=b 3= "},
      {"split('a', '', 'volatile.whole'); num_subnodes('volatile.whole') . volatile.whole.0", "1a"},
  });
}
