#include "engine/items/file_sums.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <mutex>

#include "base/descriptor.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "engine/items/compared_blocks.h"
#include "engine/items/text_hash.h"

// <name>.sums, all of little-endian 64-bit integers:
//
//   where the first piece begins; 0
//   for each piece: its end, its sum
//
// Bytes are written before their sums, and sums are cut off before their bytes. So a writer that is killed leaves bytes
// without sums, which the next one adds, but none with wrong ones.

uint64_t FileSums::SumUp(std::string_view bytes) {
  constexpr HashSeeds seeds = {0x8D1F'62C4'E7A9'3B55, 0x3C79'AC49'2BA7'B653};
  return HashText64(bytes, std::array<HashSeeds, 1>{seeds})[0];
}

// What this process knows of a file, for all who have it open.
struct FileSums::KnownFile {
  explicit KnownFile(uint64_t number) : comparedElsewhere(number) {}

  std::mutex mutex;
  std::string identity;  // of the sums, when they were read or written
  Pieces pieces;
  std::vector<uint64_t> wholeBytes;  // of each block: so many from its beginning were compared, or written here
  const ComparedBlocks comparedElsewhere;

  void SetWhole(uint64_t first, uint64_t last) {
    wholeBytes.resize(std::max(wholeBytes.size(), (last - 1) / blockSize + 1));
    for (uint64_t block = first / blockSize; block * blockSize < last; block++) {
      const uint64_t start = block * blockSize;
      const bool isWholeBefore = start + wholeBytes[block] >= first;
      if (isWholeBefore) wholeBytes[block] = std::max(wholeBytes[block], std::min(last - start, blockSize));
    }
  }
  // From this byte on nothing has been compared.
  void ForgetFrom(uint64_t first) {
    const uint64_t block = first / blockSize;
    if (block >= wholeBytes.size()) return;
    wholeBytes.resize(block + 1);
    wholeBytes[block] = std::min(wholeBytes[block], first % blockSize);
  }
};

FileSums::FileSums(const std::string& path, int descriptor, uint64_t start)
    : path(path), sumsPath(path + ".sums"), descriptor(descriptor), start(start), known(FindKnownFile(descriptor)) {
  std::lock_guard lock(known->mutex);
  if (known->identity != GetFileIdentity({sumsPath})) ReadSums();
}

std::shared_ptr<FileSums::KnownFile> FileSums::FindKnownFile(int descriptor) {
  static std::mutex mutex;
  static std::map<uint64_t, std::shared_ptr<KnownFile>> files;
  constexpr size_t mostFiles = 10'000;
  const uint64_t number = GetFileNumber(descriptor);
  if (number == 0) return std::make_shared<KnownFile>(number);
  std::lock_guard lock(mutex);
  if (files.size() > mostFiles) files.clear();
  std::shared_ptr<KnownFile>& file = files[number];
  if (!file) file = std::make_shared<KnownFile>(number);
  return file;
}

// Up to where they make sense: a full disk or a power failure may have left anything.
FileSums::Pieces FileSums::ReadPieces(const std::string& sumsPath) {
  const std::string bytes = ReadFileIfExists(sumsPath).value_or("");
  static_assert(sizeof(Piece) == 16);
  Pieces pieces(bytes.size() / sizeof(Piece));
  if (!pieces.empty()) memcpy(pieces.data(), bytes.data(), pieces.size() * sizeof(Piece));
  const auto isSenseless = [](const Piece& before, const Piece& piece) {
    return piece.end <= before.end || (piece.end - 1) / blockSize != before.end / blockSize;
  };
  const auto last = std::ranges::adjacent_find(pieces, isSenseless);
  if (last != pieces.end()) pieces.erase(last + 1, pieces.end());
  return pieces;
}

// With the mutex of the file. What was compared with the same sums before need not be compared again.
void FileSums::ReadSums() const {
  known->identity = GetFileIdentity({sumsPath});
  Pieces pieces = ReadPieces(sumsPath);
  const auto firstNew = std::ranges::mismatch(known->pieces, pieces).in1;
  known->ForgetFrom(firstNew == known->pieces.begin() ? 0 : std::prev(firstNew)->end);
  known->pieces = std::move(pieces);
}

bool FileSums::IsReplaced() const {
  struct stat own {};
  struct stat current {};
  return fstat(descriptor, &own) != 0 || stat(path.c_str(), &current) != 0 || own.st_ino != current.st_ino ||
         own.st_dev != current.st_dev;
}

void FileSums::SetEnd(uint64_t newEnd) {
  end = newEnd;
  isBlockWhole = std::vector<std::atomic<bool>>(end / blockSize + 1);
  wholeBlocks = 0;
}

bool FileSums::Compare(uint64_t block) const {
  Pieces before;
  for (Pieces wrong; !(wrong = FindWrongPieces(block)).empty(); before = std::move(wrong)) {
    if (wrong == before) return IsReplaced();  // then the sums are those of another file
    std::lock_guard lock(known->mutex);
    ReadSums();  // a writer may have changed them
  }
  isBlockWhole[block].store(true, std::memory_order_relaxed);
  return true;
}

