#include "engine/items/item_index.h"

#include <atomic>
#include <bit>
#include <utility>

#include "base/file_replacement.h"
#include "base/files.h"

// The file: this header, then the slots. An item stands in the slot of its hash (modulo their number, which is a power
// of two), or in the next free one behind it. Then a sum over the seeds and all slots; earlier versions of the program
// leave it out, or as it is.
struct ItemIndex::Header {
  HashSeeds seeds;
  uint32_t ignoresCase;
  uint32_t numItems;
};
static_assert(std::endian::native == std::endian::little);

constexpr size_t firstSlots = 1024;

// Any change of a slot changes it.
static uint64_t SumUp(const ItemIndex::Slot& slot) {
  constexpr uint64_t factor = 0x9E37'79B9'7F4A'7C15;
  return (uint64_t{slot.hash} << 32 | slot.itemnum) * factor + slot.place;
}

static uint64_t SumUp(const HashSeeds& seeds, std::span<const ItemIndex::Slot> slots) {
  uint64_t sum = seeds[0] + seeds[1];
  for (const ItemIndex::Slot& slot : slots) sum += SumUp(slot);
  return sum;
}

ItemIndex::ItemIndex(const std::string& path, bool ignoresCase, bool readOnly)
    : path(path), ignoresCase(ignoresCase), readOnly(readOnly), seeds(text_hash::seedsOfProcess) {
  if (path.empty() || !FileExists(path) || !UseFile() || !IsAsWritten()) Clear();
}

// The file stays as it is until Save.
void ItemIndex::Clear() {
  file.reset();
  TakeIntoMemory(Slots(firstSlots));
  usedSlots = numItems = 0;
}

bool ItemIndex::UseFile() {
  file.emplace(path, readOnly ? MappedFile::ReadOnly : MappedFile::ReadWrite);
  size_t count = file->Size() < sizeof(Header) ? 0 : (file->Size() - sizeof(Header)) / sizeof(Slot);
  if (!std::has_single_bit(count) || FileHeader().ignoresCase != ignoresCase) return false;
  seeds = FileHeader().seeds;
  slots = {reinterpret_cast<Slot*>(file->Data() + sizeof(Header)), count};
  usedSlots = FileHeader().numItems;
  return usedSlots * 2 <= count;
}

// With another byte in it, a text would get a second number. Readers compare what they find with the text.
bool ItemIndex::IsAsWritten() {
  if (readOnly) return true;
  const uint64_t sum = SumUp(seeds, slots);
  const bool hasSum = file->Size() >= sizeof(Header) + slots.size_bytes() + sizeof sum;
  if (!hasSum) file->Append({reinterpret_cast<const char*>(&sum), sizeof sum});
  return FileSum() == sum;
}

uint64_t& ItemIndex::FileSum() const {
  return *reinterpret_cast<uint64_t*>(file->Data() + sizeof(Header) + slots.size_bytes());
}

ItemIndex::Header& ItemIndex::FileHeader() const {
  return *reinterpret_cast<Header*>(file->Data());
}

uint32_t ItemIndex::GetNumItems() const {
  return file ? std::atomic_ref(FileHeader().numItems).load() : numItems;
}

void ItemIndex::SetNumItems(uint32_t count) {
  if (file && !readOnly) {
    std::atomic_ref(FileHeader().numItems) = count;
  } else {
    numItems = count;
  }
}

void ItemIndex::Set(const Slot& item, const Slot* old) {
  const size_t place = old ? old - slots.data() : 0;
  if (file && readOnly) TakeIntoMemory({slots.begin(), slots.end()});
  if (!old && (usedSlots + 1) * 2 > slots.size()) Double();
  if (file) FileSum() += SumUp(item) - (old ? SumUp(slots[place]) : 0);
  if (old) {
    slots[place] = item;
    return;
  }
  Put(item);
  usedSlots++;
}

void ItemIndex::Put(const Slot& item) {
  size_t i = item.hash & (slots.size() - 1);
  while (slots[i].itemnum != 0) i = (i + 1) & (slots.size() - 1);
  slots[i] = item;
}

void ItemIndex::TakeIntoMemory(Slots newSlots) {
  numItems = GetNumItems();
  memory = std::move(newSlots);
  slots = memory;
  file.reset();
}

void ItemIndex::Double() {
  const std::span<const Slot> old = slots;
  Slots newSlots(old.size() * 2);
  slots = newSlots;
  for (const Slot& item : old) {
    if (item.itemnum != 0) Put(item);
  }
  TakeIntoMemory(std::move(newSlots));
}

void ItemIndex::Save() {
  if (file || readOnly || path.empty()) return;
  const Header header = {seeds, ignoresCase, numItems};
  FileReplacement replacement(path);
  replacement.SkipFlushToDisk();
  replacement.Write({reinterpret_cast<const char*>(&header), sizeof header});
  replacement.Write({reinterpret_cast<const char*>(slots.data()), slots.size_bytes()});
  const uint64_t sum = SumUp(seeds, slots);
  replacement.Write({reinterpret_cast<const char*>(&sum), sizeof sum});
  replacement.Finish();
  memory = Slots();
  UseFile();
}
