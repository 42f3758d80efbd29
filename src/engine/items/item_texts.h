#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/mapped_file.h"

// The texts of a table of items, by their numbers. While one process adds texts, others may read the same files: they
// see each text that is complete. A writer that is killed leaves good files, with all texts that it had stored.
//
// Where a text is, its place, counts units of the file: 8 bytes, so that there is room for 32 GB. Files of former
// versions go on with units of one byte.
class ItemTexts {
 public:
  // Without a directory they live in memory only. Files that do not exist are made, or are empty when they are to be
  // read.
  ItemTexts(const std::string& directory, bool readOnly);

  // The highest number.
  uint32_t GetNumItems() const { return std::max<uint32_t>(Word(header, 1), itemsAtStart); }
  // Where the text of an item is; 0 when it has none.
  uint32_t FindPlace(uint32_t itemnum) { return itemnum > GetNumItems() ? 0 : FindPlaceOfAny(itemnum); }
  // The text at such a place, with a NUL at its end; empty when there is none. Good as long as this object.
  const char* GetText(uint32_t place) { return place < completeTexts ? TextAt(place) : GetNewText(place); }
  // Whether the item has this text as it was stored, or nobody knows. Null: no text.
  bool IsAsStored(uint32_t itemnum, const char* text);
  // Whether so many bytes can be read at such a text, and one behind them.
  bool HasRoomFor(const char* text, size_t bytes) const {
    return static_cast<ptrdiff_t>(bytes) < texts->Data() + texts->Size() - text;
  }

  // Gives a text a number, in place of the one that had it. Returns where it is. The text has no NUL in it.
  uint32_t Store(uint32_t itemnum, std::string_view text);

  // See MappedFile.
  void ReleaseMemory() const {
    for (const auto* file : {&offsets, &texts}) (*file)->ReleaseMemory();
  }

  // For statistics.
  uint64_t GetFileSizes() const { return offsets->Size() + texts->Size(); }
  size_t GetNumOffsets() const { return offsets->Size() / sizeof(uint32_t); }
  uint64_t GetSizeOfTexts() const { return texts->Size(); }
  uint64_t GetUsedSizeOfTexts() const { return GetPosition(GetUsedPlaces()); }
  uint64_t GetPosition(uint32_t place) const { return uint64_t{place} << unitBits; }

 private:
  static std::atomic_ref<uint32_t> Word(const std::optional<MappedFile>& file, size_t n) {
    return std::atomic_ref(file->Elements<uint32_t>()[n]);
  }
  uint32_t GetUsedPlaces() const { return Word(texts, 0); }
  uint64_t CountPlaces() const { return texts->Size() >> unitBits; }
  uint64_t CountPlacesFor(uint64_t bytes) const { return (bytes + (1 << unitBits) - 1) >> unitBits; }
  const char* TextAt(uint32_t place) const { return texts->Data() + GetPosition(place); }
  uint32_t FindPlaceOfAny(uint32_t itemnum);
  const char* GetNewText(uint32_t place);
  uint32_t AppendText(std::string_view text);
  void GrowOffsets(uint32_t itemnum);
  [[noreturn]] void RaiseFull() const;

  void RepairSizes();
  void OpenSums(bool readOnly);
  void FindItemsBehindHighest();
  void AddMissingSums();

  const std::string directory;
  const int unitBits;  // a unit of the texts has two to the power of this bytes
  std::optional<MappedFile> header;
  std::optional<MappedFile> offsets;
  std::optional<MappedFile> texts;
  std::optional<MappedFile> sums;  // null when there are none
  uint32_t completeTexts = 0;      // texts that begin before this place can be read to their ends
  uint32_t itemsAtStart = 0;       // also when the header says less
};
