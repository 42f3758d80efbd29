#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors.h"

// The disk has changed bytes of a file that can be made anew from others.
struct DamagedFile : Error {
  using Error::Error;
};

// Notices bytes of a file that the disk has changed. Whoever makes the file longer leaves sums over what he adds, in a
// file beside it; whoever reads it compares them, once in a process. Without that file all bytes are taken as they are.
//
// Any number of threads may call IsWhole, while another process makes the file longer. The sums never keep anybody from
// writing: with a full disk there are none.
class FileSums {
 public:
  // For an open file, which stays open as long as this object lives. The first `start` bytes have no sums.
  FileSums(const std::string& path, int descriptor, uint64_t start = 0);

  // Up to here bytes are compared: behind it somebody may be writing. At first that is nowhere.
  void SetEnd(uint64_t newEnd);
  // Whether these bytes are as they were written, or nobody knows.
  bool IsWhole(uint64_t first, uint64_t last) const {
    const uint64_t endOfBlocks = (std::min(last, end) + blockSize - 1) / blockSize;
    const uint64_t firstBlock = first / blockSize, alreadyWhole = wholeBlocks.load(std::memory_order_relaxed);
    for (uint64_t block = std::max(firstBlock, alreadyWhole); block < endOfBlocks; block++) {
      if (!isBlockWhole[block].load(std::memory_order_relaxed) && !Compare(block)) return false;
    }
    if (firstBlock <= alreadyWhole && alreadyWhole < endOfBlocks)
      wholeBlocks.store(endOfBlocks, std::memory_order_relaxed);
    return true;
  }

  // For the writer. Call it when the file has got longer. Its last bytes are not read where they are at hand.
  void Extend(uint64_t newEnd, std::string_view lastBytes = {});
  // Before the file gets shorter. False when bytes that stay are not as they were written.
  bool Cut(uint64_t size);
  // Before bytes change where they are, or another file takes the place of this one.
  void Forget();
  static void Delete(const std::string& path);

  static uint64_t SumUp(std::string_view bytes);

 private:
  static constexpr uint64_t blockSize = 64 << 10;

  // Bytes from the end of the piece before it up to this end. No piece goes beyond the end of a block.
  struct Piece {
    uint64_t end;
    uint64_t sum;
    bool operator==(const Piece&) const = default;
  };
  using Pieces = std::vector<Piece>;  // the first one only says where the next begins
  struct KnownFile;

  static std::shared_ptr<KnownFile> FindKnownFile(int descriptor);
  static Pieces ReadPieces(const std::string& sumsPath);
  void ReadSums() const;
  bool Compare(uint64_t block) const;
  Pieces FindWrongPieces(uint64_t block) const;
  bool IsRight(const Pieces& pieces) const;
  bool IsReplaced() const;
  bool Write(const Pieces& added, size_t place) const;

  const std::string path;
  const std::string sumsPath;
  const int descriptor;
  const uint64_t start;
  uint64_t end = 0;
  bool canWrite = true;  // not when the disk is full
  const std::shared_ptr<KnownFile> known;
  mutable std::vector<std::atomic<bool>> isBlockWhole;  // up to the end
  mutable std::atomic<uint64_t> wholeBlocks = 0;  // so many from the first on, at least: readers ask for all often
};
