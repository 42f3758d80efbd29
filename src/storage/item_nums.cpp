#include "storage/item_nums.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>

#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/files.h"
#include "storage/item_hash.h"
#include "storage/text_hash.h"

// Four files, all of little-endian 32-bit words but for the texts:
//
//   header          12, the highest item number, the number of used slots in nums_by_item (0 while that is incomplete)
//   pool            its used size, then the texts, each with a NUL at its end
//   offsets_by_num  for each item number the place of its text in the pool; 0 or FFFFFFFF when it has none
//   nums_by_item    a hash table of item numbers: the text of an item has a hash (item_hash.h), and its number stands
//                   in the slot of that number (modulo the size), or in the next free one behind it; 0 is a free slot
//
// Where IP addresses are packed (packed_ip_address.h), each other text has a byte 2 in front.
//
// A new item is written in this order: its text, the pool's size, its offset, the highest number, its slot. So whoever
// reads the number finds the rest, also when the writer was killed in between.
static_assert(std::endian::native == std::endian::little);

namespace {

constexpr size_t firstSlots = 1000;
constexpr size_t firstOffsets = 1000;
constexpr size_t firstPoolSize = 10'000;
constexpr uint64_t largestPoolSize = 0xFFFFFFFE;
constexpr uint64_t largestPoolGrowth = 256 << 20;
constexpr char textTag = 2;
constexpr uint32_t noOffset = 0xFFFFFFFF;

std::atomic_ref<uint32_t> Word(const std::optional<MappedFile>& file, size_t n) {
  return std::atomic_ref(file->Elements<uint32_t>()[n]);
}

}  // namespace

ItemNums::ItemNums(RunContext& ctx, const sstring& directory, const ItemRules& rules, bool readOnly)
    : directory(directory), rules(rules), readOnly(readOnly) {
  if (!directory.empty() && !directory.ends_with('/')) this->directory += "/";
  Open(ctx);
}

void ItemNums::Open(RunContext& ctx) {
  bool isInMemory = directory.empty() || (readOnly && !FileExists(ctx, directory + "header"));
  MappedFile::Access access = readOnly && !isInMemory ? MappedFile::ReadOnly : MappedFile::ReadWrite;
  auto path = [&](const char* name) { return isInMemory ? sstring() : directory + name; };
  if (!readOnly && !isInMemory) CreateParentDirectories(ctx, path("header"));

  pool.emplace(ctx, path("pool"), access, firstPoolSize);
  offsets.emplace(ctx, path("offsets_by_num"), access, firstOffsets * sizeof(uint32_t));
  // Whoever reads a new table finds it when it is complete.
  constexpr std::string_view emptyHeader("\x0C\0\0\0\0\0\0\0\0\0\0\0", HeaderWords * sizeof(uint32_t));
  if (!readOnly && !isInMemory && !FileExists(ctx, path("header")))
    WriteTemporaryFile(ctx, emptyHeader, path("header"));
  header.emplace(ctx, path("header"), access, emptyHeader.size());
  // The writer may have gone on across what was the end of the pool a moment ago.
  if (pool->Size() > 0 && pool->Data()[pool->Size() - 1] != 0) pool->FollowGrowth(ctx);
  if (header->Size() < emptyHeader.size() || pool->Size() < sizeof(uint32_t) || pool->Data()[pool->Size() - 1] != 0)
    RaiseMessage(ctx, "$lang_messages.ERROR_ITEM_TABLE_DAMAGED", {directory});
  findableItems = GetNumItems();
  // Only now: the writer puts a complete file there before it says so in the header.
  if (Word(header, UsedSlots) != 0) slots.emplace(ctx, path("nums_by_item"), access);
  if (access == MappedFile::ReadWrite) RepairSizes();
  if (slots && !AreNewestItemsFound(ctx)) {
    slots.reset();
    if (!readOnly) Word(header, UsedSlots) = 0;
  }
  if (!readOnly && GetNumItems() == 0) Store(ctx, 1, StoredForm(""));
}

// False when the last writer was killed before an item had its slot, and also when the rules of the field, by which
// items have their slots, are no longer the same.
bool ItemNums::AreNewestItemsFound(RunContext& ctx) {
  constexpr uint32_t enough = 8;
  uint32_t highest = GetNumItems();
  for (uint32_t n = highest; n > 0 && n + enough > highest; n--) {
    const char* form = FindStoredForm(ctx, n);
    std::optional<size_t> slot = form ? FindSlot(ctx, form) : std::nullopt;
    if (slot && Word(slots, *slot) == 0) return false;
  }
  return true;
}

