/*
 * Remembers log lines as 64-bit digests, so that a log that is read again can be compared with
 * what is known. LineDigests makes the digests, StartLog and Add collect them in waiting parts,
 * and Store writes these to the file, each behind a header with log, time and number of lines.
 * GetStoredParts reads the headers only; Find and FindOutput then count the digests of the fitting
 * parts in a DigestCounts, where Take marks those that come again. Open drops all state, so it
 * comes before the rest, and StartLog before Add.
 */
#include "logs/sources/read_lines.h"

#include <fcntl.h>

#include <algorithm>
#include <array>
#include <bit>
#include <bitset>
#include <cstddef>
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

// By character.
constexpr std::array<bool, 256> mayBeInAddress = [] {
  std::array<bool, 256> known = {};
  for (uint8_t c : std::string_view("0123456789abcdefABCDEFxX.:*")) known[c] = true;
  return known;
}();

// Also one that was made anonymous: "192.0.2.x", "-".
bool IsAddress(std::string_view word) {
  if (word == "-") return true;
  size_t dots = 0;
  for (uint8_t c : word) {
    if (!mayBeInAddress[c]) return false;
    dots += c == '.';
  }
  return dots == 3 || Contains(word, "::") || std::ranges::count(word, ':') == 7;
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
  // Not a default view: Read subtracts line.data() from the result, so even an empty one must
  // point into the line.
  return line.substr(0, 0);
}

}  // namespace

// "#Fields: date time", but not "#0 /srv/shop.php(12): run()" in a stack trace.
static bool IsHeader(std::string_view line) {
  return line.starts_with('#') && !(line.size() > 1 && IsDigit(line[1]));
}

// A line without a time takes the digest of the last line with one into its seed, so the same text
// below another entry gets another digest. Lines before the first time, and headers without one,
// give none.
std::optional<uint64_t> LineDigests::Read(std::string_view line) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  time = times.Find(line);
  if (!time && (entry == 0 || IsHeader(line))) return {};
  // Addresses may be made anonymous later.
  const std::string_view address = FindAddress(line);
  // In "shop - GET" the address is "-" and start is 5: "shop " goes into the seed and " GET" is
  // hashed, so the digest does not depend on the address.
  const auto start = static_cast<size_t>(address.data() - line.data());
  HashSeeds seeds = secret;
  seeds[0] += time ? Hash(time.day, secret) + Hash(time.clock, secret) : entry;
  if (start > 0) seeds[0] += Hash(line.substr(0, start), secret);
  const uint64_t digest = Hash(line.substr(start + address.size()), seeds);
  if (time) entry = digest;
  return digest;
}

// Lines without a year look the same a year later, so only what is at most 300 days older than the
// log may count as known. 0 sets no limit: where the lines have years, where that cannot be told,
// or where written is 0.
int64_t FindEarliestKnown(std::string_view beginning, int64_t written) {
  constexpr int64_t nearlyAYear = 300 * 24 * 3600;
  return written == 0 || HaveYears(beginning).value_or(true) ? 0 : written - nearlyAYear;
}

// Lines without a year in an old copy belong to the time when it was written, not to today; a time
// in the future is cut to now.
int64_t GetTimeOfLines(std::string_view beginning, int64_t written) {
  const int64_t now = time(nullptr);
  return written == 0 || HaveYears(beginning).value_or(true) ? now : std::min(now, written);
}

// About a third of the slots stays free, as Find ends only at a match or a free slot: 1,000,000
// digests ask for 1,500,000 slots and get 2,097,152, unless lastBits needs more. With at least
// lastBits + 1 slots, the bits that a slot does not keep of its digest still choose where the
// search begins.
DigestCounts::DigestCounts(uint64_t mostDigests) : slots(std::bit_ceil(std::max(mostDigests * 3 / 2, lastBits + 1))) {}

// Gives the slot of the digest, or the free one, 0, where Add would put it. The last bits are not
// compared, as the slot uses them for its own count.
const uint64_t& DigestCounts::Find(uint64_t digest) const {
  const size_t mask = slots.size() - 1;
  size_t slot = digest & mask;
  while (slots[slot] != 0 && ((slots[slot] ^ digest) & ~lastBits) != 0) slot = (slot + 1) & mask;
  return slots[slot];
}

