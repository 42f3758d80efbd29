#include "logs/sources/rotated_files.h"

#include <algorithm>
#include <ctime>
#include <map>
#include <tuple>

#include "base/directories.h"
#include "base/regexp.h"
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

constexpr std::string_view separators = "-_.", separatorsOfTime = "-_.T";

// Whether the digits behind this part of the path are a year and a month, mostly with a day and more behind them.
bool IsDate(std::string_view before, std::string_view digits) {
  const auto isIn = [&](size_t at, const char* first, const char* last) {
    return digits.substr(at, 2) >= first && digits.substr(at, 2) <= last;
  };
  const bool isSeparate = before.empty() || before.ends_with("ex") || Contains("-_./", before.back());
  const bool hasMonth = digits.size() >= 6 && isIn(0, "19", "20") && isIn(4, "01", "12");
  if (hasMonth && (digits.size() >= 8 ? isIn(6, "01", "31") : isSeparate)) return true;
  return digits.size() == 10 && digits[0] == '1';  // seconds since 1970, as Apache's rotatelogs writes them
}

// Takes the date out of the name: digits, perhaps with something between them, as in "2026-01-31".
void TakeDate(PartName& part) {
  const std::string_view path = part.log;
  constexpr size_t year = 4;  // it comes first: "192.168.10.12.log" has no date
  for (size_t start = path.rfind('/') + 1; start + year <= path.size(); start++) {
    if (!IsAllDigits(path.substr(start, year)) || (start > 0 && IsDigit(path[start - 1]))) continue;
    std::string digits;
    size_t end = start;
    for (; end < path.size(); end++) {
      if (IsDigit(path[end])) {
        digits += path[end];
      } else if (!Contains(digits.size() == 8 ? separatorsOfTime : separators, path[end]) || end + 1 == path.size() ||
                 !IsDigit(path[end + 1])) {
        break;
      }
    }
    const std::string_view before = path.substr(0, start);
    if (before.ends_with("ex")) digits.insert(0, "20");  // IIS leaves the century out
    if (!IsDate(before, digits)) continue;
    const bool isSeparate = start > 0 && Contains(separators, path[start - 1]);
    part.date = std::move(digits);
    part.log.erase(start - isSeparate, end - start + isSeparate);
    return;
  }
}

// Takes the number out of "access.log.1" and "access.1.log".
void TakeNumber(PartName& part) {
  constexpr size_t mostDigits = 3;  // "access.2026" is a year
  size_t end = part.log.size();
  for (int i = 0; i < 2; i++) {
    const size_t dot = end == 0 ? std::string::npos : part.log.rfind('.', end - 1);
    if (dot == std::string::npos || Contains(std::string_view(part.log).substr(dot), '/')) return;
    const std::string digits = part.log.substr(dot + 1, end - dot - 1);
    if (!digits.empty() && digits.size() <= mostDigits && IsAllDigits(digits)) {
      part.number = std::stoi(digits);
      part.log.erase(dot, end - dot);
      return;
    }
    end = dot;
  }
}

bool RemoveEnding(std::string_view& path, std::initializer_list<std::string_view> endings) {
  const auto ending = std::ranges::find_if(endings, [&](std::string_view one) { return path.ends_with(one); });
  if (ending == endings.end()) return false;
  path.remove_suffix(ending->size());
  return true;
}

bool RemoveKindOfArchive(std::string_view& path) {
  return RemoveEnding(path, {".gz", ".bz2", ".zip", ".xz", ".zst"});
}

PartName ReadName(std::string_view path) {
  RemoveKindOfArchive(path);
  PartName part{std::string(path)};
  TakeDate(part);
  TakeNumber(part);
  return part;
}

std::string EscapeForRegexp(std::string_view text) {
  std::string escaped;
  for (char c : text) {
    if (Contains("\\^$[]|()*+?{}", c)) escaped += '\\';
    escaped += c == '.' ? std::string("[.]") : std::string(1, c);
  }
  return escaped;
}

