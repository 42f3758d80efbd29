#include "net/ftp_listing.h"

#include <algorithm>
#include <charconv>

#include "base/dates.h"
#include "base/regexp.h"
#include "base/sstring.h"

namespace {

template <class Handle>
void ForEachLine(std::string_view text, Handle handle) {
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (!line.empty()) handle(line);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

template <class Number>
Number ParseNumber(std::string_view text) {
  Number number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

void SetFact(RemoteFile& file, std::string_view fact) {
  const size_t equals = std::min(fact.find('='), fact.size());
  const std::string name = ToLowerASCII(fact.substr(0, equals));
  const std::string_view value = fact.substr(std::min(equals + 1, fact.size()));
  if (name == "size") file.size = ParseNumber<uint64_t>(value);
  if (name == "modify") file.modified = ParseFtpTime(value);
  if (name != "type") return;
  const std::string type = ToLowerASCII(value);
  file.isDirectory = type.ends_with("dir");
  file.isLink = type.starts_with("os.unix=s");  // "slink:/target", "symlink"
}

// Before the size stand owners of one or more words. After it comes the date in one of three orders, which ends with a
// time or a year, and then the name.
const Regexp& UnixLine() {
  static const Regexp line(
      "^([-dl])[-a-zA-Z]{9}[^ ]*( .*)? ([0-9]+) +"
      "([^ 0-9]+ +[0-9]{1,2}\\.? +([0-9]{1,2}:[0-9]{2}|[0-9]{4})"
      "|[0-9]{1,2}\\.? +[^ 0-9]+ +([0-9]{1,2}:[0-9]{2}|[0-9]{4})"
      "|([0-9]{4}-)?[0-9]{2}-[0-9]{2} +[0-9]{2}:[0-9]{2}[^ ]*( [-+][0-9]{4})?) (.+)$");
  return line;
}

const Regexp& DosLine() {
  static const Regexp line("^[0-9]{2,4}-[0-9]{2}-[0-9]{2,4} +[0-9]{1,2}:[0-9]{2} ?[AP]?M? +(<[A-Z]+>|[0-9]+) +(.+)$");
  return line;
}

}  // namespace

int64_t ParseFtpTime(std::string_view text) {
  constexpr size_t length = 14;
  if (text.size() < length || !IsAllDigits(text.substr(0, length))) return 0;
  auto part = [text](size_t start) { return ParseNumber<int>(text.substr(start, 2)); };
  const int64_t days = DateToDays(ParseNumber<int>(text.substr(0, 4)), part(4), part(6));
  return ((days * 24 + part(8)) * 60 + part(10)) * 60 + part(12);
}

std::vector<RemoteFile> ParseMachineListing(std::string_view listing) {
  std::vector<RemoteFile> files;
  ForEachLine(listing, [&](std::string_view line) {
    const size_t nameStart = line.find(' ');
    if (nameStart == line.npos) return;
    RemoteFile& file = files.emplace_back();
    file.name = line.substr(nameStart + 1);
    for (std::string_view facts = line.substr(0, nameStart); !facts.empty();) {
      const size_t end = std::min(facts.find(';'), facts.size());
      SetFact(file, facts.substr(0, end));
      facts.remove_prefix(std::min(end + 1, facts.size()));
    }
  });
  return files;
}

std::vector<RemoteFile> ParseListing(std::string_view listing, std::string& strangeLine) {
  std::vector<RemoteFile> files;
  bool isKnown = false;
  strangeLine.clear();
  ForEachLine(listing, [&](std::string_view line) {
    RegexpMatch match;
    RemoteFile file;
    if (UnixLine().Search(line, match)) {
      file.isDirectory = match[1] == "d";
      file.isLink = match[1] == "l";
      file.size = ParseNumber<uint64_t>(match[3]);
      file.name = match[match.Count() - 1];
      if (file.isLink) file.name.resize(std::min(file.name.find(" -> "), file.name.size()));
    } else if (DosLine().Search(line, match)) {
      file.isDirectory = match[1] == "<DIR>";
      file.size = ParseNumber<uint64_t>(match[1]);
      file.name = match[2];
    } else {
      if (strangeLine.empty() && !line.starts_with("total")) strangeLine = line;
      return;
    }
    isKnown = true;
    files.push_back(std::move(file));
  });
  if (isKnown) strangeLine.clear();
  return files;
}
