#include "base/secrets.h"

#include <algorithm>
#include <cctype>

static constexpr const char* hidden = "*****";

bool IsSecretName(std::string_view name) {
  static constexpr std::string_view secretWords[] = {"password", "passwd", "secret"};
  auto equal = [](char a, char b) { return std::tolower(static_cast<unsigned char>(a)) == b; };
  return std::any_of(std::begin(secretWords), std::end(secretWords), [&](std::string_view word) {
    return std::search(name.begin(), name.end(), word.begin(), word.end(), equal) != name.end();
  });
}

std::string HideAddressPassword(std::string text) {
  const size_t scheme = text.find("://");
  if (scheme == text.npos) return text;
  const size_t colon = text.find(':', scheme + 3);
  const size_t slash = std::min(text.find('/', scheme + 3), text.size());
  if (colon >= slash) return text;
  size_t at = std::string_view(text).substr(0, slash).rfind('@');
  // A "/" in the password, unless a port stands before it.
  const bool isPort = text.find_first_not_of("0123456789", colon + 1) == slash;
  if (at == text.npos && !isPort) at = text.rfind('@');
  if (at != text.npos && at > colon) text.replace(colon + 1, at - colon - 1, hidden);
  return text;
}

// A word may be a whole command line, as the shell gets it: "mysqldump --password x1 site". What follows the name of a
// secret stays hidden.
static std::string DescribeCommand(std::string_view text) {
  size_t end = 0;
  while (end < text.size() && !IsSecretName(text.substr(0, end))) end = std::min(text.find(' ', end + 1), text.size());
  return std::string(text.substr(0, end)) + (end < text.size() ? std::string(" ") + hidden : "");
}

// One word may set several options by itself: "name=value&name=value", or "_group:" with a text in braces.
static std::string DescribeWord(std::string_view word) {
  if (!IsSecretName(word)) return HideAddressPassword(std::string(word));
  if (word.starts_with("_group:")) return std::string("_group:") + hidden;

  std::string shown;
  while (true) {
    size_t end = std::min(word.find('&'), word.size());
    std::string_view piece = word.substr(0, end);
    size_t equals = piece.find('=');
    if (equals != piece.npos && IsSecretName(piece.substr(0, equals))) {
      shown.append(piece.substr(0, equals + 1)).append(hidden);
    } else {
      shown.append(DescribeCommand(piece));
    }
    if (end == word.size()) return shown;
    shown += '&';
    word.remove_prefix(end + 1);
  }
}

std::vector<sstring> HideSecrets(std::span<const sstring> words) {
  std::vector<sstring> shown;
  bool isSecret = false;  // the word before names a secret
  for (const sstring& word : words) {
    shown.emplace_back(isSecret ? std::string(hidden) : DescribeWord(word));
    isSecret = IsSecretName(word) && !Contains(word, '=');
  }
  return shown;
}

sstring DescribeArguments(std::span<const sstring> words) {
  std::string text;
  for (const sstring& word : HideSecrets(words)) text.append(" ").append(word);
  return text;
}