// From the simplest to the most exact one.
std::vector<std::string> ListPatternsOfLog(std::string_view log) {
  const size_t dot = std::min(log.rfind('.'), log.size());
  const std::string name(log.substr(0, dot)), kind(log.substr(dot));
  const std::string start = "^" + EscapeForRegexp(name), part = "[0-9][-_.T0-9]*)?",
                    end = EscapeForRegexp(kind) + "([-_.]" + part + "([.](gz|bz2|zip|xz|zst))?$";
  return {name + kind + "*", name + "*" + kind + "*", start + "([-_.]" + part + end, start + "(" + part + end};
}

// Where folders have dates as names, as in /logs/2026/12/01/, all of them have parts of the log.
std::string FindPatternOfFolder(std::string folder) {
  static const Regexp date =
      CompileRegexp("/(19|20)[0-9][0-9][-_./]?(0[1-9]|1[0-2])([-_./]?[0-3][0-9])?([-_.T/]?[0-2][0-9])?/");
  RegexpMatch match;
  if (!date.Search(folder, match)) return folder;
  const auto start = folder.begin() + static_cast<ptrdiff_t>(match.Start(0));
  std::replace_if(start, start + static_cast<ptrdiff_t>(match[0].size()), IsDigit, '?');
  return folder;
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

bool MayBePartsOfOneLog(std::string_view path, std::string_view other) {
  return !Contains(other, '/') || ReadName(path).log == ReadName(other).log;
}

std::string FindNameOfLog(std::string_view path, const std::function<bool(const std::string&)>& exists) {
  while (RemoveKindOfArchive(path) || RemoveEnding(path, {".bak", ".old", ".orig", "~"})) {
  }
  PartName part{std::string(path)};
  TakeDate(part);
  const std::string withNumber = part.log;
  TakeNumber(part);
  const bool isRotated = part.log.ends_with("log") && withNumber.starts_with(part.log);
  return isRotated || exists(part.log) ? part.log : withNumber;
}

std::string FindNewestPart(std::string_view path) {
  return FindNameOfLog(path, [](const std::string&) { return true; });
}

std::string FindPatternOfLog(const std::string& path) {
  const std::string folder = path.substr(0, path.rfind('/') + 1);
  const std::string folders = FindPatternOfFolder(folder);
  const std::string fileName = path.substr(folder.size()), log = ReadName(fileName).log;
  std::vector<std::string> names{fileName};
  for (const DirectoryEntry& entry : ListDirectoryEntries(folder)) {
    if (!entry.isDirectory) names.push_back(entry.name);
  }
  const auto isPart = [&](const std::string& name) { return ReadName(name).log == log; };
  const bool isRotated = log.ends_with("log") || std::ranges::any_of(names, [&](const std::string& name) {
                           return name.size() > log.size() && name.starts_with(log) && isPart(name);
                         });
  if (!isRotated) return folders + fileName;
  for (const std::string& pattern : ListPatternsOfLog(log)) {
    const Regexp expression = CompileRegexp(pattern.starts_with('^') ? pattern : WildcardToRegexp(pattern, false));
    const auto isRight = [&](const std::string& name) { return expression.MatchesWhole(name) == isPart(name); };
    if (std::ranges::all_of(names, isRight)) return folders + pattern;
  }
  return folders + fileName;
}

int64_t FindDateOfPart(std::string_view path) {
  const PartName part = ReadName(path);
  const std::string_view digits = part.date;
  if (!IsDigit(digits[0])) return 0;
  const bool hasCentury = digits.starts_with("19") || digits.starts_with("20");
  if (digits.size() == 10 && !hasCentury) return std::stoll(part.date);  // of rotatelogs
  tm date{};
  date.tm_year = std::stoi(part.date.substr(0, 4)) - 1900;
  date.tm_mon = std::stoi(part.date.substr(4, 2)) - 1;
  date.tm_mday = digits.size() >= 8 ? std::stoi(part.date.substr(6, 2)) : 1;
  return timegm(&date);
}
