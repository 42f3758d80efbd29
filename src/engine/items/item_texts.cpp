#include "engine/items/item_texts.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "engine/items/text_hash.h"

// Four files, all of little-endian 32-bit words but for the texts:
//
//   header          12, the highest item number, 0
//   pool            its used size, then the texts, each with a NUL at its end
//   offsets_by_num  for each item number the place of its text in the pool; 0 or FFFFFFFF when it has none
//   sums_by_num     for each item number a sum of it and its text, which tells whether the disk has changed them; 0
//                   when there is none
//
// A new item is written in this order: its text, the pool's size, its offset, its sum, the highest number. So whoever
// reads the number finds the rest, also when the writer was killed in between.
static_assert(std::endian::native == std::endian::little);

namespace {

constexpr size_t headerSize = 12;
constexpr size_t firstOffsets = 1000;
constexpr size_t firstPoolSize = 10'000;
constexpr uint64_t largestPoolSize = 0xFFFFFFFE;
constexpr uint64_t largestPoolGrowth = 256 << 20;
constexpr uint32_t noOffset = 0xFFFFFFFF;

uint32_t SumUp(uint32_t itemnum, std::string_view text) {
  constexpr uint64_t seed = 0x5BD1'E995'9D1B'54A5, secondSeed = 0xC2B2'AE3D'27D4'EB4F;
  const uint32_t sum = HashText(text, {seed ^ itemnum, secondSeed});
  return sum == 0 ? 1 : sum;
}

}  // namespace

ItemTexts::ItemTexts(const std::string& directory, bool readOnly) : directory(directory) {
  bool isInMemory = directory.empty() || (readOnly && !FileExists(directory + "header"));
  MappedFile::Access access = readOnly && !isInMemory ? MappedFile::ReadOnly : MappedFile::ReadWrite;
  auto path = [&](const char* name) { return isInMemory ? std::string() : directory + name; };
  if (!isInMemory) {
    if (!readOnly) CreateParentDirectories(path("header"));
    // A new table gets its header last. Where there is one, the other files must not be made anew.
    for (const std::string& file : {path("pool"), path("offsets_by_num")}) {
      if (FileExists(path("header")) && (!FileExists(file) || GetFileSize(file) == 0))
        throw Error("$lang_messages.ERROR_ITEM_TABLE_DAMAGED", {directory});
    }
  }

  pool.emplace(path("pool"), access, firstPoolSize);
  offsets.emplace(path("offsets_by_num"), access, firstOffsets * sizeof(uint32_t));
  // Whoever reads a new table finds it when it is complete.
  constexpr std::string_view emptyHeader("\x0C\0\0\0\0\0\0\0\0\0\0\0", headerSize);
  if (!readOnly && !isInMemory && !FileExists(path("header"))) WriteTemporaryFile(emptyHeader, path("header"));
  header.emplace(path("header"), access, headerSize);
  const uint32_t highest = header->Size() < headerSize ? 0 : GetNumItems();
  if (highest >= GetNumOffsets()) offsets->FollowGrowth();  // another process has just added some
  if (header->Size() < headerSize || pool->Size() < sizeof(uint32_t) || highest >= GetNumOffsets() ||
      (!readOnly && GetUsedPool() > pool->Size()))
    throw Error("$lang_messages.ERROR_ITEM_TABLE_DAMAGED", {directory});
  if (access == MappedFile::ReadWrite) RepairSizes();
  // With zeros there, all texts would seem to be gone until somebody adds one.
  if (access == MappedFile::ReadOnly && Word(header, 0) == 0 && highest == 0)
    const ItemTexts repaired(directory, false);
  if (!isInMemory) OpenSums(readOnly);
}

// Older versions of the program add items without sums.
void ItemTexts::OpenSums(bool readOnly) {
  const std::string path = directory + "sums_by_num";
  if (readOnly) {
    if (FileExists(path)) sums.emplace(path, MappedFile::ReadOnly);
    return;
  }
  sums.emplace(path, MappedFile::ReadWrite, offsets->Size());
  if (sums->Size() < offsets->Size()) sums->Resize(offsets->Size());
  const uint32_t highest = GetNumItems();
  uint32_t last = highest;
  while (last > 0 && Word(sums, last) == 0) last--;
  for (uint32_t n = last + 1; n <= highest; n++) {
    if (const uint32_t offset = FindOffset(n)) Word(sums, n) = SumUp(n, GetText(offset));
  }
}

