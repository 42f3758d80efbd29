#include "app/command_line_options.h"

#include "config/web_text.h"
#include "script/interp/evaluate.h"

static void ReplaceEach(std::string& text, std::string_view from, std::string_view to) {
  for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
}

static std::string DecodeWord(RunContext& ctx, const sstring& word, bool evaluate) {
  std::string text(word);
  ReplaceEach(text, "%20", " ");
  ReplaceEach(text, "%22", "\"");
  ReplaceEach(text, "%23", "#");
  ReplaceEach(text, "%5c", "\\");
  if (evaluate && text.find("{=") != text.npos && text.find("=}") != text.npos) {
    ReplaceEach(text, "$", "\\$");
    text = ExpandTemplate(ctx, text);
  }
  return UnescapeBackslashes(text);
}

std::vector<std::string> DecodeCommandLine(RunContext& ctx, const std::vector<sstring>& words, bool evaluate) {
  std::vector<std::string> decoded;
  for (size_t i = 1; i < words.size(); i++) decoded.push_back(DecodeWord(ctx, words[i], evaluate));
  return decoded;
}
