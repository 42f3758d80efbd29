/*
 * Checks the script functions that convert digests, charsets, escapes and single characters,
 * mostly with input at the edge of what they accept.
 */
#include "script/builtins_fixture.h"

using BuiltinsEncodingsTest = BuiltinsTest;

// Broken input is kept or dropped without an error: an incomplete %2 stays, a byte that is no
// UTF-8 vanishes, half a surrogate pair becomes U+FFFD. Character codes count modulo 256, so 321
// gives 'A' (65) and 256 gives nothing, like 0.
TEST_F(BuiltinsEncodingsTest, ConvertsTexts) {
  ExpectValues({
      {"md5_digest('abc')", "900150983cd24fb0d6963f7d28e17f72"},
      {"md5_digest('')", "d41d8cd98f00b204e9800998ecf8427e"},
      {"convert_charset('caf\xE9', 'ISO-8859-1', 'UTF-8')", "caf\xC3\xA9"},
      {"convert_charset('caf\xE9', 'UTF-8', 'ISO-8859-1')", "caf"},
      {"convert_escapes('a%20b%2') . convert_escapes('100%') . convert_escapes('x%41%4a') . convert_escapes('a+b')",
       "a b%2100%xAJa+b"},
      {"unescape_json('/a?b=1\\\\u0026c=\\\\u00e9\\\\u20AC\\\\ud83d\\\\ude00\\\\/\\\\\\\\\\\\\"')",
       "/a?b=1&c=é€😀/\\\""},
      {"unescape_json('\\\\ud83d \\\\x \\\\u12 \\\\')", "\uFFFD \\x \\u12 \\"},
      {"escape('{=x=}') . escape('$a') . escape('a}b')", "\\{=x=\\}\\$aa}b"},
      {"'[' . ascii_to_char(0) . ascii_to_char(256) . ascii_to_char(65) . ascii_to_char(321) . ']'", "[AA]"},
      {"char_to_ascii('\xE9') . ' ' . char_to_ascii('') . ' ' . char_to_ascii(true)", "233 0 116"},
  });
  ExpectErrors({
      {"convert_charset('a', 'no such set', 'UTF-8')",
       "Error creating converter to convert from charset 'no such set'"},
      {"hex_escape('a')", "Internal: hex_escape() is deprecated"},
  });
}
