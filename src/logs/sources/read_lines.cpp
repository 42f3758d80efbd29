#include "logs/sources/read_lines.h"

#include <fcntl.h>

#include <algorithm>
#include <bit>
#include <bitset>
#include <cstring>
#include <ctime>

#include "base/directories.h"
#include "base/file_replacement.h"
#include "base/files.h"
#include "base/sstring.h"

namespace {

uint64_t Hash(std::string_view text, const HashSeeds& seeds) {
  return HashText64(text, std::array<HashSeeds, 1>{seeds})[0];
}

// Also one that was made anonymous: "192.0.2.x", "-".
bool IsAddress(std::string_view word) {
  if (word == "-") return true;
  if (word.find_first_not_of("0123456789abcdefABCDEFxX*.:") != word.npos) return false;
  return std::ranges::count(word, '.') == 3 || Contains(word, "::") || std::ranges::count(word, ':') == 7;
}

// The one among the first two words; else an empty text at the beginning.
std::string_view FindAddress(std::string_view line) {
  size_t start = 0;
  for (int words = 0; words < 2; words++) {
    const size_t end = std::min(line.find(' ', start), line.size());
    const std::string_view word = line.substr(start, end - start);
    if (IsAddress(word)) return word;
    if (end == line.size()) break;
    start = end + 1;
  }
  return line.substr(0, 0);
}

}  // namespace

// "#Fields: date time", but not "#0 /srv/shop.php(12): run()" in a stack trace.
static bool IsHeader(std::string_view line) {
  return line.starts_with('#') && !(line.size() > 1 && IsDigit(line[1]));
}

std::optional<uint64_t> LineDigests::Read(std::string_view line) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  time = times.Find(line);
  if (!time && (entry == 0 || IsHeader(line))) return {};
  // Addresses may be made anonymous later.
  const std::string_view address = FindAddress(line);
  const auto start = static_cast<size_t>(address.data() - line.data());
  HashSeeds seeds = secret;
  seeds[0] += time ? Hash(time.day, secret) + Hash(time.clock, secret) : entry;
  if (start > 0) seeds[0] += Hash(line.substr(0, start), secret);
  const uint64_t digest = Hash(line.substr(start + address.size()), seeds);
  if (time) entry = digest;
  return digest;
}

int64_t FindEarliestKnown(std::string_view beginning, int64_t written) {
  constexpr int64_t nearlyAYear = 300 * 24 * 3600;
  return written == 0 || HaveYears(beginning).value_or(true) ? 0 : written - nearlyAYear;
}

int64_t GetTimeOfLines(std::string_view beginning, int64_t written) {
  const int64_t now = time(nullptr);
  return written == 0 || HaveYears(beginning).value_or(true) ? now : std::min(now, written);
}

DigestCounts::DigestCounts(uint64_t mostDigests) : slots(std::bit_ceil(std::max(mostDigests * 3 / 2, countMask + 1))) {}

const uint64_t& DigestCounts::Find(uint64_t digest) const {
  const size_t mask = slots.size() - 1;
  size_t slot = digest & mask;
  while (slots[slot] != 0 && ((slots[slot] ^ digest) & ~countMask) != 0) slot = (slot + 1) & mask;
  return slots[slot];
}

void DigestCounts::Add(std::span<const uint64_t> digests) {
  constexpr size_t ahead = 16;  // lines whose slots are fetched from memory before they are needed
  for (size_t i = 0; i < digests.size(); i++) {
    if (i + ahead < digests.size()) __builtin_prefetch(&slots[digests[i + ahead] & (slots.size() - 1)]);
    auto& slot = const_cast<uint64_t&>(Find(digests[i]));
    if (slot == 0) slot = digests[i] & ~countMask;
    if ((slot & countMask) < countMask) slot++;
  }
}

bool DigestCounts::Take(uint64_t digest) {
  auto& slot = const_cast<uint64_t&>(Find(digest));
  if ((slot & countMask) == 0) return false;
  slot--;
  return true;
}

