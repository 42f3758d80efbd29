/*
 * Turns the query of a URL into names and values. ParseUrlOptions chooses between two forms,
 * "a=1&b=2" and words joined by "+", such as "-a+1". Both are split first and decoded afterwards,
 * so that encoded dividers stay within the values.
 */
#include "web/url_options.h"

#include "foundation/errors.h"
#include "web/request.h"

namespace {

// Takes the text before the divider, or all of it.
std::string_view TakePiece(std::string_view& text, char divider) {
  size_t end = text.find(divider);
  std::string_view piece = text.substr(0, end);
  text.remove_prefix(end == text.npos ? text.size() : end + 1);
  return piece;
}

std::vector<UrlOption> ParseForm(RunContext& ctx, std::string_view query) {
  std::vector<UrlOption> options;
  while (!query.empty()) {
    std::string_view piece = TakePiece(query, '&');
    size_t equals = piece.find('=');
    // The first "=" divides, so "a=b=c" gives "a" the value "b=c". An empty piece, as in
    // "a=1&&b=2", is an error.
    if (equals == piece.npos) {
      RaiseText(ctx, "Invalid URL parameter: '" + DecodeFormValue(piece) + "'; missing =");
    }
    options.push_back({DecodeFormValue(piece.substr(0, equals)), DecodeFormValue(piece.substr(equals + 1))});
  }
  return options;
}

std::vector<UrlOption> ParseWords(RunContext& ctx, std::string_view query) {
  std::vector<std::string> words;
  while (!query.empty()) {
    std::string_view word = TakePiece(query, '+');
    if (!word.empty()) words.push_back(DecodeFormValue(word));
  }

  std::vector<UrlOption> options;
  if (!words.empty() && words[0] == "view") {
    if (words.size() == 1) RaiseMessage(ctx, "$lang_messages.ERROR_MUST_SPECIFY_CONFIG_ON_VIEW");
    ValidateProfileName(ctx, words[1]);
    return {{"profile", words[1]}, {"action", "view_statistics"}};
  }
  // From here on the words are pairs; with an odd number, words[i + 1] would reach past the end.
  if (words.size() % 2 != 0) RaiseMessage(ctx, "$lang_messages.ERROR_UNEXPECTED_END_OF_COMMAND_LINE");
  for (size_t i = 0; i < words.size(); i += 2) {
    std::string_view name = words[i];
    if (name.starts_with('-')) name.remove_prefix(1);
    options.push_back({std::string(name), words[i + 1]});
  }
  return options;
}

}  // namespace

std::vector<UrlOption> ParseUrlOptions(RunContext& ctx, std::string_view query) {
  // A missing character counts as npos, the largest position: "a=b" and "a=b+c" go to ParseForm,
  // "view+a=b" and a query with neither character to ParseWords.
  return query.find('=') < query.find('+') ? ParseForm(ctx, query) : ParseWords(ctx, query);
}

void ValidateProfileName(RunContext& ctx, std::string_view name) {
  if (name.find('/') != name.npos || name.find("..") != name.npos) {
    RaiseMessage(ctx, "$lang_messages.ERROR_DIR_DIVIDER_IN_CGI");
  }
}