// When the whole machine stopped, any page of the files may be an older one.
void ItemNums::RepairSizes() {
  std::span<uint32_t> places = offsets->Elements<uint32_t>();
  uint32_t highest = GetNumItems();
  if (highest == 0) {
    for (uint32_t n = 1; n < places.size(); n++) {
      if (places[n] != 0 && places[n] != noOffset) highest = n;
    }
    Word(header, HighestNum) = highest;
  }

  uint32_t lastOffset = highest > 0 && highest < places.size() && places[highest] != noOffset ? places[highest] : 3;
  if (Word(pool, 0) <= lastOffset) {
    uint64_t end = pool->Size();
    while (end > lastOffset && pool->Data()[end - 1] == 0) end--;
    Word(pool, 0) = static_cast<uint32_t>(end + 1);
  }
}

uint32_t ItemNums::GetNumItems() const {
  return Word(header, HighestNum);
}

uint32_t ItemNums::GetNumFromItem(RunContext& ctx, std::string_view item, bool add) {
  std::string_view form = StoredForm(item);
  if (uint32_t itemnum = FindNum(ctx, form)) return itemnum;
  // No text of the table has a NUL in it, so that such an item always comes here.
  if (size_t nul = item.find('\0'); nul != item.npos) return GetNumFromItem(ctx, item.substr(0, nul), add);
  if (!add || readOnly) return 0;
  uint32_t itemnum = GetNumItems() + 1;
  Store(ctx, itemnum, form);
  return itemnum;
}

const char* ItemNums::GetItemFromNum(RunContext& ctx, uint32_t itemnum) {
  if (itemnum == 0 || itemnum == noOffset)
    RaiseText(ctx,
              "Internal Error: GetItemFromNum() called with itemnum=" + std::to_string(itemnum) + " for " + directory);
  const char* form = FindStoredForm(ctx, itemnum);
  if (!form || !rules.packsIpAddresses) return form;
  if (*form == textTag) return form + 1;
  UnpackIpAddress(form, address);
  return address;
}

void ItemNums::AddItemWithNum(RunContext& ctx, uint32_t itemnum, std::string_view item) {
  if (readOnly)
    RaiseText(ctx, "Internal Error: attempt to add itemnum=" + std::to_string(itemnum) + "; item=" + sstring(item) +
                       " to read-only itemnum table at " + directory);
  if (itemnum == 0 || itemnum == noOffset) RaiseInternalError(ctx);
  std::string_view form = StoredForm(item.substr(0, item.find('\0')));
  const char* old = FindStoredForm(ctx, itemnum);
  if (old && old == form) return;
  if (old) {
    // They lead to this number by its old text, which another item may have as well.
    slots.reset();
    index.reset();
  }
  Store(ctx, itemnum, form);
}

void ItemNums::CopyItemsTo(RunContext& ctx, ItemNums& other) {
  bool wasReadOnly = other.readOnly;
  other.SetReadOnly(ctx, false);
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    if (const char* item = GetItemFromNum(ctx, n)) other.AddItemWithNum(ctx, n, item);
  }
  other.SetReadOnly(ctx, wasReadOnly);
}

void ItemNums::WriteCacheToDisk(RunContext& ctx, const sstring& newDirectory) {
  if (newDirectory.empty())
    RaiseText(ctx, "Internal: Called ItemNums::WriteCacheToDisk() with empty directoryPathname");
  ItemNums copy(ctx, newDirectory, rules, false);
  CopyItemsTo(ctx, copy);
  copy.Save(ctx);
}

void ItemNums::SetReadOnly(RunContext& ctx, bool newReadOnly) {
  if (newReadOnly == readOnly) return;
  Save(ctx);
  readOnly = newReadOnly;
  if (directory.empty()) return;
  slots.reset();
  index.reset();
  Open(ctx);
}

// What the pool holds for an item. Good until the next call.
std::string_view ItemNums::StoredForm(std::string_view item) {
  if (rules.longestItem != 0) item = item.substr(0, rules.longestItem);
  if (!rules.packsIpAddresses) return item;
  formBuffer.resize(packedIpAddressSize);
  if (PackIpAddress(item, formBuffer.data())) return formBuffer;
  formBuffer = textTag;
  return formBuffer += item;
}