void DigestCounts::Add(std::span<const uint64_t> digests) {
  constexpr size_t ahead = 16;  // lines whose slots are fetched from memory before they are needed
  for (size_t i = 0; i < digests.size(); i++) {
    if (i + ahead < digests.size()) __builtin_prefetch(&slots[digests[i + ahead] & (slots.size() - 1)]);
    auto& slot = const_cast<uint64_t&>(Find(digests[i]));
    if (slot == 0) slot = digests[i] & ~lastBits;
    if ((slot & countMask) < countMask) slot++;
  }
}

// Uses up one of the counted lines; false when none is left. The mark stays when the count reaches
// 0, so the line still differs from one that was never taken.
bool DigestCounts::Take(uint64_t digest) {
  auto& slot = const_cast<uint64_t&>(Find(digest));
  if ((slot & countMask) == 0) return false;
  slot = (slot - 1) | takenMark;
  numTaken++;
  return true;
}

// The digest alone decides which lines are kept, so equal lines stay or go together. At 32,768
// lines share doubles, say from 4 to 8: what 4 left out, 8 leaves out too, so the sample is as if
// share had been 8 from the beginning.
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
  // The file may be longer than itsSize: what is behind that is ignored, and Store writes over it.
  // With a shorter one the object stays without a file, and Store makes a new one.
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
  logsOfRun.insert(log);
}

// A header has one log and one time for all its lines, so a change of either begins a new part.
// numLines must match the digests, as GetStoredParts finds the next header by it.
void ReadLines::Add(uint64_t digest) {
  const bool goesOn = !waiting.empty() && waiting.back().log == log && waiting.back().readAt == readAt &&
                      waiting.back().numLines < mostLinesOfPart;
  if (!goesOn) {
    waiting.push_back({{log, readAt, 0}, {}});
    logs.insert(log);
  }
  waiting.back().digests.push_back(digest);
  waiting.back().numLines++;
}

void ReadLines::Store(const std::string& directory, unsigned permissions) {
  if (waiting.empty() && renewed.empty() && file.IsOpen()) return;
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
    // The new parts do not go into stored here: as size has grown, the next GetStoredParts reads
    // their headers from the file.
    size += sizeof(PartHeader) + length;
  }
  for (size_t part : renewed) {  // whether these count or not, no line is lost
    const StoredPart& known = stored[part];
    fseeko(stream, static_cast<off_t>(known.place - sizeof(PartHeader) + offsetof(PartHeader, readAt)), SEEK_SET);
    WriteBytes(stream, &known.readAt, sizeof(known.readAt));
  }
  stream.Close();
  renewed.clear();
  waiting.clear();
}

// Those of the file are read when somebody asks for them: most updates need none.
const std::vector<ReadLines::StoredPart>& ReadLines::GetStoredParts() const {
  std::string block;
  uint64_t blockStart = 0;
  while (endOfStored < size) {
    constexpr uint64_t blockSize = 4 << 10;  // small parts are many
    if (endOfStored + sizeof(PartHeader) > blockStart + block.size()) {
      blockStart = endOfStored;
      block.resize(std::min(blockSize, size - blockStart));
      if (!ReadAt(file.Get(), blockStart, block.data(), block.size())) break;
    }
    if (block.size() < sizeof(PartHeader)) break;  // damaged, as below
    StoredPart part{};
    memcpy(static_cast<PartHeader*>(&part), block.data() + (endOfStored - blockStart), sizeof(PartHeader));
    part.place = endOfStored + sizeof(PartHeader);
    // The division keeps a huge numLines in a damaged header from overflowing, as a product could.
    // The header lies within size, so the difference cannot wrap.
    if (part.numLines > (size - part.place) / sizeof(uint64_t)) break;
    endOfStored = part.place + part.numLines * sizeof(uint64_t);
    stored.push_back(part);
    logs.insert(part.log);
  }
  return stored;
}

bool ReadLines::Has(std::string_view name) const {
  GetStoredParts();
  return logs.contains(GetDigestOfName(name));
}

// use gets at most 131,072 digests at a time: 300,000 come as 131,072, 131,072 and 37,856. A
// failed read ends the part without an error.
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