void LineSample::Add(uint64_t digest) {
  constexpr size_t enough = 32 << 10;
  const auto isLeftOut = [this](uint64_t line) { return (line >> 32) % share != 0; };
  if (isLeftOut(digest)) return;
  lines.push_back(digest);
  if (lines.size() < enough) return;
  share *= 2;
  std::erase_if(lines, isLeftOut);
}

bool ReadLines::Open(const std::string& directory, uint64_t itsSize) {
  *this = ReadLines();
  const std::string path = directory + fileName;
  Descriptor opened(open(path.c_str(), O_RDWR | O_CLOEXEC));
  const bool isWhole = itsSize >= startSize && opened.IsOpen() && GetFileSize(path) >= itsSize &&
                       ReadAt(opened.Get(), 0, reinterpret_cast<char*>(&secret), startSize);
  if (!isWhole) return false;
  file = std::move(opened);
  size = sizeBefore = itsSize;
  return true;
}

uint64_t ReadLines::GetDigestOfName(std::string_view name) const {
  return Hash(name, secret);
}

void ReadLines::StartLog(std::string_view name, int64_t time) {
  log = GetDigestOfName(name);
  readAt = time;
}

void ReadLines::Add(uint64_t digest) {
  if (waiting.empty() || waiting.back().log != log || waiting.back().readAt != readAt)
    waiting.push_back({{log, readAt, 0}, {}});
  waiting.back().digests.push_back(digest);
  waiting.back().numLines++;
  numWaiting++;
}

void ReadLines::Store(const std::string& directory, unsigned permissions) {
  if (waiting.empty() && file.IsOpen()) return;
  const std::string path = directory + fileName;
  if (!file.IsOpen()) {
    CreateParentDirectories(path);
    file = Descriptor(open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, permissions));
  }
  // Over what a run has left that was killed.
  ScopedFile stream(path, "r+");
  fseeko(stream, static_cast<off_t>(size), SEEK_SET);
  if (size == 0) WriteBytes(stream, &secret, size = startSize);
  for (const WaitingPart& part : waiting) {
    const uint64_t length = part.digests.size() * sizeof(uint64_t);
    WriteBytes(stream, static_cast<const PartHeader*>(&part), sizeof(PartHeader));
    WriteBytes(stream, part.digests.data(), length);
    size += sizeof(PartHeader) + length;
  }
  stream.Close();
  waiting.clear();
  numWaiting = 0;
}

// Those of the file are read when somebody asks for them: most updates need none.
const std::vector<ReadLines::StoredPart>& ReadLines::GetStoredParts() const {
  std::string block;
  uint64_t blockStart = 0;
  while (endOfStored < size) {
    constexpr uint64_t blockSize = 64 << 10;  // small parts are many
    if (endOfStored + sizeof(PartHeader) > blockStart + block.size()) {
      blockStart = endOfStored;
      block.resize(std::min(blockSize, size - blockStart));
      if (!ReadAt(file.Get(), blockStart, block.data(), block.size())) break;
    }
    if (block.size() < sizeof(PartHeader)) break;  // damaged, as below
    StoredPart part{};
    memcpy(static_cast<PartHeader*>(&part), block.data() + (endOfStored - blockStart), sizeof(PartHeader));
    part.place = endOfStored + sizeof(PartHeader);
    if (part.numLines > (size - part.place) / sizeof(uint64_t)) break;
    endOfStored = part.place + part.numLines * sizeof(uint64_t);
    stored.push_back(part);
  }
  return stored;
}

bool ReadLines::Has(std::string_view name) const {
  const auto isOfLog = [digest = GetDigestOfName(name)](const PartHeader& part) { return part.log == digest; };
  return std::ranges::any_of(waiting, isOfLog) || std::ranges::any_of(GetStoredParts(), isOfLog);
}

void ReadLines::ReadPart(const StoredPart& part, const std::function<void(std::span<const uint64_t>)>& use) const {
  constexpr uint64_t mostAtOnce = 128 << 10;
  std::vector<uint64_t> digests;
  for (uint64_t done = 0; done < part.numLines; done += digests.size()) {
    digests.resize(std::min(mostAtOnce, part.numLines - done));
    if (!ReadAt(file.Get(), part.place + done * sizeof(uint64_t), reinterpret_cast<char*>(digests.data()),
                digests.size() * sizeof(uint64_t)))
      return;
    use(digests);
  }
}

