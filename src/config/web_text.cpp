/*
 * Converts text between its forms on pages, in addresses, in identifiers and on command lines. The
 * functions keep no state and work byte by byte; where letters matter, they take the text for
 * UTF-8. Names for pages are cut into pieces first and then escaped, and the hexadecimal forms
 * share one helper that differs only in digits, prefix and what it keeps.
 */
#include "config/web_text.h"

#include <algorithm>

#include "base/charsets.h"
#include "base/sstring.h"

namespace {

bool IsLetter(char c) {
  return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}
char Lower(char c) {
  return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c;
}

// Whether a long word may be broken before this place.
bool IsBreakable(std::string_view word, size_t at) {
  if (at == 0) return false;
  if (std::string_view("[.=_@%&").find(word[at]) != word.npos) return true;
  return at > 1 && word[at - 1] == '/' && word[at] != '/' && !word.substr(0, at).ends_with("://");
}

// The bytes whose escapes the text begins with, as far as they may be one letter.
std::string DecodeFirstEscapes(std::string_view text) {
  // A letter has at most four bytes in UTF-8, and each escape is a "%" with two digits.
  constexpr size_t longestLetter = 4, lengthOfEscape = 3;
  std::string bytes;
  while (bytes.size() < longestLetter && text.starts_with('%') && text.size() >= lengthOfEscape) {
    const std::string byte = UrlDecode(text.substr(0, lengthOfEscape));
    if (byte.size() != 1) break;
    bytes += byte;
    text.remove_prefix(lengthOfEscape);
  }
  return bytes;
}

// Every byte as two digits behind the prefix, but for those that are kept, in small letters.
std::string WithHexBytes(std::string_view text, const char* digits, std::string_view prefix, bool (*isKept)(char)) {
  std::string result;
  for (char c : text) {
    if (isKept(c)) {
      result += Lower(c);
    } else {
      // Unsigned, since a negative char would give an index before the start of the digits.
      auto byte = static_cast<unsigned char>(c);
      result += prefix;
      result += digits[byte >> 4];
      result += digits[byte & 15];
    }
  }
  return result;
}

}  // namespace

std::string EscapeForPage(std::string_view text) {
  std::string page;
  page.reserve(text.size());
  for (size_t i = 0; i < text.size(); i++) {
    switch (text[i]) {
      case '&':
        page += "&amp;";
        break;
      case '<':
        page += "&lt;";
        break;
      case '>':
        page += "&gt;";
        break;
      case '"':
        page += "&quot;";
        break;
      case '\'':
        page += "&#39;";
        break;
      // This one and the next two mean nothing to HTML; they are escaped because the page is
      // expanded afterwards.
      case '$':
        page += "&#36;";
        break;
      case '\\':
        page += "&#92;";  // it would escape what follows when the page is expanded
        break;
      case '{':
        page += "&#123;";  // the "=" behind it may come from the next text
        break;
      default:
        page += text[i];
    }
  }
  return page;
}

std::string EscapeNameForPage(std::string_view name) {
  constexpr size_t longestWord = 20;
  std::string page;
  while (true) {
    std::string_view word = name.substr(0, name.find(' '));
    const bool isLong = CountLetters(word) > longestWord;
    size_t start = 0;
    for (size_t at = 0; isLong && at < word.size(); at++) {
      if (!IsBreakable(word, at)) continue;
      // Cut before escaping: a break can then never fall inside an entity, though "&" is itself a
      // place to break.
      page += EscapeForPage(word.substr(start, at - start)) + "<wbr>";
      start = at;
    }
    page += EscapeForPage(word.substr(start));
    // The last word is all that is left of the name. After a space at the end one more round runs
    // with an empty word.
    if (word.size() == name.size()) return page;
    page += ' ';
    name.remove_prefix(word.size() + 1);
  }
}

// Handles just these four pieces of markup; other tags and entities stay as they are.
std::string HtmlToPlainText(std::string_view text) {
  std::string plain = ReplaceAll(text, "<br />", "");
  plain = ReplaceAll(plain, "<hr>", std::string(60, '-'));
  return ReplaceAll(ReplaceAll(plain, "<pre>\n", ""), "</pre>", "");
}

size_t CountLetters(std::string_view text) {
  // Bytes of the form 10xxxxxx continue a letter in UTF-8, so the two bytes of "é" count once.
  return std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; });
}