std::vector<const ReadLines::WaitingPart*> ReadLines::FindWaitingParts(uint64_t digestOfName, int64_t since) const {
  std::vector<const WaitingPart*> parts;
  for (const WaitingPart& part : waiting) {
    if (part.log == digestOfName && part.GetTime() >= since) parts.push_back(&part);
  }
  return parts;
}

// Goes from the newest stored part to the oldest. numLines also grows by parts that are left out,
// so behind the first one that goes past mostLinesOfLog even a small part is not taken. Waiting
// parts count in any case.
ReadLines::Known ReadLines::Find(std::string_view name, int64_t since, const std::vector<uint64_t>* wanted) const {
  const uint64_t digestOfName = GetDigestOfName(name);
  const std::vector<const WaitingPart*> newest = FindWaitingParts(digestOfName, since);
  uint64_t numLines = 0;
  for (const WaitingPart* part : newest) numLines += part->numLines;
  std::vector<const StoredPart*> older;
  const std::vector<StoredPart>& all = GetStoredParts();
  for (auto part = all.rbegin(); part != all.rend(); ++part) {
    if (part->log != digestOfName || part->GetTime() < since) continue;
    numLines += part->numLines;
    if (numLines <= mostLinesOfLog) older.push_back(&*part);
  }
  Known known = Count(newest, older, wanted);
  known.areAll = numLines <= mostLinesOfLog;
  return known;
}