ReadLines::Known ReadLines::Find(std::string_view name, int64_t since, const std::vector<uint64_t>* wanted) const {
  const uint64_t digestOfName = GetDigestOfName(name);
  uint64_t numLines = 0;
  const auto isNeeded = [&](const PartHeader& part) {
    const bool isOfLog = part.log == digestOfName && part.readAt >= since;
    if (isOfLog) numLines += part.numLines;
    return isOfLog && numLines <= mostLinesOfLog;
  };
  std::vector<const WaitingPart*> newest;
  for (const WaitingPart& part : waiting) {
    if (isNeeded(part)) newest.push_back(&part);
  }
  std::vector<const StoredPart*> older;
  const std::vector<StoredPart>& all = GetStoredParts();
  for (auto part = all.rbegin(); part != all.rend(); ++part) {
    if (isNeeded(*part)) older.push_back(&*part);
  }

  // Most lines are no wanted ones, as their last bits tell.
  std::bitset<1 << 16> lastBits;
  DigestCounts those(wanted ? wanted->size() : 0);
  if (wanted) {
    those.Add(*wanted);
    for (uint64_t digest : *wanted) lastBits.set(digest % lastBits.size());
  }
  const auto isWanted = [&](uint64_t digest) { return lastBits[digest % lastBits.size()] && those.Has(digest); };

  Known known{DigestCounts(wanted ? wanted->size() : std::min(numLines, mostLinesOfLog)), numLines <= mostLinesOfLog};
  std::vector<uint64_t> found;
  const auto use = [&](std::span<const uint64_t> digests) {
    if (!wanted) return known.lines.Add(digests);
    found.clear();
    std::ranges::copy_if(digests, std::back_inserter(found), isWanted);
    known.lines.Add(found);
  };
  for (const WaitingPart* part : newest) use(part->digests);
  for (const StoredPart* part : older) ReadPart(*part, use);
  return known;
}

size_t ReadLines::CountInOtherLogs(const std::vector<uint64_t>& wanted) const {
  DigestCounts those(wanted.size());
  those.Add(wanted);
  size_t numKnown = 0;
  uint64_t numLines = 0;
  const std::vector<StoredPart>& all = GetStoredParts();
  for (auto part = all.rbegin(); part != all.rend() && numLines < mostLinesOfLog; ++part) {
    if (part->log == log) continue;
    numLines += part->numLines;
    ReadPart(*part, [&](std::span<const uint64_t> digests) {
      for (uint64_t digest : digests) numKnown += those.Take(digest);
    });
  }
  return numKnown;
}

void ReadLines::ForgetOldLines(const std::string& directory, unsigned permissions) {
  const bool areKnown = endOfStored > startSize;  // else it would take long to go through them
  if (!areKnown) return;
  constexpr int64_t longestMemory = 400 * 24 * 3600;
  const auto isOld = [now = time(nullptr)](const PartHeader& part) { return part.readAt < now - longestMemory; };
  uint64_t numLines = 0, numOld = 0;
  for (const StoredPart& part : GetStoredParts()) {
    numLines += part.numLines;
    if (isOld(part)) numOld += part.numLines;
  }
  if (numOld == 0 || numOld < numLines / 3) return;
  // A run that is killed now must not leave a file that seems to be the one before.
  if (size - numOld * sizeof(uint64_t) >= sizeBefore) return;
  FileReplacement copy(directory + fileName, permissions);
  copy.Write({reinterpret_cast<const char*>(&secret), startSize});
  for (const StoredPart& part : stored) {
    if (isOld(part)) continue;
    copy.Write({reinterpret_cast<const char*>(static_cast<const PartHeader*>(&part)), sizeof(PartHeader)});
    ReadPart(part, [&](std::span<const uint64_t> digests) {
      copy.Write({reinterpret_cast<const char*>(digests.data()), digests.size_bytes()});
    });
  }
  copy.Finish();
  Open(directory, GetFileSize(directory + fileName));
}
