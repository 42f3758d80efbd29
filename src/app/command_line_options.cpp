#include "app/command_line_options.h"

#include "script/interp/evaluate.h"

static void ReplaceEach(std::string& text, std::string_view from, std::string_view to) {
  for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
}

// What the backslashes of a word stand for, as in a quoted text of a .cfg file.
static std::string ResolveBackslashes(std::string_view text) {
  std::string resolved;
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] != '\\' || i + 1 == text.size()) {
      resolved += text[i];
      continue;
    }
    char c = text[++i];
    resolved += c == 'n' ? '\n' : c == 'r' ? '\r' : c == 't' ? '\t' : c;
  }
  return resolved;
}

std::string DecodeCommandLineWord(RunContext& ctx, const sstring& word, bool evaluate) {
  std::string text(word.view());
  ReplaceEach(text, "%20", " ");
  ReplaceEach(text, "%22", "\"");
  ReplaceEach(text, "%23", "#");
  ReplaceEach(text, "%5c", "\\");
  if (evaluate && text.find("{=") != text.npos && text.find("=}") != text.npos) {
    ReplaceEach(text, "$", "\\$");
    text = ExpandTemplate(ctx, text);
  }
  return ResolveBackslashes(text);
}
