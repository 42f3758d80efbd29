#include "config/web_text.h"

#include <cstring>
#include <string>

#include "config/config_node.h"
#include "foundation/temp_strings.h"

namespace {

bool IsUpper(char c) {
  return c >= 'A' && c <= 'Z';
}
bool IsLetter(char c) {
  return IsUpper(c) || (c >= 'a' && c <= 'z');
}
char Lower(char c) {
  return IsUpper(c) ? c + ('a' - 'A') : c;
}

// The text with a replacement for some of its characters: `replace` returns null for the ones that stay.
template <class Replace>
const char* ReplaceCharacters(RunContext& ctx, const char* text, Replace replace) {
  std::string result;
  bool changed = false;
  for (const char* c = text; *c; ++c) {
    const char* replacement = replace(c);
    if (replacement) {
      result += replacement;
      changed = true;
    } else {
      result += *c;
    }
  }
  return changed ? CopyToTempString(ctx, result) : text;
}

std::string WithHexBytes(const char* text, const char* digits, const char* prefix, bool (*isKept)(char)) {
  std::string result;
  for (const char* c = text; *c; ++c) {
    if (isKept(*c)) {
      result += Lower(*c);
    } else {
      auto byte = static_cast<unsigned char>(*c);
      result += prefix;
      result += digits[byte >> 4];
      result += digits[byte & 15];
    }
  }
  return result;
}

using Replacement = std::pair<const char*, const char*>;

sstring ReplaceInTurn(std::string text, std::initializer_list<Replacement> replacements) {
  for (const auto& [from, to] : replacements) text = ReplaceAll(text, from, to);
  return text;
}

}  // namespace

const char* EscapeForPage(RunContext& ctx, const char* text) {
  return ReplaceCharacters(ctx, text, [](const char* c) -> const char* {
    switch (*c) {
      case '&':
        return "&amp;";
      case '<':
        return "&lt;";
      case '>':
        return "&gt;";
      case '"':
        return "&quot;";
      case '\'':
        return "&#39;";
      case '$':
        return "&#36;";
      case '{':
        return c[1] == '=' ? "&#123;" : nullptr;
      case '\\':
        return "&#92;";  // it would escape what follows when the page is expanded
      default:
        return nullptr;
    }
  });
}

const char* EscapeAngleBrackets(RunContext& ctx, const char* text) {
  return ReplaceCharacters(ctx, text, [](const char* c) { return *c == '<' ? "&lt;" : *c == '>' ? "&gt;" : nullptr; });
}

sstring EscapeQuotesAsEntities(RunContext&, const sstring& text) {
  return ReplaceAll(text, "\"", "&quot;");
}

sstring HtmlToPlainText(RunContext&, const sstring& text) {
  return ReplaceInTurn(text.c_str(), {{"<br />", ""},
                                      {"<hr>", "------------------------------------------------------------"},
                                      {"<pre>\n", ""},
                                      {"</pre>", ""}});
}

const char* UrlEncodeToTempString(RunContext& ctx, const char* text) {
  return CopyToTempString(ctx, WithHexBytes(text, "0123456789ABCDEF", "%", [](char) { return false; }));
}

sstring UrlEncodeSpecialChars(RunContext&, const sstring& text, bool encodePlus) {
  return ReplaceInTurn(
      text.c_str(),
      {{" ", "%20"}, {"\r\n", "%0A"}, {encodePlus ? "+" : "", "%2B"}, {"\\\"", "%22"}, {"\\", "%5c"}, {"#", "%23"}});
}

sstring UrlEncodeSpecialCharsAndQuotes(RunContext&, const sstring& text) {
  return ReplaceInTurn(
      text.c_str(),
      {{" ", "%20"}, {"\r\n", "%0A"}, {"+", "%2B"}, {"'", "%27"}, {"\\\"", "%22"}, {"\\", "%5c"}, {"#", "%23"}});
}

sstring UrlEncodeReservedChars(RunContext&, const char* text) {
  return ReplaceInTurn(text, {{"\\", "XXX"}, {"+", "%2B"}, {" ", "%20"}, {"<", "%3C"}, {">", "%3E"}});
}

const char* EscapeDollars(RunContext& ctx, const char* text) {
  return ReplaceCharacters(ctx, text, [](const char* c) -> const char* {
    if (*c == '$') return "\\$";
    return *c == '{' && c[1] == '=' ? "\\{" : nullptr;
  });
}

const char* UnescapeBackslashes(RunContext& ctx, const char* text) {
  if (!strchr(text, '\\')) return text;
  std::string result;
  for (const char* c = text; *c; ++c) {
    if (*c != '\\' || c[1] == '\0') {
      result += *c;
      continue;
    }
    ++c;
    result += *c == 'n' ? '\n' : *c == 'r' ? '\r' : *c == 't' ? '\t' : *c;
  }
  return CopyToTempString(ctx, result);
}

ConfigNode* UnescapeNodeValue(RunContext& ctx, ConfigNode* node) {
  return NewStringNode(ctx, UnescapeBackslashes(ctx, node->GetStringValue(ctx)));
}

sstring CollapseDoubleBackslashes(RunContext&, const sstring& text) {
  return ReplaceAll(text, "\\\\", "\\");
}

const char* MakeLowercaseIdentifier(RunContext& ctx, const char* text) {
  char* name = TempString(ctx, strlen(text));
  char* end = name;
  for (; *text; ++text) *end++ = IsLetter(*text) || IsDigit(*text) ? Lower(*text) : '_';
  *end = '\0';
  return name;
}

sstring EncodeAsLowercaseToken(RunContext&, const char* text) {
  return WithHexBytes(text, "0123456789abcdef", "", [](char c) { return IsLetter(c) || IsDigit(c); });
}

sstring MakeUnderscoreIdentifier(const sstring& text) {
  constexpr size_t longest = 249;
  std::string_view end = text;
  if (end.size() > longest) end.remove_prefix(end.size() - longest);
  std::string name = "_";
  for (char c : end) name += IsLetter(c) || IsDigit(c) ? c : '_';
  return name;
}

sstring MakeFileNameSafe(const sstring& text) {
  std::string name = text.c_str();
  for (char& c : name) {
    if (c == ':' || c == '/') c = '_';
  }
  return name;
}

sstring QuoteCommandLineArgument(RunContext&, const sstring& argument) {
  sstring quoted = ReplaceInTurn(argument.c_str(), {{"\"", "%22"}, {"#", "%23"}});
  bool needsQuotes = quoted.empty() || Contains(quoted, ' ') || Contains(quoted, '\'') || Contains(quoted, '\t');
  return needsQuotes ? "\"" + quoted + "\"" : quoted;
}
