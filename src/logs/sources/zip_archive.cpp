#include <unistd.h>
#include <unzip.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <ctime>
#include <functional>
#include <ranges>
#include <set>

#include "base/sstring.h"
#include "logs/sources/log_file.h"

namespace {

// 10:11:12
bool HasTime(std::string_view text) {
  constexpr std::string_view form = "00:00:00";
  for (size_t at = 0; at + form.size() <= text.size(); at++) {
    size_t fitting = 0;
    while (fitting < form.size() && (form[fitting] == '0' ? IsDigit(text[at + fitting]) : text[at + fitting] == ':')) {
      fitting++;
    }
    if (fitting == form.size()) return true;
  }
  return false;
}

// Whether the end of one file and the beginning of the next are a line that was cut: such a line has one time.
bool IsOneLine(std::string_view begun, std::string_view rest) {
  if (begun.empty() || rest.empty() || rest.starts_with('#')) return false;
  return !(HasTime(begun) && HasTime(rest)) && HasTime(std::string(begun).append(rest));
}

// Whether two files are called as pieces of one log are: "log.1" and "log.2", or "xaa" and "xab". An archive of logs
// that were being written may have half a line at the end of any.
bool MayBePieces(std::string_view name, std::string_view next) {
  const size_t folder = name.rfind('/') + 1;
  if (name.substr(0, folder) != next.substr(0, next.rfind('/') + 1)) return false;
  constexpr size_t longestCount = 3;  // in letters
  const auto differing = static_cast<size_t>(std::ranges::mismatch(name, next).in1 - name.begin());
  if (name.size() == next.size() && name.size() - differing <= longestCount) return true;
  const auto otherThanDigits = std::views::filter(std::not_fn(IsDigit));
  return std::ranges::equal(name | otherThanDigits, next | otherThanDigits);
}

// Archives have local times, and 1980 where nobody knew it.
int64_t GetTime(const tm_unz& date) {
  constexpr int unknown = 1980, firstYear = 1900;
  tm local{};
  local.tm_year = static_cast<int>(date.tm_year) - firstYear;
  local.tm_mon = static_cast<int>(date.tm_mon);
  local.tm_mday = static_cast<int>(date.tm_mday);
  local.tm_hour = static_cast<int>(date.tm_hour);
  local.tm_min = static_cast<int>(date.tm_min);
  local.tm_sec = static_cast<int>(date.tm_sec);
  local.tm_isdst = -1;
  return static_cast<int>(date.tm_year) <= unknown ? 0 : mktime(&local);
}

// Each file in the archive is a log file of its own, unless it goes on within the last line of the one before: then
// they are pieces of one log.
class ZipArchive : public LogFile {
 public:
  explicit ZipArchive(std::unique_ptr<LogFile> stored) : file(std::move(stored)) {
    zlib_filefunc64_def functions;
    fill_fopen64_filefunc(&functions);
    functions.zopen64_file = [](void* self, const void*, int) -> void* {
      return fdopen(dup(static_cast<ZipArchive*>(self)->file->GetDescriptor()), "rb");
    };
    functions.opaque = this;
    archive = unzOpen2_64("", &functions);
    if (archive && unzGoToFirstFile(archive) == UNZ_OK) {
      do {
        names.insert(ReadName());
      } while (unzGoToNextFile(archive) == UNZ_OK);
      unzGoToFirstFile(archive);
      if (!IsDirectory() || GoToNextMember()) OpenFile();
    } else if (!archive || !IsEmpty()) {
      EndEarly(file->IsComplete() ? "no list of its files" : file->TakeDamage());
    }
  }
  ~ZipArchive() override {
    if (archive) unzClose(archive);
  }

  bool OpenNextMember() override {
    CloseMember();
    StartAnew();
    lastLine.clear();
    if (!archive || !GoToNextMember()) return false;
    OpenFile();
    return true;
  }

  std::string GetMemberName() const override { return memberName; }
  bool HasMember(const std::string& path) const override { return names.contains(path); }
  bool IsPacked() const override { return true; }
  uint64_t GetPosition() const override { return position; }
  int64_t GetTimeOfText() const override { return timeOfMember; }

