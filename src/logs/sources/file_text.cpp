/*
 * Hands out the text of a file in order, while it can also look at what comes next and remember
 * what came last. Text from the LogTextReader waits in `ahead` from `aheadStart` on; the reading
 * methods use this up before they ask for more, and `position` counts only what was handed out or
 * left out. Pass files the handed text into `recent` and `beginning`. Where a file is quick to
 * read, looking far ahead means to begin it again and skip to the old position.
 */
#include "logs/sources/file_text.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/sstring.h"
#include "logs/sources/log_source.h"
#include "logs/sources/seen_data.h"
#include "tasks/safe_points.h"

constexpr size_t aheadBlock = 64 << 10;
constexpr size_t searchedBlock = 256 << 10;
constexpr size_t longestLine = 32 << 20;  // what is longer is a hole

// Records know no NULs.
static std::string ReplaceNuls(std::string_view text) {
  return ReplaceAll(text, std::string_view("\0", 1), "@");
}

void FileText::StartFile() {
  text.StartFile();
  position = 0;
  ahead.clear();
  aheadStart = 0;
  recent.clear();
  beginning.clear();
}

void FileText::Restart() {
  source.Restart();
  const std::string known = std::move(beginning);
  StartFile();
  beginning = known;
}

size_t FileText::Read(char* buffer, size_t size) {
  size_t n = ahead.copy(buffer, size, aheadStart);
  aheadStart += n;
  // What is no file may keep its next bytes for long.
  constexpr size_t leastRead = 1024;
  // 0 would mean the end of the file, so with nothing ahead the read must happen. Otherwise it is
  // tried only for a file of known size, with at least 1024 bytes of room left.
  if (n == 0 || (source.GetFileSize() > 0 && size - n >= leastRead)) n += text.Read(buffer + n, size - n);
  Pass({buffer, n}, longestLine);
  return n;
}

std::string_view FileText::Take(uint64_t most) {
  if (aheadStart == ahead.size() && !ReadAhead()) return {};
  const std::string_view next = std::string_view(ahead).substr(aheadStart, most);
  constexpr size_t enough = 1 << 20;
  Pass(next, enough);
  aheadStart += next.size();
  return next;
}

void FileText::Pass(std::string_view next, size_t mostRecent) {
  // A short log may have grown since somebody looked at its beginning.
  const size_t known = beginning.size();
  // With 100 bytes known and 300 coming from position 0, bytes 100 to 299 are added, as far as the
  // limit allows. Behind a gap, where the position is past what is known, nothing may be added.
  if (position <= known && known < SeenData::beginningSize && next.size() > known - position)
    beginning += ReplaceNuls(next.substr(known - position, SeenData::beginningSize - known));
  position += next.size();
  if (source.mode == ReadMode::Sample) return;
  recent += next;
  // Grows to twice the length before it is cut, so that the text is not moved with every piece.
  if (recent.size() > 2 * mostRecent) KeepRecent(mostRecent);
}

void FileText::KeepRecent(size_t length) {
  recent.erase(0, recent.size() - std::min(recent.size(), length));
}

std::string FileText::TakeRecent(size_t length) {
  std::string taken = std::move(recent);
  recent = taken.substr(taken.size() - std::min(taken.size(), length));
  return taken;
}

bool FileText::ReadAhead() {
  // Used text goes only when all of it is used, so that offsets into `ahead` stay right while more
  // is appended.
  if (aheadStart == ahead.size()) {
    ahead.clear();
    aheadStart = 0;
  }
  const size_t known = ahead.size();
  ahead.resize(known + aheadBlock);
  ahead.resize(known + text.Read(ahead.data() + known, aheadBlock));
  return ahead.size() > known;
}

const std::string& FileText::FindBeginning() {
  while (ahead.size() < SeenData::beginningSize && !HasStalled() && ReadAhead()) {
  }
  return beginning = ReplaceNuls(std::string_view(ahead).substr(0, SeenData::beginningSize));
}

// A log that is being written may take long to fill its beginning. The output of a command that only is slow must not
// be taken for one: it would count twice.
bool FileText::HasStalled() {
  constexpr int shortWait = 100, waits = 100;
  if (ahead.empty() || !source.IsStream()) return false;
  for (int i = 0; i < waits; i++) {
    if (!source.IsSilent(shortWait)) return false;
    if (source.whenIdle) source.whenIdle();
  }
  return true;
}

