// Digests, character sets and escapes.

#include <charconv>

#include "base/charsets.h"
#include "base/digests.h"
#include "base/errors.h"
#include "config/web_text.h"
#include "script/interp/builtin.h"

static Value Md5Digest(Call& call) {
  return ComputeMD5HexOfString(call.Text(0));
}

static Value ConvertToCharset(Call& call) {
  std::string_view text = call.Text(0);
  sstring from = std::string(call.Text(1));
  return ConvertCharset(text, from, std::string(call.Text(2)));
}

// The program works in UTF-8, and so do the systems it runs on.
static Value Copy(Call& call) {
  return call.Text(0);
}

// "%20" becomes a blank; a "%" without two hexadecimal digits stays.
static Value ConvertEscapes(Call& call) {
  return UrlDecode(call.Text(0));
}

// Appends a character in UTF-8.
static void AppendCharacter(std::string& text, uint32_t character) {
  if (character < 0x80) {
    text += static_cast<char>(character);
    return;
  }
  constexpr uint32_t firstBytes[] = {0, 0xC0, 0xE0, 0xF0};
  const int following = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
  text += static_cast<char>(firstBytes[following] | character >> 6 * following);
  for (int i = following - 1; i >= 0; i--) text += static_cast<char>(0x80 | (character >> 6 * i & 0x3F));
}

// The number in "\u00e9" at this place of the text; -1 when there is none.
static int ReadUnicodeEscape(std::string_view text, size_t at) {
  constexpr size_t digits = 4;
  if (text.size() < at + 2 + digits || text[at] != '\\' || text[at + 1] != 'u') return -1;
  const char* start = text.data() + at + 2;
  int number = -1;
  const auto [end, error] = std::from_chars(start, start + digits, number, 16);
  return error == std::errc() && end == start + digits ? number : -1;
}

// unescape_json(text): what stands between the quotes of a JSON text, as it was before. What is no escape stays.
static Value UnescapeJSON(Call& call) {
  constexpr std::string_view letters = "\"\\/bfnrt", meanings = "\"\\/\b\f\n\r\t";
  const std::string_view text = call.Text(0);
  size_t at = text.find('\\');
  if (at == text.npos) return text;
  std::string plain(text.substr(0, at));
  while (at < text.size()) {
    const size_t letter = text[at] == '\\' && at + 1 < text.size() ? letters.find(text[at + 1]) : letters.npos;
    int character = ReadUnicodeEscape(text, at);
    if (letter != letters.npos) {
      plain += meanings[letter];
      at += 2;
    } else if (character > 0) {
      at += 6;
      // Characters beyond 16 bits take two escapes.
      const int second = ReadUnicodeEscape(text, at);
      if ((character & 0xFC00) == 0xD800 && second >= 0 && (second & 0xFC00) == 0xDC00) {
        character = 0x10000 + ((character & 0x3FF) << 10) + (second & 0x3FF);
        at += 6;
      }
      AppendCharacter(plain, (character & ~0x7FF) == 0xD800 ? 0xFFFD : static_cast<uint32_t>(character));
    } else {
      plain += text[at++];
    }
  }
  return plain;
}

static Value AsciiToChar(Call& call) {
  char c = static_cast<char>(call.Int(0));
  return std::string_view(&c, c ? 1 : 0);
}

static Value CharToAscii(Call& call) {
  std::string_view text = call.Text(0);
  return text.empty() ? 0 : static_cast<int32_t>(static_cast<unsigned char>(text[0]));
}

// Gives the text as it was where it is shown as a template.
static Value Escape(Call& call) {
  return {EscapeBracesAndDollar(call.Text(0)), TextKind::Template};
}

// Any text for a page, also between double quotes: it appears as it stands, and nothing in it acts.
static Value Html(Call& call) {
  return EscapeForPage(call.Text(0));
}

// The same for a name that may be long: browsers may break it at good places.
static Value HtmlName(Call& call) {
  return EscapeNameForPage(call.Text(0));
}

// How many letters a text has: length() counts bytes.
static Value Letters(Call& call) {
  return static_cast<int64_t>(CountLetters(call.Text(0)));
}

// A value for the address of a page.
static Value Url(Call& call) {
  return EncodeForAddress(call.Text(0));
}

static Value HexEscape(Call& call) {
  call.Argument(0);
  throw PlainError("Internal: hex_escape() is deprecated");
}

static const PureBuiltinFamily encodingsBuiltins{
    {"md5_digest", Md5Digest},
    {"convert_charset", ConvertToCharset},
    {"convert_utf8_to_local_code_page", Copy},
    {"convert_local_code_page_to_utf8", Copy},
    {"convert_escapes", ConvertEscapes},
    {"unescape_json", UnescapeJSON},
    {"ascii_to_char", AsciiToChar},
    {"char_to_ascii", CharToAscii},
    {"escape", Escape},
    {"hex_escape", HexEscape},
    {"html", Html},
    {"html_name", HtmlName},
    {"letters", Letters},
    {"url", Url},
};
