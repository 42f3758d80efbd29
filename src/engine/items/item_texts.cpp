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
//   texts           its used size; 0; then the texts, each with a NUL at its end, and as many bytes behind it that the
//                   next one begins at a multiple of 8. Sizes and places of texts count these 8 bytes.
//   offsets_by_num  for each item number the place of its text; 0 or FFFFFFFF when it has none
//   sums_by_num     for each item number a sum of it and its text, which tells whether the disk has changed them; 0
//                   when there is none
//
// A new item is written in this order: its text, the used size, its place, its sum, the highest number. So whoever
// reads the number finds the rest, also when the writer was killed in between.
//
// Former versions had "pool" in place of "texts": its used size, then texts without bytes between them. Its places
// count single bytes. These files go on as they are until the database is built anew.
static_assert(std::endian::native == std::endian::little);

namespace {

constexpr size_t headerSize = 12;
constexpr size_t firstOffsets = 1000;
constexpr size_t firstSizeOfTexts = 10'000;
constexpr uint64_t largestPlace = 0xFFFFFFFE;
constexpr uint64_t largestGrowth = 256 << 20;
constexpr uint32_t noPlace = 0xFFFFFFFF;
constexpr const char* formerName = "pool";

uint32_t SumUp(uint32_t itemnum, std::string_view text) {
  constexpr uint64_t seed = 0x5BD1'E995'9D1B'54A5, secondSeed = 0xC2B2'AE3D'27D4'EB4F;
  const uint32_t sum = HashText(text, {seed ^ itemnum, secondSeed});
  return sum == 0 ? 1 : sum;
}

}  // namespace

ItemTexts::ItemTexts(const std::string& directory, bool readOnly)
    : directory(directory), unitBits(!directory.empty() && FileExists(directory + formerName) ? 0 : 3) {
  bool isInMemory = directory.empty() || (readOnly && !FileExists(directory + "header"));
  MappedFile::Access access = readOnly && !isInMemory ? MappedFile::ReadOnly : MappedFile::ReadWrite;
  const char* textsName = unitBits == 0 ? formerName : "texts";
  auto path = [&](const char* name) { return isInMemory ? std::string() : directory + name; };
  if (!isInMemory) {
    if (!readOnly) CreateParentDirectories(path("header"));
    // A new table gets its header last. Where there is one, the other files must not be made anew.
    for (const std::string& file : {path(textsName), path("offsets_by_num")}) {
      if (FileExists(path("header")) && (!FileExists(file) || GetFileSize(file) == 0))
        throw Error("$lang_messages.ERROR_ITEM_TABLE_DAMAGED", {directory});
    }
  }

  texts.emplace(path(textsName), access, firstSizeOfTexts);
  offsets.emplace(path("offsets_by_num"), access, firstOffsets * sizeof(uint32_t));
  // Whoever reads a new table finds it when it is complete.
  constexpr std::string_view emptyHeader("\x0C\0\0\0\0\0\0\0\0\0\0\0", headerSize);
  if (!readOnly && !isInMemory && !FileExists(path("header"))) WriteTemporaryFile(emptyHeader, path("header"));
  header.emplace(path("header"), access, headerSize);
  const uint32_t highest = header->Size() < headerSize ? 0 : GetNumItems();
  if (highest >= GetNumOffsets()) offsets->FollowGrowth();  // another process has just added some
  if (header->Size() < headerSize || texts->Size() < sizeof(uint32_t) || highest >= GetNumOffsets() ||
      (!readOnly && GetUsedPlaces() > CountPlaces()))
    throw Error("$lang_messages.ERROR_ITEM_TABLE_DAMAGED", {directory});
  if (access == MappedFile::ReadWrite) RepairSizes();
  // With zeros there, all texts would seem to be gone until somebody adds one.
  if (access == MappedFile::ReadOnly && Word(header, 0) == 0 && highest == 0)
    const ItemTexts repaired(directory, false);
  if (!isInMemory) OpenSums(readOnly);
}

void ItemTexts::OpenSums(bool readOnly) {
  const std::string path = directory + "sums_by_num";
  if (readOnly) {
    if (FileExists(path)) sums.emplace(path, MappedFile::ReadOnly);
  } else {
    sums.emplace(path, MappedFile::ReadWrite, offsets->Size());
    if (sums->Size() < offsets->Size()) sums->Resize(offsets->Size());
  }
  if (sums) FindItemsBehindHighest();
  if (!readOnly) AddMissingSums();
}

