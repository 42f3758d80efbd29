#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/items/hash_slots.h"
#include "engine/tables/aggregation.h"
#include "engine/tables/item_tree.h"
#include "engine/tables/set_items.h"
#include "engine/tables/table.h"

// Where the fields of a cross-reference group are in the rows that are added up.
struct XrefColumns {
  struct Number {
    TableColumn column;
    Aggregation aggregation;
  };

  std::vector<TableColumn> keys;
  std::vector<Number> numbers;
  std::vector<TableColumn> sets;  // of distinct items, such as the visitors
  bool rowsAreEntries = true;     // of the log; else totals
};

// Adds up rows that have the same keys.
class XrefTotals {
 public:
  XrefTotals() = default;
  explicit XrefTotals(XrefColumns columns) { Begin(std::move(columns)); }
  // Forgets everything but keeps the memory, also for rows with other columns.
  void Begin(XrefColumns columns);

  void AddRows(const char* rows, size_t rowSize, size_t count);

  // In bytes, as long as the totals of levels are not added.
  size_t GetMemoryUsed() const;
  // Adds the totals of everything below each item, so that there is a total for each combination of items at any
  // levels. Keys without levels have null. No rows can be added afterwards. The items of the rows, for each column of
  // sets, must stay as they are until Clear, and serve no other totals meanwhile.
  void Finish(const std::vector<const ItemTree*>& treesOfKeys, std::vector<SetItems*> itemsOfSets);
  // Whether a row had the number of an item that its key does not have.
  bool HasUnknownItems() const { return hasUnknownItems; }
  // Forgets the totals, but keeps the memory.
  void Clear();

  size_t GetNumTotals() const { return numTotals; }
  int64_t GetKey(size_t total, size_t key) const;
  int64_t GetInt(size_t total, size_t number) const { return numbers[total * columns.numbers.size() + number].integer; }
  double GetFloat(size_t total, size_t number) const { return numbers[total * columns.numbers.size() + number].real; }
  // The distinct values, in their order. Only after Finish.
  std::span<const int32_t> GetSet(size_t total, size_t set) const {
    return itemsOfSets[set]->GetSet(GetOwnerOfSets(total));
  }
  // A total that has only one below it shares its sets with that one, which comes first and is returned here.
  size_t GetOwnerOfSets(size_t total) const { return ownersOfSets.empty() ? total : ownersOfSets[total]; }

 private:
  union Value {
    int64_t integer;
    double real;
  };
  struct Slot {
    uint32_t hash = 0;
    uint32_t number = 0;  // of the total, from 1
  };
  using TotalsAbove = SetItems::TotalsAbove;
  static constexpr uint32_t noTotal = SetItems::noTotal;

  void ReadKeys(const char* rows, size_t rowSize, size_t count);
  void FindTotals(std::span<uint32_t> totals);
  template <class Number>
  void FindTotals(std::span<uint32_t> totals, Number wordsOfKey);
  uint32_t AddTotal(const uint32_t* key, uint32_t hash);
  void AddNumbers(const char* rows, size_t rowSize, std::span<const uint32_t> totals);
  void AddLevels(size_t key, const ItemTree& tree, TotalsAbove& totalsAbove);
  void FindOwnersOfSets(size_t firstTotalAbove, TotalsAbove& totalsAbove);
  void Combine(uint32_t into, uint32_t from);

  XrefColumns columns;
  std::vector<size_t> firstWords;  // of the keys, in the words of a total
  size_t numWords = 0;             // 32 bits each

  bool hasUnknownItems = false;
  size_t numTotals = 0;
  std::vector<uint32_t> words;
  std::vector<Value> numbers;
  std::vector<SetItems*> itemsOfSets;
  std::vector<Value> nothing;  // the numbers of a new total
  HashSlots<Slot> slots;

  std::vector<TotalsAbove> totalsAbove;                                                      // for each key with levels
  std::vector<std::vector<uint32_t>> totalsAtDepth = std::vector<std::vector<uint32_t>>(1);  // while these are added
  std::vector<uint32_t> ownersOfSets;

  std::vector<uint32_t> totalsOfRows;               // to which each row was added
  std::vector<uint32_t> wordsOfRows, hashesOfRows;  // of those that are being added
};