// The text of an item in the pool, or null. The pool always ends with a NUL, so that no text goes beyond it.
const char* ItemNums::FindStoredForm(RunContext& ctx, uint32_t itemnum) {
  if (itemnum > GetNumItems()) return nullptr;
  if (itemnum >= offsets->Elements<uint32_t>().size()) {
    offsets->FollowGrowth(ctx);
    if (itemnum >= offsets->Elements<uint32_t>().size()) return nullptr;
  }
  uint32_t offset = Word(offsets, itemnum);
  if (offset == 0 || offset == noOffset) return nullptr;
  // Another process may have written on, also across what was the end of the pool.
  if (offset >= pool->Size() || pool->Data()[pool->Size() - 1] != 0) pool->FollowGrowth(ctx);
  return offset < pool->Size() ? pool->Data() + offset : nullptr;
}

// Packed addresses have no letters, though some of their bytes look so.
bool ItemNums::IgnoresCase(std::string_view form) const {
  return !rules.caseSensitive && !(rules.packsIpAddresses && form[0] != textTag);
}

inline bool ItemNums::Equals(const char* stored, std::string_view form) const {
  if (pool->Data() + pool->Size() - stored <= static_cast<ptrdiff_t>(form.size())) return false;
  if (stored[form.size()] != '\0') return false;
  if (memcmp(stored, form.data(), form.size()) == 0) return true;
  return IgnoresCase(form) && EqualsIgnoreCase({stored, form.size()}, form);
}

uint32_t ItemNums::FindNum(RunContext& ctx, std::string_view form) {
  if (slots) {
    if (effort < uint64_t{GetNumItems()} + firstSlots) {
      uint32_t itemnum = FindNumInFile(ctx, form);
      if (itemnum != 0 || findableItems == GetNumItems()) return itemnum;
    }
    slots.reset();
  }
  if (!index) IndexNewItems(ctx);
  uint32_t hash = HashForIndex(form);
  const IndexEntry* entry = FindIndexEntry(form, hash);
  if (!entry && findableItems != GetNumItems()) {
    IndexNewItems(ctx);
    entry = FindIndexEntry(form, hash);
  }
  return entry ? entry->number : 0;
}

uint32_t ItemNums::FindNumInFile(RunContext& ctx, std::string_view form) {
  constexpr int scansThatCostAnIndex = 16;
  if (std::optional<size_t> slot = FindSlot(ctx, form)) return Word(slots, *slot);
  effort += GetNumItems() / scansThatCostAnIndex;
  return ScanTexts(ctx, form);
}

// The slot that holds the item, or the free one that it belongs into. Nothing when that is far away: the hash functions
// of the file are poor, and some logs fill it with long runs.
std::optional<size_t> ItemNums::FindSlot(RunContext& ctx, std::string_view form) {
  constexpr int longestWalk = 100;
  size_t numSlots = slots->Elements<uint32_t>().size();
  if (numSlots == 0) return {};
  size_t slot = HashItem(rules.hashFunction, form, IgnoresCase(form)) % numSlots;
  for (int step = 0; step < longestWalk; step++) {
    effort++;
    uint32_t itemnum = Word(slots, slot);
    if (itemnum == 0) return slot;
    const char* stored = FindStoredForm(ctx, itemnum);
    if (stored && Equals(stored, form)) return slot;
    if (++slot == numSlots) slot = 0;
  }
  return {};
}

// Of items with the same text the newest is found.
uint32_t ItemNums::ScanTexts(RunContext& ctx, std::string_view form) {
  uint32_t highest = GetNumItems();
  FindStoredForm(ctx, highest);  // the files may have grown
  std::span<const uint32_t> places = offsets->Elements<const uint32_t>();
  const char* texts = pool->Data();
  for (uint32_t n = places.empty() ? 0 : std::min<uint32_t>(highest, places.size() - 1); n > 0; n--) {
    size_t end = places[n] + form.size();
    if (end < pool->Size() && texts[end] == '\0' && places[n] != 0 && Equals(texts + places[n], form)) return n;
  }
  return 0;
}

uint32_t ItemNums::HashForIndex(std::string_view form) const {
  return IgnoresCase(form) ? HashText<true>(form) : HashText<false>(form);
}

ItemNums::IndexEntry* ItemNums::FindIndexEntry(std::string_view form, uint32_t hash) {
  return index->Find(hash, [&](const IndexEntry& entry) { return Equals(pool->Data() + entry.offset, form); });
}

void ItemNums::IndexNewItems(RunContext& ctx) {
  uint32_t highest = GetNumItems();
  if (!index) {
    index.emplace(highest);
    findableItems = 0;
  }
  for (uint32_t n = findableItems + 1; n <= highest; n++) {
    if (const char* stored = FindStoredForm(ctx, n)) AddToIndex(n, stored);
  }
  findableItems = highest;
}

