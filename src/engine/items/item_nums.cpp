/*
 * Turns texts into numbers and numbers into texts. The hash of a text's stored form leads to a
 * slot of the index, and the place in that slot to the stored bytes, which decide. From number to
 * text no index is needed. The index is derived from the texts: it is opened at the first search,
 * caught up when its count lags behind, and built again when it does not fit. So a text is stored
 * before its slot is written.
 */
#include "engine/items/item_nums.h"

#include <cstring>

#include "base/errors.h"
#include "base/file_trees.h"
#include "base/sstring.h"

// The files of ItemTexts, and "index", that of ItemIndex. Where IP addresses are packed (packed_ip_address.h), each
// other text has a byte 2 in front.

constexpr char textTag = 2;

ItemNums::ItemNums(const std::string& itsDirectory, const ItemRules& rules, bool readOnly)
    : directory(itsDirectory), rules(rules), readOnly(readOnly) {
  // File names are appended directly, so "db" must become "db/" to give "db/index". An empty name
  // stays empty and means a table in memory.
  if (!directory.empty() && !directory.ends_with('/')) directory += "/";
  Open();
}

void ItemNums::Open() {
  texts.emplace(directory, readOnly);
  // The empty text takes number 1 at once, so that the first text GetNumFromItem adds to a new
  // table gets 2.
  if (!readOnly && GetNumItems() == 0) texts->Store(1, StoredForm(""));
}

// What ItemTexts holds for an item. Good until the next call.
std::string_view ItemNums::StoredForm(std::string_view item) {
  // Cut before anything else: with a longest item of 3, "abcd" and "abcx" are both "abc" and share
  // a number.
  if (rules.longestItem != 0) item = item.substr(0, rules.longestItem);
  if (!rules.packsIpAddresses) return item;
  formBuffer.resize(packedIpAddressSize);
  if (PackIpAddress(item, formBuffer.data())) return formBuffer;
  formBuffer = textTag;
  return formBuffer += item;
}

// Packed addresses have no letters, though some of their bytes look so.
bool ItemNums::IgnoresCase(std::string_view form) const {
  return !rules.caseSensitive && !(rules.packsIpAddresses && form[0] != textTag);
}

// --- Finding a text

void ItemNums::OpenIndex() {
  index.emplace(directory.empty() ? "" : directory + "index", !rules.caseSensitive, readOnly);
  if (!IsIndexRight()) index->Clear();
  IndexNewItems();
}

// When the whole machine stopped, pages of the index may be older than its header.
bool ItemNums::IsIndexRight() {
  constexpr uint32_t enough = 8;
  uint32_t highest = index->GetNumItems();
  // IndexNewItems starts behind this count, so with a count that is too high it would pass over
  // items added later.
  if (highest > GetNumItems()) return false;
  // Tries the newest numbers only: with highest = 20 these are 20 down to 13, with 5 all of them.
  for (uint32_t n = highest; n > 0 && n + enough > highest; n--) {
    uint32_t place = texts->FindPlace(n);
    if (place == 0) continue;
    std::string_view form = texts->GetText(place);
    if (!FindInIndex(form, Hash(form))) return false;
  }
  return true;
}

// Of items with the same text the newest is found.
void ItemNums::IndexNewItems() {
  const uint32_t highest = GetNumItems();
  for (uint32_t n = index->GetNumItems() + 1; n <= highest; n++) {
    uint32_t place = texts->FindPlace(n);
    if (place == 0) continue;
    std::string_view form = texts->GetText(place);
    RequireAsStored(n, form.data());
    uint32_t hash = Hash(form);
    index->Set({hash, n, place}, FindInIndex(form, hash));
  }
  // Set after the slots: a process killed in the loop leaves the old count, and the next one goes
  // through the same numbers again, replacing the slots it finds.
  index->SetNumItems(highest);
}

inline const ItemIndex::Slot* ItemNums::FindInIndex(std::string_view form, uint32_t hash) {
  return index->Find(hash, [&](const ItemIndex::Slot& item) {
    const char* stored = texts->GetText(item.place);
    // The NUL must follow at once: a stored "abcd" does not match "abc", as its fourth byte is
    // 'd'.
    const bool hasLength = texts->HasRoomFor(stored, form.size()) && stored[form.size()] == '\0';
    if (hasLength && memcmp(stored, form.data(), form.size()) == 0) return true;
    if (hasLength && IgnoresCase(form) && EqualsIgnoreCase({stored, form.size()}, form)) return true;
    // The hash is equal but the text is not, by chance or because the stored text has changed. A
    // changed one must throw here, or the search would fail and the item get a second number.
    RequireAsStored(item.itemnum, FindForm(item.itemnum));  // few other texts have the same hash
    return false;
  });
}