bool ItemTexts::IsAsStored(uint32_t itemnum, const char* text) {
  if (!sums) return true;
  if (itemnum >= sums->Size() / sizeof(uint32_t)) {
    sums->FollowGrowth();
    if (itemnum >= sums->Size() / sizeof(uint32_t)) return true;
  }
  const uint32_t sum = Word(sums, itemnum);
  return sum == 0 || (text && SumUp(itemnum, text) == sum);
}

// When the whole machine stopped, any page of the files may be an older one.
void ItemTexts::RepairSizes() {
  std::span<uint32_t> places = offsets->Elements<uint32_t>();
  uint32_t highest = GetNumItems();
  Word(header, 0) = headerSize;
  if (highest == 0) {
    for (uint32_t n = 1; n < places.size(); n++) {
      if (places[n] != 0 && places[n] != noOffset) highest = n;
    }
    Word(header, 1) = highest;
  }

  uint32_t lastOffset = highest > 0 && highest < places.size() && places[highest] != noOffset ? places[highest] : 3;
  if (Word(pool, 0) <= lastOffset) {
    uint64_t end = pool->Size();
    while (end > lastOffset && pool->Data()[end - 1] == 0) end--;
    Word(pool, 0) = static_cast<uint32_t>(end + 1);
  }
}

uint32_t ItemTexts::FindOffset(uint32_t itemnum) {
  if (itemnum > GetNumItems()) return 0;
  if (itemnum >= GetNumOffsets()) {
    offsets->FollowGrowth();
    if (itemnum >= GetNumOffsets()) return 0;
  }
  uint32_t offset = Word(offsets, itemnum);
  if (offset == 0 || offset == noOffset) return 0;
  if (offset >= pool->Size()) pool->FollowGrowth();
  return offset < pool->Size() ? offset : 0;
}

// Another process may have added texts.
const char* ItemTexts::GetNewText(uint32_t offset) {
  // In this order: the file was already long enough for what its used size says.
  const uint32_t used = GetUsedPool();
  pool->FollowGrowth();
  completeTexts = static_cast<uint32_t>(std::min<uint64_t>(used, pool->Size()));
  if (used <= pool->Size() && offset < used) return pool->Data() + offset;

  // The machine stopped before that size reached the disk. A NUL at the end of the file keeps texts from going beyond.
  const char* end = pool->Data() + pool->Size() - 1;
  if (*end != '\0') throw Error("$lang_messages.ERROR_ITEM_TABLE_DAMAGED", {directory});
  return offset < pool->Size() ? pool->Data() + offset : end;
}

uint32_t ItemTexts::Store(uint32_t itemnum, std::string_view text) {
  uint32_t offset = AppendToPool(text);
  GrowOffsets(itemnum);
  if (sums) Word(sums, itemnum) = 0;  // another text may have had the number
  Word(offsets, itemnum) = offset;
  if (sums) Word(sums, itemnum) = SumUp(itemnum, text);
  if (itemnum > GetNumItems()) Word(header, 1) = itemnum;
  return offset;
}

uint32_t ItemTexts::AppendToPool(std::string_view text) {
  uint32_t start = Word(pool, 0);
  uint64_t end = start + text.size() + 1;
  if (end > largestPoolSize) throw Error("$lang_messages.ERROR_ITEM_TABLE_FULL", {directory});
  if (end >= pool->Size()) pool->Resize(end + std::min(end, largestPoolGrowth));
  memcpy(pool->Data() + start, text.data(), text.size());
  pool->Data()[end - 1] = '\0';
  Word(pool, 0) = completeTexts = static_cast<uint32_t>(end);
  return start;
}

void ItemTexts::GrowOffsets(uint32_t itemnum) {
  size_t oldSize = GetNumOffsets();
  if (itemnum + size_t{1} < oldSize) return;
  offsets->Resize((itemnum + size_t{1}) * 2 * sizeof(uint32_t));
  std::ranges::fill(offsets->Elements<uint32_t>().subspan(oldSize), noOffset);
  if (sums) sums->Resize(offsets->Size());
}