ReadLines::Known ReadLines::Count(const std::vector<const WaitingPart*>& newest,
                                  const std::vector<const StoredPart*>& older,
                                  const std::vector<uint64_t>* wanted) const {
  // Most lines are no wanted ones, as their last bits tell.
  std::bitset<1 << 16> lastBits;
  DigestCounts those(wanted ? wanted->size() : 0);
  if (wanted) {
    those.Add(*wanted);
    for (uint64_t digest : *wanted) lastBits.set(digest % lastBits.size());
  }
  // The bit is tested first: 1,000 wanted lines set at most 1,000 of the 65,536 bits, so about 98
  // percent of the other lines need no search in the table.
  const auto isWanted = [&](uint64_t digest) { return lastBits[digest % lastBits.size()] && those.Has(digest); };

  uint64_t numLines = 0;
  for (const WaitingPart* part : newest) numLines += part->numLines;
  for (const StoredPart* part : older) numLines += part->numLines;
  Known known{DigestCounts(wanted ? wanted->size() : numLines)};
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

std::shared_ptr<ReadLines::Known> ReadLines::FindOutput(std::string_view name, bool haveYears,
                                                        const std::vector<uint64_t>* wanted) {
  const uint64_t digestOfName = GetDigestOfName(name);
  output = {};
  output.now = readAt;
  GetStoredParts();
  for (size_t part = stored.size(); part-- > 0;) {
    if (stored[part].log != digestOfName) continue;
    // Indices, not pointers: stored may move when it grows while output is still in use.
    output.parts.push_back(part);
    output.last = std::max(output.last, stored[part].GetTime());
  }
  // Earlier versions did not know when a line came last: it may have been the last time.
  const auto getTime = [&](size_t part) { return stored[part].IsOutput() ? stored[part].GetTime() : output.last; };
  std::ranges::stable_sort(output.parts, std::greater(), getTime);

  // A server may be silent for some days. What has not come for longer will hardly come again: a part of it has to do.
  constexpr int64_t day = 24 * 3600, week = 7 * day, month = 31 * day, nearlyAYear = 300 * day;
  constexpr uint64_t mostAfterWeek = 4 << 20;
  // With the last output on day 100, lines with years are looked for back to day 69, others back
  // to day 93 but not beyond 300 days before now.
  const int64_t since =
      haveYears ? output.last - month : std::max<int64_t>(output.last - week, time(nullptr) - nearlyAYear);
  std::vector<const StoredPart*> parts;
  uint64_t numLines = 0;
  bool areAll = true;
  for (size_t part : output.parts) {
    const int64_t time = getTime(part);
    numLines += stored[part].numLines;
    // Parts come newest first, so the first one past its limit ends the search. Once they are more
    // than a week older than the last output, the limit for all lines together is 4,194,304.
    // areAll turns false only when lines of the last output itself are left out.
    const bool isTooMuch = numLines > (time < output.last - week ? mostAfterWeek : mostLinesOfLog);
    if (isTooMuch && time == output.last) areAll = false;
    if (isTooMuch || time < since) break;
    parts.push_back(&stored[part]);
  }
  output.numKnownParts = parts.size();
  output.known = std::make_shared<Known>(Count(FindWaitingParts(digestOfName, 0), parts, wanted));
  output.known->areAll = areAll;
  return output.known;
}

void ReadLines::SetTimeOfOutput(size_t part, int64_t time) {
  stored[part].readAt = time | outputMark;
  renewed.insert(part);
}

void ReadLines::RenewLastOutput() {
  for (size_t part : output.parts) {
    if (!stored[part].IsOutput() || stored[part].GetTime() == output.last) SetTimeOfOutput(part, output.now);
  }
  output = {};
}

// A part has one time, so a single taken line renews all of it. If no more lines were taken since
// the last call, nothing is read.
void ReadLines::NoteOutput() {
  if (!output.known || output.known->lines.GetNumTaken() == output.numNoted) return;
  output.numNoted = output.known->lines.GetNumTaken();
  for (size_t i = 0; i < output.numKnownParts; i++) {
    const StoredPart& part = stored[output.parts[i]];
    bool hasComeAgain = false;
    const auto look = [&](std::span<const uint64_t> digests) {
      hasComeAgain = hasComeAgain || std::ranges::any_of(digests, [&](uint64_t digest) {
                       return output.known->lines.WasTaken(digest);
                     });
    };
    if (part.readAt != output.now) ReadPart(part, look);
    if (hasComeAgain) SetTimeOfOutput(output.parts[i], output.now);
  }
}

void ReadLines::EndOutput(bool isComplete) {
  NoteOutput();
  for (size_t part : output.parts) {
    // Without the mark a part counts as of the last output. After a complete output, one that did
    // not come again gets the mark with its old time, so that it can age.
    if (isComplete && !stored[part].IsOutput()) SetTimeOfOutput(part, stored[part].readAt);
  }
  output = {};
}

// Goes through the parts from before this run in the order of the file. Of the lines A, B, C, D
// with B and D taken, C is lost; A, older than the first one found again, counts only with
// evenOldest.
bool ReadLines::HasLostLines(const DigestCounts& lines, bool evenOldest) const {
  bool hasOlder = evenOldest, isLost = false;
  for (const StoredPart& part : GetStoredParts()) {
    if (part.log != log || part.place > sizeBefore) continue;
    ReadPart(part, [&](std::span<const uint64_t> digests) {
      for (uint64_t digest : digests) {
        const bool wasTaken = lines.WasTaken(digest);
        hasOlder |= wasTaken;
        isLost |= hasOlder && !wasTaken;
      }
    });
  }
  return isLost;
}

size_t ReadLines::CountInOtherLogs(const std::vector<uint64_t>& wanted) const {
  DigestCounts those(wanted.size());
  those.Add(wanted);
  size_t numKnown = 0;
  uint64_t numLines = 0;
  const std::vector<StoredPart>& all = GetStoredParts();
  for (auto part = all.rbegin(); part != all.rend() && numLines < mostLinesOfLog; ++part) {
    if (logsOfRun.contains(part->log)) continue;
    numLines += part->numLines;
    ReadPart(*part, [&](std::span<const uint64_t> digests) {
      // Take uses up a wanted line: one that is wanted twice and known five times counts as 2.
      for (uint64_t digest : digests) numKnown += those.Take(digest);
    });
  }
  return numKnown;
}

// Belongs after Store, as Open at the end drops the waiting parts; it also forgets the current
// log, so StartLog is needed before the next Add.
void ReadLines::ForgetOldLines(const std::string& directory, unsigned permissions) {
  const bool areKnown = endOfStored > startSize;  // else it would take long to go through them
  if (!areKnown || output.known) return;
  constexpr int64_t longestMemory = 400 * 24 * 3600;
  const auto isOld = [now = time(nullptr)](const PartHeader& part) { return part.GetTime() < now - longestMemory; };
  uint64_t numLines = 0, numOld = 0;
  for (const StoredPart& part : GetStoredParts()) {
    numLines += part.numLines;
    if (isOld(part)) numOld += part.numLines;
  }
  // Copying the file has to pay off: of 900 lines, 299 old ones stay and 300 go.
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