uint32_t ItemNums::FindNum(std::string_view form, uint32_t hash) {
  const ItemIndex::Slot* found = FindInIndex(form, hash);
  if (!found && index->GetNumItems() != GetNumItems()) {  // another process has added some
    IndexNewItems();
    found = FindInIndex(form, hash);
  }
  // A reader opens the index without checking its sum, so the text found through the slot is held
  // against the sum of its number. If the table's own text for that number fails too, this throws;
  // otherwise the index is built again in memory.
  if (found && readOnly && !texts->IsAsStored(found->itemnum, texts->GetText(found->place))) {
    RequireAsStored(found->itemnum, FindForm(found->itemnum));
    index->Clear();  // the text is right, so that the index is wrong
    IndexNewItems();
    found = FindInIndex(form, hash);
  }
  return found ? found->itemnum : 0;
}

void ItemNums::RaiseChanged(uint32_t itemnum) const {
  throw Error("$lang_messages.ERROR_ITEM_CHANGED", {directory, std::to_string(itemnum)});
}

void ItemNums::Prefetch(std::string_view item) {
  constexpr size_t slotsInCache = 1 << 16;
  // Up to 65536 slots of 12 bytes, or 768 KiB, the hint is left out.
  if (!index || index->GetSlots().size() <= slotsInCache) return;
  const std::string_view form = StoredForm(item);
  __builtin_prefetch(&index->GetSlots()[Hash(form) & (index->GetSlots().size() - 1)]);
}

uint32_t ItemNums::GetNumFromItem(std::string_view item, bool add) {
  if (!index) OpenIndex();
  // This may point into formBuffer, so StoredForm must not be called again before Store has copied
  // it.
  const std::string_view form = StoredForm(item);
  const uint32_t hash = Hash(form);
  if (uint32_t itemnum = FindNum(form, hash)) return itemnum;
  // No text of the table has a NUL in it, so that such an item always comes here.
  if (size_t nul = item.find('\0'); nul != item.npos) return GetNumFromItem(item.substr(0, nul), add);
  if (!add || readOnly) return 0;
  const uint32_t itemnum = GetNumItems() + 1;
  // FindNum has just caught up and found nothing, so a free slot is right. Killed before the count
  // is set, a writer leaves a text that IndexNewItems still adds.
  index->Set({hash, itemnum, texts->Store(itemnum, form)}, nullptr);
  index->SetNumItems(itemnum);
  return itemnum;
}

// --- By number

const char* ItemNums::FindForm(uint32_t itemnum) {
  const uint32_t place = texts->FindPlace(itemnum);
  return place == 0 ? nullptr : texts->GetText(place);
}

const char* ItemNums::GetItemFromNum(uint32_t itemnum) {
  if (itemnum == 0 || itemnum == UINT32_MAX)
    throw PlainError("Internal Error: GetItemFromNum() called with itemnum=" + std::to_string(itemnum) + " for " +
                     directory);
  const char* form = FindForm(itemnum);
  // Comes before the null test: a number with a sum but no text throws, one with neither gives
  // null.
  RequireAsStored(itemnum, form);
  if (!form) return nullptr;
  if (!rules.packsIpAddresses) return form;
  if (*form == textTag) return form + 1;
  UnpackIpAddress(form, address);
  return address;
}

void ItemNums::AddItemWithNum(uint32_t itemnum, std::string_view item) {
  if (readOnly)
    throw PlainError("Internal Error: attempt to add itemnum=" + std::to_string(itemnum) +
                     "; item=" + std::string(item) + " to read-only itemnum table at " + directory);
  if (itemnum == 0 || itemnum == UINT32_MAX) throw InternalError();
  const std::string_view form = StoredForm(item.substr(0, item.find('\0')));
  const char* old = FindForm(itemnum);
  // If the bytes are equal but the sum does not fit, the text is stored again to get a new sum.
  if (old && old == form && texts->IsAsStored(itemnum, old)) return;
  // With 20 items, number 21 is left to IndexNewItems, but a new text for 7 would be missed. The
  // index goes first, so that a process killed before Store leaves none that contradicts the
  // texts.
  if (itemnum <= GetNumItems()) ForgetIndex();  // it takes this number for done
  texts->Store(itemnum, form);
}

void ItemNums::ForgetIndex() {
  index.reset();
  if (!directory.empty()) DeleteFileRetry(directory + "index");
}

