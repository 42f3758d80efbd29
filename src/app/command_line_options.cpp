/*
 * Decodes each word by itself in a fixed order: percent codes, then "{=...=}", then backslash
 * escapes.
 */
#include "app/command_line_options.h"

#include <filesystem>

#include "config/web_text.h"
#include "script/interp/evaluate.h"

static void ReplaceEach(std::string& text, std::string_view from, std::string_view to) {
  // The search goes on behind the inserted text. Otherwise "$" would be found again in its
  // replacement "\$" and the loop would not end.
  for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
}

static std::string DecodeWord(RunContext& ctx, const std::string& word, const ProcessArguments& arguments) {
  // The shell puts names of files in the place of a pattern, and a name can be anything.
  std::error_code ignored;
  // With the error code a failed look-up counts as "no such file" and does not throw.
  if (std::filesystem::exists(std::filesystem::path(arguments.startingDirectory) / word, ignored)) return word;
  std::string text(word);
  ReplaceEach(text, "%20", " ");
  ReplaceEach(text, "%22", "\"");
  ReplaceEach(text, "%23", "#");
  // A backslash made here still takes part in the unescaping below: "%5cn" becomes "\n" and then a
  // line break. Only the lower-case code is known.
  ReplaceEach(text, "%5c", "\\");
  if (arguments.startedByUser && text.find("{=") != text.npos && text.find("=}") != text.npos) {
    ReplaceEach(text, "$", "\\$");
    text = ExpandText(ctx, text);
  }
  return UnescapeBackslashes(text);
}

std::vector<std::string> DecodeCommandLine(RunContext& ctx, const ProcessArguments& arguments) {
  std::vector<std::string> decoded;
  for (size_t i = 1; i < arguments.words.size(); i++) decoded.push_back(DecodeWord(ctx, arguments.words[i], arguments));
  return decoded;
}