bool FileText::LookAhead(const std::function<size_t(std::string_view)>& look) {
  using std::chrono::steady_clock;
  constexpr size_t mostInMemory = 8 << 20;
  constexpr int pause = 500;
  const auto latest = steady_clock::now() + std::chrono::seconds(5);
  const bool isReadTwice = source.IsQuickToRead();
  if (aheadStart == ahead.size() && !ReadAhead()) return true;
  size_t again = look(std::string_view(ahead).substr(aheadStart));
  while (!isReadTwice && again != isEnough && ahead.size() - aheadStart < mostInMemory) {
    // Of 65536 bytes ahead with 100 to come again, the next piece starts at 65436. ReadAhead only
    // appends here, so the place stays right.
    const size_t start = ahead.size() - again;
    if (source.IsStream() && (source.IsSilent(pause) || steady_clock::now() > latest)) return false;
    if (!ReadAhead()) return true;
    again = look(std::string_view(ahead).substr(start));
  }
  // When LookFurther finds no text, nothing was read beyond `ahead`, and beginning again would be
  // for nothing.
  if (isReadTwice && again != isEnough && LookFurther(ahead.substr(ahead.size() - again), look))
    ReadAgainFrom(position);
  return isReadTwice || again == isEnough;
}

// Shows the text behind what is ahead, and this in front of it. False where there is none.
bool FileText::LookFurther(std::string shown, const std::function<size_t(std::string_view)>& look) {
  for (bool hasText = false;; hasText = true) {
    StopIfCancelled();
    const size_t again = shown.size();
    shown.resize(again + searchedBlock);
    const size_t n = text.Read(shown.data() + again, searchedBlock);
    if (n == 0) return hasText;
    shown.resize(again + n);
    const size_t rest = look(shown);
    if (rest == isEnough) return true;
    shown.erase(0, shown.size() - rest);
  }
}

void FileText::ReadAgainFrom(uint64_t place) {
  // Restart clears the recent text and SkipText does not fill it.
  const std::string before = recent;
  Restart();
  SkipText(place);
  recent = before;
}

std::string_view FileText::FindLine() {
  for (size_t searched = 0;;) {
    const size_t end = ahead.find('\n', aheadStart + searched);
    if (end != ahead.npos) return std::string_view(ahead).substr(aheadStart, end + 1 - aheadStart);
    // What was searched has no line end, so the next turn goes on behind it. A line without an end
    // comes back as it is, at the end of the file or past longestLine.
    searched = ahead.size() - aheadStart;
    ahead.erase(0, std::exchange(aheadStart, 0));
    if (searched > longestLine || !ReadAhead()) return ahead;
  }
}

void FileText::SkipTo(const KnownEnd& end) {
  // Never more than the place itself, so that the subtraction below cannot fall under zero in a
  // file just begun.
  const uint64_t length = std::min(end.place, std::max(end.length, KnownEnd::leastLength));
  SkipText(end.place - length - position);
  while (ahead.size() - aheadStart < length && ReadAhead()) {
  }
  recent.assign(ahead, aheadStart, length);
  aheadStart += recent.size();
  position += recent.size();
}

void FileText::SkipText(uint64_t bytes) {
  while (bytes > 0) {
    if (aheadStart == ahead.size()) {
      if (text.Skip(bytes)) {
        position += bytes;
        return;
      }
      if (!ReadAhead()) return;
    }
    const uint64_t n = std::min<uint64_t>(bytes, ahead.size() - aheadStart);
    aheadStart += n;
    position += n;
    bytes -= n;
  }
}

bool FileText::SkipRestOfLine() {
  bool hasText = false;
  // Needs some recent text, as its last character tells whether a line end is half read: after
  // "\r" a "\n" is still taken, and anything else is left.
  for (char last = recent.back(); last != '\n';) {
    if (aheadStart == ahead.size() && !ReadAhead()) break;
    const char next = ahead[aheadStart];
    if (next == '\0' || (last == '\r' && next != '\n')) break;
    hasText = hasText || (next != '\r' && next != '\n');
    last = next;
    recent += next;
    aheadStart++;
    position++;
  }
  return hasText;
}

static char GetKind(char c) {
  const bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c & 0x80) != 0;
  return IsDigit(c) ? '0' : isLetter ? 'a' : c;
}

// Whether the line before has another end. Tables that other programs have written often lack the last line end.
bool FileText::MayBeInLine() const {
  const std::string_view known(recent);
  size_t lineEnd = known.rfind('\n');
  const size_t last = known.find_last_not_of('\0');
  if (lineEnd == known.npos || last <= lineEnd) return false;
  if (lineEnd > 0 && known[lineEnd - 1] == '\r') lineEnd--;
  // When the line before ends in "200" and the text in "/ind", the kinds differ, digit against
  // letter, so the text may have stopped within a line.
  return lineEnd > 0 && GetKind(known[lineEnd - 1]) != GetKind(known[last]);
}

bool FileText::LeavesLastLine(bool hasGrown) const {
  const bool isFollowed = source.mode == ReadMode::All || source.mode == ReadMode::New;
  return isFollowed && (source.IsBeingWritten(hasGrown || MayBeInLine()) || !source.IsComplete());
}
