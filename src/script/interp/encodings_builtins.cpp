// Digests, character sets and escapes.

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
  return ConvertCharset(call.ctx, text, from, std::string(call.Text(2)));
}

// The program works in UTF-8, and so do the systems it runs on.
static Value Copy(Call& call) {
  return call.Text(0);
}

// "%20" becomes a blank; a "%" without two hexadecimal digits stays.
static Value ConvertEscapes(Call& call) {
  return UrlDecode(call.Text(0));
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

// A value for the address of a page.
static Value Url(Call& call) {
  return EncodeForAddress(call.Text(0));
}

static Value HexEscape(Call& call) {
  call.Argument(0);
  RaiseText(call.ctx, "Internal: hex_escape() is deprecated");
}

static const BuiltinFamily family{
    {"md5_digest", Md5Digest},
    {"convert_charset", ConvertToCharset},
    {"convert_utf8_to_local_code_page", Copy},
    {"convert_local_code_page_to_utf8", Copy},
    {"convert_escapes", ConvertEscapes},
    {"ascii_to_char", AsciiToChar},
    {"char_to_ascii", CharToAscii},
    {"escape", Escape},
    {"hex_escape", HexEscape},
    {"html", Html},
    {"url", Url},
};