 protected:
  size_t ReadData(char* buffer, size_t size) override {
    size_t n = ReadMember(buffer, size);
    while (n == 0 && IsComplete() && IsOneLine(lastLine, ReadFirstLineOfNextMember())) {
      GoToNextMember();
      OpenMember();
      n = ReadMember(buffer, size);
    }
    KeepLastLine({buffer, n});
    return n;
  }

  void RestartData() override {
    CloseMember();
    StartAnew();
    lastLine.clear();
    if (archive && unzGoToFilePos64(archive, &start) == UNZ_OK) OpenMember();
  }

 private:
  static constexpr size_t longestLine = 64 << 10;  // of those that are put together

  bool IsEmpty() {
    unz_global_info64 info;
    return unzGetGlobalInfo64(archive, &info) == UNZ_OK && info.number_entry == 0;
  }

  std::string ReadName() {
    char name[1024] = "";
    unz_file_info64 info;
    unzGetCurrentFileInfo64(archive, &info, name, sizeof name - 1, nullptr, 0, nullptr, 0);
    return name;
  }

  bool IsDirectory() { return ReadName().ends_with('/'); }

  bool GoToNextMember() {
    do {
      if (unzGoToNextFile(archive) != UNZ_OK) return false;
    } while (IsDirectory());
    return true;
  }

  // The first of the pieces that belong together.
  void OpenFile() {
    unzGetFilePos64(archive, &start);
    memberName = ReadName();
    OpenMember();
  }

  void OpenMember() {
    constexpr unsigned long encrypted = 1;
    unz_file_info64 info{};
    unzGetCurrentFileInfo64(archive, &info, nullptr, 0, nullptr, 0, nullptr, 0);
    timeOfMember = GetTime(info.tmu_date);
    if (info.flag & encrypted) {
      EndEarly("it is encrypted");
    } else if (unzOpenCurrentFile(archive) != UNZ_OK) {
      EndEarly("unknown kind of compression, or damaged data");
    } else {
      memberOpen = true;
    }
  }

  size_t ReadMember(char* buffer, size_t size) {
    if (!memberOpen) return 0;
    ZPOS64_T before = unztell64(archive);
    int n = unzReadCurrentFile(archive, buffer, static_cast<unsigned>(std::min<size_t>(size, INT_MAX)));
    position = unzGetCurrentFileZStreamPos64(archive);
    if (n > 0) return static_cast<size_t>(n);
    size_t beforeDamage = n < 0 ? unztell64(archive) - before : 0;
    CloseMember();
    if (n < 0) EndEarly("damaged data");
    return beforeDamage;
  }

  void CloseMember() {
    if (memberOpen && unzCloseCurrentFile(archive) == UNZ_CRCERROR) {
      EndEarly("wrong checksum, so that lines before it may be wrong as well");
    }
    memberOpen = false;
  }

  void KeepLastLine(std::string_view text) {
    size_t lineEnd = text.rfind('\n');
    if (lineEnd != text.npos) lastLine.clear();
    lastLine += text.substr(lineEnd + 1).substr(0, longestLine - lastLine.size());
  }

  // With its end; empty when there is none. The place in the archive stays.
  std::string ReadFirstLineOfNextMember() {
    unz64_file_pos place;
    if (!archive || lastLine.empty() || unzGetFilePos64(archive, &place) != UNZ_OK) return "";
    std::string line;
    const std::string name = ReadName();
    if (GoToNextMember() && MayBePieces(name, ReadName()) && unzOpenCurrentFile(archive) == UNZ_OK) {
      line.resize(longestLine);
      line.resize(static_cast<size_t>(std::max(0, unzReadCurrentFile(archive, line.data(), longestLine))));
      if (size_t lineEnd = line.find('\n'); lineEnd != line.npos) line.resize(lineEnd + 1);
      unzCloseCurrentFile(archive);
    }
    unzGoToFilePos64(archive, &place);
    return line;
  }

  std::unique_ptr<LogFile> file;
  unzFile archive = nullptr;
  std::set<std::string> names;  // of all its files
  unz64_file_pos start{};       // of the log file that is being read
  std::string memberName;       // the same
  bool memberOpen = false;
  std::string lastLine;  // that has no end yet
  uint64_t position = 0;
  int64_t timeOfMember = 0;  // seconds since 1970
};

}  // namespace

std::unique_ptr<LogFile> OpenZipArchive(std::unique_ptr<LogFile> file) {
  return std::make_unique<ZipArchive>(std::move(file));
}