// When the disk has made the highest number smaller, items would seem to be gone, and others get their numbers.
void ItemTexts::FindItemsBehindHighest() {
  const uint32_t highest = GetNumItems();
  const auto isComplete = [&](uint32_t n) {
    const uint32_t place = Word(sums, n) == 0 ? 0 : FindPlaceOfAny(n);
    return place != 0 && IsAsStored(n, GetText(place));
  };
  uint64_t end = sums->Size() / sizeof(uint32_t);
  if (highest + uint64_t{1} >= end || !isComplete(highest + 1)) return;
  while (!isComplete(static_cast<uint32_t>(--end))) continue;
  itemsAtStart = static_cast<uint32_t>(end);
}

// Older versions of the program add items without sums.
void ItemTexts::AddMissingSums() {
  const uint32_t highest = GetNumItems();
  Word(header, 1) = highest;
  uint32_t last = highest;
  while (last > 0 && Word(sums, last) == 0) last--;
  for (uint32_t n = last + 1; n <= highest; n++) {
    if (const uint32_t place = FindPlace(n)) Word(sums, n) = SumUp(n, GetText(place));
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
      if (places[n] != 0 && places[n] != noPlace) highest = n;
    }
    Word(header, 1) = highest;
  }

  const uint32_t noTextYet = unitBits == 0 ? 3 : 0;
  const bool hasPlace = highest > 0 && highest < places.size() && places[highest] != noPlace;
  const uint32_t lastPlace = hasPlace ? places[highest] : noTextYet;
  if (GetUsedPlaces() <= lastPlace) {
    uint64_t end = texts->Size();
    while (end > GetPosition(lastPlace) && texts->Data()[end - 1] == 0) end--;
    Word(texts, 0) = static_cast<uint32_t>(CountPlacesFor(end + 1));
  }
}

uint32_t ItemTexts::FindPlaceOfAny(uint32_t itemnum) {
  if (itemnum >= GetNumOffsets()) {
    offsets->FollowGrowth();
    if (itemnum >= GetNumOffsets()) return 0;
  }
  const uint32_t place = Word(offsets, itemnum);
  if (place == 0 || place == noPlace) return 0;
  if (place >= CountPlaces()) texts->FollowGrowth();
  return place < CountPlaces() ? place : 0;
}

// Another process may have added texts.
const char* ItemTexts::GetNewText(uint32_t place) {
  // In this order: the file was already long enough for what its used size says.
  const uint32_t used = GetUsedPlaces();
  texts->FollowGrowth();
  completeTexts = static_cast<uint32_t>(std::min<uint64_t>(used, CountPlaces()));
  if (used <= CountPlaces() && place < used) return TextAt(place);

  // The machine stopped before that size reached the disk. A NUL at the end of the file keeps texts from going beyond.
  const char* end = texts->Data() + texts->Size() - 1;
  if (*end != '\0') throw Error("$lang_messages.ERROR_ITEM_TABLE_DAMAGED", {directory});
  return place < CountPlaces() ? TextAt(place) : end;
}

uint32_t ItemTexts::Store(uint32_t itemnum, std::string_view text) {
  const uint32_t place = AppendText(text);
  GrowOffsets(itemnum);
  if (sums) Word(sums, itemnum) = 0;  // another text may have had the number
  Word(offsets, itemnum) = place;
  if (sums) Word(sums, itemnum) = SumUp(itemnum, text);
  if (itemnum > GetNumItems()) Word(header, 1) = itemnum;
  return place;
}

uint32_t ItemTexts::AppendText(std::string_view text) {
  const uint32_t start = GetUsedPlaces();
  const uint64_t end = start + CountPlacesFor(text.size() + 1), endOfBytes = end << unitBits;
  if (end > largestPlace) RaiseFull();
  if (endOfBytes >= texts->Size()) texts->Resize(endOfBytes + std::min(endOfBytes, largestGrowth));
  char* bytes = texts->Data() + GetPosition(start);
  memcpy(bytes, text.data(), text.size());
  bytes[text.size()] = '\0';
  Word(texts, 0) = completeTexts = static_cast<uint32_t>(end);
  return start;
}

void ItemTexts::RaiseFull() const {
  throw Error("$lang_messages.ERROR_ITEM_TABLE_FULL", {directory, unitBits == 0 ? "4" : "32"});
}

void ItemTexts::GrowOffsets(uint32_t itemnum) {
  size_t oldSize = GetNumOffsets();
  if (itemnum + size_t{1} < oldSize) return;
  offsets->Resize((itemnum + size_t{1}) * 2 * sizeof(uint32_t));
  std::ranges::fill(offsets->Elements<uint32_t>().subspan(oldSize), noPlace);
  if (sums) sums->Resize(offsets->Size());
}
