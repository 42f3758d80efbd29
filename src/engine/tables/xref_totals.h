#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/items/hash_slots.h"
#include "engine/tables/aggregation.h"
#include "engine/tables/item_tree.h"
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
  bool rowsAreEntries = true;     // of the log; else totals: whoever adds them adds the items of sets with AddToSet
};

// Adds up rows that have the same keys.
class XrefTotals {
 public:
  XrefTotals() = default;
  explicit XrefTotals(XrefColumns columns) { Begin(std::move(columns)); }
  // Forgets everything but keeps the memory, also for rows with other columns.
  void Begin(XrefColumns columns);

  void AddRows(const char* rows, size_t rowSize, size_t count);
  // The totals to which the last AddRows added its rows.
  std::span<const uint32_t> GetTotalsOfLastRows() const { return totalsOfRows; }
  void AddToSet(size_t set, uint32_t total, uint32_t value) { sets[set].Add(total, value); }

  // In bytes, as long as the totals of levels are not added.
  size_t GetMemoryUsed() const;
  // Adds the totals of everything below each item, so that there is a total for each combination of items at any
  // levels. Keys without levels have null. No rows can be added afterwards.
  void Finish(const std::vector<const ItemTree*>& treesOfKeys);
  // Whether a row had the number of an item that its key does not have.
  bool HasUnknownItems() const { return hasUnknownItems; }
  // Forgets the totals, but keeps the memory.
  void Clear();

  size_t GetNumTotals() const { return numTotals; }
  int64_t GetKey(size_t total, size_t key) const;
  int64_t GetInt(size_t total, size_t number) const { return numbers[total * columns.numbers.size() + number].integer; }
  double GetFloat(size_t total, size_t number) const { return numbers[total * columns.numbers.size() + number].real; }
  // The distinct values, in their order. Only after Finish.
  std::span<const int32_t> GetSet(size_t total, size_t set) const { return sets[set].Get(total); }

 private:
  union Value {
    int64_t integer;
    double real;
  };
  struct Slot {
    uint32_t hash = 0;
    uint32_t number = 0;  // of the total, from 1
  };
  // For each total the one that it is part of, one level of a key higher, or noTotal.
  using TotalsAbove = std::vector<uint32_t>;

  class Sets {
   public:
    void Add(uint32_t total, uint32_t value);
    size_t GetMemoryUsed() const { return (distinct.size() + added.size()) * sizeof(uint64_t); }
    void Finish(const std::vector<TotalsAbove>& levels, size_t numTotals);
    std::span<const int32_t> Get(size_t total) const {
      return std::span(values).subspan(ends[total], ends[total + 1] - ends[total]);
    }
    void Clear();

   private:
    void SortAddedIn();
    template <class Body>
    void ForEachValue(const std::vector<TotalsAbove>& levels, Body&& body);

    // Pairs of value and total: each once and in order, and behind them what came since. Most that come again do so
    // soon, so a few recent ones keep them out.
    std::vector<uint64_t> distinct, added, room;
    std::vector<uint64_t> recent = std::vector<uint64_t>(1 << 12);

    std::vector<int32_t> values;  // of one total after the other; there may be others behind them
    std::vector<uint32_t> ends;
    std::vector<uint32_t> lastValues, totalsOfValue;  // while ForEachValue works
  };

  void ReadKeys(const char* rows, size_t rowSize, size_t count);
  void FindTotals(std::span<uint32_t> totals);
  uint32_t FindOrAdd(const uint32_t* words, uint32_t hash);
  void AddNumbers(const char* rows, size_t rowSize, std::span<const uint32_t> totals);
  TotalsAbove AddLevels(size_t key, const ItemTree& tree);
  void Combine(uint32_t into, uint32_t from);

  XrefColumns columns;
  std::vector<size_t> firstWords;  // of the keys, in the words of a total
  size_t numWords = 0;             // 32 bits each

  bool hasUnknownItems = false;
  size_t numTotals = 0;
  std::vector<uint32_t> words;
  std::vector<Value> numbers;
  std::vector<Sets> sets;
  std::vector<Value> nothing;  // the numbers of a new total
  HashSlots<Slot> slots;

  // Of the rows that are being added:
  std::vector<uint32_t> wordsOfRows, hashesOfRows, totalsOfRows;
};
