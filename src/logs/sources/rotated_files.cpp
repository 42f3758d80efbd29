#include "logs/sources/rotated_files.h"

#include <algorithm>
#include <map>
#include <string>
#include <tuple>

#include "base/sstring.h"

namespace {

// Where a file stands among the parts of its log, as its name says.
struct PartName {
  std::string log;                        // the path without that
  std::string date = isWritten;           // its digits
  int number = 0;                         // the higher, the older
  static constexpr auto isWritten = "~";  // behind all digits

  bool IsOlderThan(const PartName& other) const {
    return std::tuple(std::string_view(date), -number) < std::tuple(std::string_view(other.date), -other.number);
  }
};

constexpr std::string_view separators = "-_.";

bool IsDate(std::string_view digits, std::string_view before) {
  const auto isIn = [&](size_t at, const char* first, const char* last) {
    return digits.substr(at, 2) >= first && digits.substr(at, 2) <= last;
  };
  if (before.ends_with("ex")) return digits.size() >= 6 && isIn(2, "01", "12") && isIn(4, "01", "31");  // of IIS
  if (digits.size() >= 8 && isIn(0, "19", "20") && isIn(4, "01", "12") && isIn(6, "01", "31")) return true;
  return digits.size() == 10 && digits[0] == '1';  // seconds since 1970, as Apache's rotatelogs writes them
}

// Takes the date out of the name: digits, perhaps with something between them, as in "2026-01-31".
void TakeDate(PartName& part) {
  const std::string_view path = part.log;
  for (size_t start = path.rfind('/') + 1; start < path.size(); start++) {
    if (!IsDigit(path[start]) || (start > 0 && IsDigit(path[start - 1]))) continue;
    std::string digits;
    size_t end = start;
    for (; end < path.size(); end++) {
      if (IsDigit(path[end])) {
        digits += path[end];
      } else if (!Contains(separators, path[end]) || end + 1 == path.size() || !IsDigit(path[end + 1])) {
        break;
      }
    }
    if (!IsDate(digits, path.substr(0, start))) continue;
    const bool isSeparate = start > 0 && Contains(separators, path[start - 1]);
    part.date = std::move(digits);
    part.log.erase(start - isSeparate, end - start + isSeparate);
    return;
  }
}

PartName ReadName(std::string_view path) {
  for (std::string_view kind : {".gz", ".bz2", ".zip", ".xz", ".zst"}) {
    if (path.ends_with(kind)) path.remove_suffix(kind.size());
  }
  PartName part{std::string(path)};
  TakeDate(part);
  constexpr size_t mostDigits = 3;  // "access.2026" is a year
  const size_t dot = part.log.rfind('.');
  const std::string_view last = dot == std::string::npos ? "" : std::string_view(part.log).substr(dot + 1);
  if (last.empty() || last.size() > mostDigits || !IsAllDigits(last)) return part;
  part.number = std::stoi(std::string(last));
  part.log.erase(dot);
  return part;
}

}  // namespace

void SortByAge(std::vector<ListedFile>& files) {
  std::ranges::stable_sort(files, {}, &ListedFile::modified);
  std::vector<PartName> names;
  std::map<std::string_view, std::vector<size_t>> places;  // of the parts of each log
  for (const ListedFile& file : files) names.push_back(ReadName(file.path));
  for (size_t i = 0; i < files.size(); i++) places[names[i].log].push_back(i);

  // The parts of a log share the places that their times give them.
  std::vector<ListedFile> sorted(files.size());
  for (const auto& [log, parts] : places) {
    std::vector<size_t> byName = parts;
    std::ranges::stable_sort(byName, [&](size_t a, size_t b) { return names[a].IsOlderThan(names[b]); });
    for (size_t i = 0; i < parts.size(); i++) sorted[parts[i]] = std::move(files[byName[i]]);
  }
  files = std::move(sorted);
}