// `stored` is the text in the pool.
void ItemNums::AddToIndex(uint32_t itemnum, std::string_view stored) {
  uint32_t hash = HashForIndex(stored);
  IndexEntry added = {hash, itemnum, static_cast<uint32_t>(stored.data() - pool->Data())};
  if (IndexEntry* entry = FindIndexEntry(stored, hash)) {
    *entry = added;
  } else {
    index->Add(added);
  }
}

void ItemNums::Store(RunContext& ctx, uint32_t itemnum, std::string_view form) {
  uint32_t offset = AppendToPool(ctx, form);
  GrowOffsets(ctx, itemnum);
  if (!slots) Word(header, UsedSlots) = 0;
  Word(offsets, itemnum) = offset;
  if (itemnum > GetNumItems()) Word(header, HighestNum) = itemnum;
  if (slots && !TakeSlot(ctx, itemnum, form)) {
    slots.reset();
    Word(header, UsedSlots) = 0;
  }
  if (!slots && index) AddToIndex(itemnum, pool->Data() + offset);
  findableItems = GetNumItems();
}

uint32_t ItemNums::AppendToPool(RunContext& ctx, std::string_view form) {
  uint32_t start = Word(pool, 0);
  uint64_t end = start + form.size() + 1;
  if (end > largestPoolSize) RaiseMessage(ctx, "$lang_messages.ERROR_ITEM_TABLE_FULL", {directory});
  if (end >= pool->Size()) pool->Resize(ctx, end + std::min(end, largestPoolGrowth));
  memcpy(pool->Data() + start, form.data(), form.size());
  pool->Data()[end - 1] = '\0';
  Word(pool, 0) = static_cast<uint32_t>(end);
  return start;
}

void ItemNums::GrowOffsets(RunContext& ctx, uint32_t itemnum) {
  size_t oldSize = offsets->Elements<uint32_t>().size();
  if (itemnum + size_t{1} < oldSize) return;
  offsets->Resize(ctx, (itemnum + size_t{1}) * 2 * sizeof(uint32_t));
  std::ranges::fill(offsets->Elements<uint32_t>().subspan(oldSize), noOffset);
}

// False when the file must be laid out anew: a third of the slots may be used.
bool ItemNums::TakeSlot(RunContext& ctx, uint32_t itemnum, std::string_view form) {
  std::optional<size_t> slot = FindSlot(ctx, form);
  if (!slot) return false;
  bool isFree = Word(slots, *slot) == 0;
  if (isFree && Word(header, UsedSlots) >= slots->Elements<uint32_t>().size() / 3) return false;
  Word(slots, *slot) = itemnum;
  if (isFree) Word(header, UsedSlots)++;
  return true;
}

void ItemNums::Save(RunContext& ctx) {
  if (!readOnly && !directory.empty() && Word(header, UsedSlots) == 0) WriteSlots(ctx);
}

// Lays out nums_by_item as if the items had been put there one by one. Taking them in the order of their home slots
// makes that a single pass, however many share one.
void ItemNums::WriteSlots(RunContext& ctx) {
  struct Place {
    uint32_t home;
    uint32_t itemnum;
  };
  std::vector<Place> places;
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    if (const char* form = FindStoredForm(ctx, n))
      places.push_back({HashItem(rules.hashFunction, form, IgnoresCase(form)), n});
  }
  size_t numSlots = firstSlots;
  while (places.size() > numSlots / 3) numSlots *= 2;
  for (Place& place : places) place.home %= numSlots;
  // Of items with the same text the newest is found.
  std::ranges::sort(places,
                    [](Place a, Place b) { return a.home != b.home ? a.home < b.home : a.itemnum > b.itemnum; });

  std::vector<uint32_t> newSlots(numSlots);
  size_t next = 0;
  size_t nextAtStart = 0;
  for (const Place& place : places) {
    next = std::max<size_t>(next, place.home);
    if (next < numSlots) {
      newSlots[next++] = place.itemnum;
    } else {
      while (newSlots[nextAtStart] != 0) nextAtStart++;
      newSlots[nextAtStart] = place.itemnum;
    }
  }
  WriteTemporaryFile(ctx, {reinterpret_cast<const char*>(newSlots.data()), numSlots * sizeof(uint32_t)},
                     directory + "nums_by_item");
  Word(header, UsedSlots) = static_cast<uint32_t>(places.size());
}
