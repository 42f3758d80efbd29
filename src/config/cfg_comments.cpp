#include "config/cfg_comments.h"

#include <vector>

#include "base/cfg_tokenizer.h"
#include "base/sstring.h"

namespace {

// The first line of a text, which is taken away from it; without blanks around it.
std::string_view TakeLine(std::string_view& text) {
  const size_t end = text.find('\n');
  const std::string_view line = text.substr(0, end);
  text.remove_prefix(end == text.npos ? text.size() : end + 1);
  return TrimLeadingWhitespace(TrimTrailingWhitespace(line));
}

}  // namespace

CfgComments::CfgComments(std::string_view text) {
  std::vector<std::string> groups;  // paths of the open ones
  Comment* last = nullptr;          // of the node before; null behind a "}", whose comment is written anew
  const std::string noSource;
  CfgTokenizer words(text, noSource);

  // What stands in front of the current word: the end of the last one's line is its comment, the lines below that are
  // one of the node at the path.
  auto takeLines = [&](std::string Comment::*place, const std::string& path) {
    std::string_view before = words.TextBefore();
    const std::string_view behind = before.data() == text.data() ? std::string_view() : TakeLine(before);
    if (last && !behind.empty()) last->behind = behind;
    std::string lines;
    while (before.find('\n') != before.npos) lines.append(TakeLine(before)) += '\n';
    if (!lines.empty()) comments[path].*place = lines;
  };

  bool hasWord = words.Next();
  while (hasWord) {
    if (words.Is("}")) {
      if (groups.empty()) return;
      takeLines(&Comment::atEnd, groups.back());
      groups.pop_back();
      last = nullptr;
      hasWord = words.Next();
      continue;
    }
    const std::string path = (groups.empty() ? "" : groups.back() + ".") + std::string(words.Token());
    takeLines(&Comment::above, path);
    last = &comments[path];
    if (!words.Is("{")) {
      if (!words.Next()) return;
      if (words.Is("=") && !words.Next()) return;
    }
    if (words.Is("{")) groups.push_back(path);
    hasWord = words.Next();
  }
}

const CfgComments::Comment* CfgComments::Find(const std::string& path) const {
  const auto found = comments.find(path);
  return found == comments.end() ? nullptr : &found->second;
}