// Nothing when the block is whole. With the piece before them.
FileSums::Pieces FileSums::FindWrongPieces(uint64_t block) const {
  const uint64_t first = block * blockSize, last = std::min(end, first + blockSize);
  Pieces pieces;
  {
    std::lock_guard lock(known->mutex);
    if (block < known->wholeBytes.size() && first + known->wholeBytes[block] >= last) return {};
    const auto behind = std::ranges::upper_bound(known->pieces, last, {}, &Piece::end);
    auto begin = std::ranges::upper_bound(known->pieces.begin(), behind, first, {}, &Piece::end);
    if (begin != known->pieces.begin()) --begin;
    pieces.assign(begin, behind);
  }
  const uint64_t sum = SumUp({reinterpret_cast<const char*>(pieces.data()), pieces.size() * sizeof(Piece)});
  if (!known->comparedElsewhere.Contains(block, sum)) {
    if (!IsRight(pieces)) return pieces;
    known->comparedElsewhere.Add(block, sum);
  }
  std::lock_guard lock(known->mutex);
  known->SetWhole(first, last);
  return {};
}

bool FileSums::IsRight(const Pieces& pieces) const {
  if (pieces.size() < 2) return true;
  char bytes[blockSize];
  const uint64_t first = pieces[0].end;
  if (!ReadAt(descriptor, first, bytes, pieces.back().end - first)) return false;
  for (size_t i = 1; i < pieces.size(); i++) {
    const uint64_t begin = pieces[i - 1].end;
    if (SumUp({bytes + (begin - first), pieces[i].end - begin}) != pieces[i].sum) return false;
  }
  return true;
}

// --- Writing

void FileSums::Extend(uint64_t newEnd, std::string_view lastBytes) {
  std::unique_lock lock(known->mutex);
  const size_t place = known->pieces.size();
  const uint64_t oldEnd = place == 0 ? start : known->pieces.back().end;
  lock.unlock();
  if (newEnd <= oldEnd || !canWrite) return;

  Pieces added;
  if (place == 0) added.push_back({start, 0});
  char buffer[blockSize];
  for (uint64_t begin = oldEnd; begin < newEnd; begin = added.back().end) {
    const uint64_t pieceEnd = std::min(newEnd, (begin / blockSize + 1) * blockSize);
    const char* bytes = buffer;
    if (newEnd - begin <= lastBytes.size()) {
      bytes = lastBytes.end() - (newEnd - begin);
    } else {
      canWrite = canWrite && ReadAt(descriptor, begin, buffer, pieceEnd - begin);
    }
    added.push_back({pieceEnd, SumUp({bytes, pieceEnd - begin})});
  }

  lock.lock();
  canWrite = canWrite && Write(added, place);
  known->pieces.insert(known->pieces.end(), added.begin(), added.end());
  known->SetWhole(oldEnd, newEnd);
  known->identity = GetFileIdentity({sumsPath});
  lock.unlock();
  if (!canWrite) Forget();
}

bool FileSums::Write(const Pieces& added, size_t place) const {
  const Descriptor file(open(sumsPath.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666));
  const size_t size = added.size() * sizeof(Piece);
  const auto position = static_cast<off_t>(place * sizeof(Piece));
  // Cutting off nothing takes as long as writing.
  return file.IsOpen() && (lseek(file.Get(), 0, SEEK_END) == position || ftruncate(file.Get(), position) == 0) &&
         pwrite(file.Get(), added.data(), size, position) == static_cast<ssize_t>(size);
}

bool FileSums::Cut(uint64_t size) {
  std::unique_lock lock(known->mutex);
  Pieces& pieces = known->pieces;
  const auto firstCut = std::ranges::upper_bound(pieces, size, {}, &Piece::end);
  if (firstCut == pieces.end()) return true;
  if (firstCut == pieces.begin()) {
    lock.unlock();
    Forget();
    return true;
  }
  // The part of a piece that stays gets a sum of its own with the next bytes.
  const Piece& last = *std::prev(firstCut);
  struct stat info {};
  const bool isThere = fstat(descriptor, &info) == 0 && static_cast<uint64_t>(info.st_size) >= firstCut->end;
  if (last.end < size && isThere && !IsRight({last, *firstCut})) return false;
  const auto kept = static_cast<off_t>((firstCut - pieces.begin()) * sizeof(Piece));
  if (truncate(sumsPath.c_str(), kept) != 0) canWrite = false;
  pieces.erase(firstCut, pieces.end());
  known->ForgetFrom(size);
  known->identity = GetFileIdentity({sumsPath});
  return true;
}

void FileSums::Forget() {
  std::lock_guard lock(known->mutex);
  if (known->pieces.empty()) return;
  Delete(path);
  known->pieces.clear();
  known->wholeBytes.clear();
  known->identity = GetFileIdentity({sumsPath});
}

void FileSums::Delete(const std::string& path) {
  DeleteFileRetry(path + ".sums");
}