std::string UrlEncode(std::string_view text) {
  // Not even letters are kept: "a b" becomes "%61%20%62".
  return WithHexBytes(text, "0123456789ABCDEF", "%", [](char) { return false; });
}

std::string EncodeForAddress(std::string_view text) {
  std::string encoded;
  for (size_t i = 0; i < text.size(); i++) {
    const char c = text[i];
    // "/" and ":" stay, so an address keeps its structure. "%" does not: "%20" becomes "%2520".
    const bool isPlain = IsLetter(c) || IsDigit(c) || std::string_view("-._~/:").find(c) != std::string_view::npos;
    encoded += isPlain ? std::string(1, c) : UrlEncode(text.substr(i, 1));
  }
  return encoded;
}

std::string DecodeLetters(std::string_view address) {
  std::string text;
  while (!address.empty()) {
    const size_t plain = std::min(address.find('%'), address.size());
    text += address.substr(0, plain);
    address.remove_prefix(plain);
    const std::string bytes = DecodeFirstEscapes(address);
    std::string_view rest = bytes;
    const std::string_view letter = rest.empty() ? rest : TakeCharacter(rest);
    // The letter must be a piece of the decoded bytes themselves and begin with C3 or higher.
    // "%C3%A9" becomes "é", but "%20" and "%2F" stay escaped, as decoding them could change how
    // the address reads.
    const bool isWhole = letter.data() == bytes.data() && letter >= "\xC3";
    // These beginnings cover U+2000 to U+207F, where zero-width characters and direction marks
    // stand.
    const bool isInvisible = letter.starts_with("\xE2\x80") || letter.starts_with("\xE2\x81");
    if (isWhole && !isInvisible) {
      text += letter;
      address.remove_prefix(3 * letter.size());
    } else if (!address.empty()) {
      // Only the "%" is passed on; its digits follow as plain text in the next round. So each
      // round shortens the address, and the loop ends.
      text += '%';
      address.remove_prefix(1);
    }
  }
  return text;
}

std::string EscapeBracesAndDollar(std::string_view text) {
  // A "}" alone changes nothing: "a}" stays, while in "{a}" both braces get a backslash.
  if (text.find_first_of("{$") == text.npos) return std::string(text);
  std::string escaped;
  escaped.reserve(text.size());
  for (char c : text) {
    if (c == '$' || c == '{' || c == '}') escaped += '\\';
    escaped += c;
  }
  return escaped;
}

std::string UnescapeBackslashes(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] != '\\') {
      result += text[i];
    } else if (++i < text.size()) {
      const char c = text[i];
      // Letters other than n, r and t stand for themselves, so a double backslash gives one. A
      // single one at the end of the text is dropped.
      result += c == 'n' ? '\n' : c == 'r' ? '\r' : c == 't' ? '\t' : c;
    }
  }
  return result;
}

std::string CollapseDoubleBackslashes(std::string_view text) {
  return ReplaceAll(text, "\\\\", "\\");
}

std::string MakeLowercaseIdentifier(std::string_view text) {
  std::string name(text);
  // Different texts may give the same name: "a-b" and "A_b" both become "a_b". A letter outside
  // ASCII gives one "_" for each of its bytes.
  for (char& c : name) c = IsLetter(c) || IsDigit(c) ? Lower(c) : '_';
  return name;
}

std::string MakeUnderscoreIdentifier(std::string_view text) {
  constexpr size_t longest = 249;
  // Keeps the end of a long text, so the name has at most 250 characters with the "_" in front.
  // That "_" also keeps it from beginning with a digit.
  if (text.size() > longest) text.remove_prefix(text.size() - longest);
  std::string name = "_";
  for (char c : text) name += IsLetter(c) || IsDigit(c) ? c : '_';
  return name;
}

std::string EncodeAsLowercaseToken(std::string_view text) {
  // "A-1" becomes "a2d1".
  return WithHexBytes(text, "0123456789abcdef", "", [](char c) { return IsLetter(c) || IsDigit(c); });
}

std::string QuoteCommandLineArgument(std::string_view argument) {
  const std::string quoted = ReplaceAll(ReplaceAll(argument, "\"", "%22"), "#", "%23");
  // No quotation mark is left inside, so the outer pair is the only one. An empty argument becomes
  // a pair of quotes, or it would vanish from the command line.
  return quoted.empty() || quoted.find_first_of(" '\t") != quoted.npos ? "\"" + quoted + "\"" : quoted;
}