void ItemNums::CopyItemsTo(ItemNums& other) {
  const bool wasReadOnly = other.readOnly;
  other.SetReadOnly(false);
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    if (const char* item = GetItemFromNum(n)) other.AddItemWithNum(n, item);
  }
  other.SetReadOnly(wasReadOnly);
}

void ItemNums::WriteCacheToDisk(const std::string& newDirectory) {
  // Without a name the copy would live in memory and be lost on return.
  if (newDirectory.empty())
    throw PlainError("Internal: Called ItemNums::WriteCacheToDisk() with empty directoryPathname");
  ItemNums copy(newDirectory, rules, false);
  CopyItemsTo(copy);
  copy.Save();
}

void ItemNums::Save() {
  if (readOnly || directory.empty()) return;
  if (!index) OpenIndex();
  IndexNewItems();
  // Writes only an index that has moved to memory, for example when its slots doubled.
  index->Save();
}

void ItemNums::SetReadOnly(bool newReadOnly) {
  if (newReadOnly == readOnly) return;
  // Must come before the flag changes, since Save does nothing for a read-only table.
  Save();
  readOnly = newReadOnly;
  // Opening a table in memory again would lose its texts.
  if (directory.empty()) return;
  index.reset();
  Open();
}

// --- What the actions that print and check a database show of an item table.

void ItemNums::Dump(std::ostream& out) {
  if (!index) OpenIndex();
  IndexNewItems();
  // Taken after indexing, which may move the slots to new memory.
  const std::span<const ItemIndex::Slot> slots = index->GetSlots();
  out << "---- Dumping items from itemnum table " << directory << " (cache=" << directory.empty() << "): \n"
      << "Hash table size: " << slots.size() << "\nnumitems: " << GetNumItems() << "\n";
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    const char* item = GetItemFromNum(n);
    out << "  num " << n << ": " << (item ? item : "") << "\n";
  }
  for (size_t i = 0; i < slots.size(); i++) {
    if (slots[i].itemnum != 0) out << "  slot " << i << ": " << slots[i].itemnum << "\n";
  }
  out << "offsets_by_num_size: " << texts->GetNumOffsets() << "\n";
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    if (uint32_t place = texts->FindPlace(n))
      out << "  num " << n << " -> offset " << texts->GetPosition(place) << "\n";
  }
  out << "---------- END OF DUMP\n";
}

ItemNums::Statistics ItemNums::GetStatistics() {
  if (!index) OpenIndex();
  const std::span<const ItemIndex::Slot> slots = index->GetSlots();
  // 12 bytes for a slot and 4 for an offset: 100 items make 1600 bytes besides their texts.
  const uint64_t perItem = sizeof(ItemIndex::Slot) + sizeof(uint32_t);
  return {.indexSize = slots.size(),
          .numOffsets = texts->GetNumOffsets(),
          .poolSize = texts->GetSizeOfTexts(),
          .usedPool = texts->GetUsedSizeOfTexts(),
          .allocated = slots.size_bytes() + texts->GetFileSizes(),
          .used = GetNumItems() * perItem + texts->GetUsedSizeOfTexts()};
}

uint32_t ItemNums::CheckAndRepair(bool repair, std::ostream& out) {
  constexpr uint32_t mostShown = 10;
  uint32_t errors = 0;
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    // GetItemFromNum would throw at the first changed text and end the check.
    const char* form = FindForm(n);
    const bool isAsStored = texts->IsAsStored(n, form);
    const bool isEmpty = !form || StoredForm("") == form;
    if (isAsStored && (n == 1 || !isEmpty)) continue;
    // The eleventh error and later ones are still counted and repaired, but not shown one by one.
    const bool isShown = ++errors <= mostShown;
    if (isShown) {
      out << "    !!! Corrupt item detected with itemnum=" << n
          << (isAsStored ? "; item is empty and not itemnum=1\n" : "; the disk has changed its text\n");
    }
    if (!repair) continue;
    // The number in it keeps these texts apart, such as "item#7"; number 1 has to stay the empty
    // text.
    const std::string value = n == 1 ? "" : "item#" + std::to_string(n);
    if (isShown)
      out << "        REPAIRING: Setting itemnum " << n << " to '" << value << "', in the " << directory << " field\n";
    AddItemWithNum(n, value);
    if (isShown) out << "        REPAIRED: NOW itemnum " << n << " is '" << GetItemFromNum(n) << "'\n";
  }
  if (errors > mostShown) out << "    !!! (Further corrupt items suppressed)\n";
  out << "  Done checking itemnums for " << directory << "; checked items 1 through " << GetNumItems() << "; found "
      << errors << " errors\n";
  return errors;
}
