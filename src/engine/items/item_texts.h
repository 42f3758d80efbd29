#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/mapped_file.h"

// The texts of a table of items, by their numbers. While one process adds texts, others may read the same files: they
// see each text that is complete. A writer that is killed leaves good files, with all texts that it had stored.
class ItemTexts {
 public:
  // Without a directory they live in memory only. Files that do not exist are made, or are empty when they are to be
  // read.
  ItemTexts(const std::string& directory, bool readOnly);

  // The highest number.
  uint32_t GetNumItems() const { return Word(header, 1); }
  // Where the text of an item is; 0 when it has none.
  uint32_t FindOffset(uint32_t itemnum);
  // The text at such a place, with a NUL at its end; empty when there is none. Good as long as this object.
  const char* GetText(uint32_t offset) { return offset < completeTexts ? pool->Data() + offset : GetNewText(offset); }
  // Whether the item has this text as it was stored, or nobody knows. Null: no text.
  bool IsAsStored(uint32_t itemnum, const char* text);
  // Whether so many bytes can be read at such a text, and one behind them.
  bool HasRoomFor(const char* text, size_t bytes) const {
    return static_cast<ptrdiff_t>(bytes) < pool->Data() + pool->Size() - text;
  }

  // Gives a text a number, in place of the one that had it. Returns where it is. The text has no NUL in it.
  uint32_t Store(uint32_t itemnum, std::string_view text);

  // See MappedFile.
  void ReleaseMemory() const {
    for (const auto* file : {&offsets, &pool}) (*file)->ReleaseMemory();
  }

  // For statistics.
  uint64_t GetFileSizes() const { return offsets->Size() + pool->Size(); }
  size_t GetNumOffsets() const { return offsets->Size() / sizeof(uint32_t); }
  uint64_t GetPoolSize() const { return pool->Size(); }
  uint32_t GetUsedPool() const { return Word(pool, 0); }

 private:
  static std::atomic_ref<uint32_t> Word(const std::optional<MappedFile>& file, size_t n) {
    return std::atomic_ref(file->Elements<uint32_t>()[n]);
  }
  void RepairSizes();
  const char* GetNewText(uint32_t offset);
  uint32_t AppendToPool(std::string_view text);
  void GrowOffsets(uint32_t itemnum);
  void OpenSums(bool readOnly);

  const std::string directory;
  std::optional<MappedFile> header;
  std::optional<MappedFile> offsets;
  std::optional<MappedFile> pool;
  std::optional<MappedFile> sums;  // null when there are none
  uint32_t completeTexts = 0;      // of the pool: texts that begin before this place can be read to their ends
};
