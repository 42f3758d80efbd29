#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/items/hash_slots.h"
#include "engine/tables/item_tree.h"
#include "engine/tables/set_items.h"
#include "engine/tables/xref_rows.h"

// Adds up rows that have the same keys.
class XrefTotals {
 public:
  using TotalsAbove = ItemSets::TotalsAbove;

  // Room to work in, for any totals of a thread: one after the other they use the same memory.
  struct Room {
    std::vector<uint32_t> totalsOfRows;  // to which those were added that came last
    std::vector<uint32_t> numbersOfPlaces, differentRows, totalsOfDifferent, words, hashes;
    std::vector<XrefRows::Words> keys;

    std::vector<TotalsAbove> totalsAbove;              // for each key with levels
    std::vector<std::vector<uint32_t>> totalsAtDepth;  // while these are added
    std::vector<uint32_t> ownersOfSets;
    std::vector<ItemSets> sets;
  };

  // Forgets everything but keeps the memory, also for rows with other columns.
  void Begin(XrefColumns columns, Room& room);

  void AddRows(const XrefRows& rows);
  // The items of rows that are totals themselves, for each column of sets.
  SetItems& GetItemsOfSet(size_t set) { return itemsOfSets[set]; }
  // Adds totals of others with the same columns, by their numbers.
  void AddTotals(const XrefTotals& others, const std::vector<uint32_t>& added);
  // The same with other items of a key, such as some above them: `newItems` has one for each.
  void AddTotals(const XrefTotals& others, const std::vector<uint32_t>& added, size_t key,
                 std::span<const uint32_t> newItems);

  // In bytes.
  size_t GetMemoryUsed() const;
  // Adds the totals of everything below each item, so that there is a total for each combination of items at any
  // levels. Keys without levels have null. One key can do without the root. Nothing can be added afterwards.
  void Finish(const std::vector<const ItemTree*>& treesOfKeys, size_t keyWithoutRoot = noKey);
  static constexpr size_t noKey = SIZE_MAX;
  // Whether a row had the number of an item that its key does not have.
  bool HasUnknownItems() const { return hasUnknownItems; }
  // Forgets the totals, but keeps the memory.
  void Clear();

  size_t GetNumTotals() const { return numTotals; }
  int64_t GetKey(size_t total, size_t key) const;
  int64_t GetInt(size_t total, size_t number) const { return numbers[total * nothing.size() + number].integer; }
  double GetFloat(size_t total, size_t number) const { return numbers[total * nothing.size() + number].real; }
  // The distinct values, in their order. Only after Finish, until the next totals need the room.
  std::span<const int32_t> GetSet(size_t total, size_t set) const {
    return room->sets[set].GetSet(GetOwnerOfSets(total));
  }
  // A total that has only one below it shares its sets with that one, which comes first and is returned here.
  size_t GetOwnerOfSets(size_t total) const { return room->ownersOfSets.empty() ? total : room->ownersOfSets[total]; }

 private:
  using Value = XrefRows::Number;
  struct Slot {
    uint32_t hash = 0;
    uint32_t number = 0;  // of the total, from 1
  };
  static constexpr uint32_t noTotal = SetItems::noTotal;

  // Of keys that are looked for.
  using Keys = std::vector<const XrefRows::Words*>;
  Keys ReadKeys(const XrefTotals& from, const std::vector<uint32_t>& totals);
  template <class GetItem>
  void ChangeItems(size_t key, GetItem getNewItem);
  void AddTotals(const XrefTotals& others, const std::vector<uint32_t>& added, const Keys& keys);
  void FindTotals(const Keys& keys, size_t count);
  bool FindDifferentRows(const Keys& keys, size_t count);
  bool AreAllNew(const Keys& keys) const;
  void FindInSlots(const Keys& keys);
  void FillSlots();
  uint32_t AddTotal(const uint32_t* key);
  void AddNumbers(const XrefRows& rows);
  void AddNumbers(uint32_t total, const Value* added);
  void AddLevels(size_t key, const ItemTree& tree, bool withRoot, TotalsAbove& totalsAbove);
  void FindOwnersOfSets(size_t firstTotalAbove, TotalsAbove& totalsAbove);

  XrefColumns columns;
  std::vector<size_t> firstWords;  // of the keys, in the words of a total
  size_t numWords = 0;             // 32 bits each
  std::vector<Value> nothing;      // the numbers of a new total
  Room* room = nullptr;

  bool hasUnknownItems = false;
  size_t numTotals = 0;
  std::vector<uint32_t> words;
  std::vector<Value> numbers;
  std::vector<SetItems> itemsOfSets;
  struct Range {
    uint32_t least = UINT32_MAX, most = 0;
  };
  std::vector<Range> ranges;  // of each word, over all totals
  HashSlots<Slot> slots;      // of the first totals: the others get theirs when a key is looked for that may be known
  size_t numInSlots = 0;
};
