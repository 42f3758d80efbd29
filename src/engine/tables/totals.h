#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "engine/tables/distinct_values.h"
#include "engine/tables/group_numbers.h"
#include "engine/tables/row_block.h"
#include "engine/tables/row_map.h"

class IntegerLists;

struct TotalKey {
  TableColumn column;
  std::shared_ptr<const RowMap> rows;
};

struct TotalledNumber {
  enum Method { Sum, Highest, Lowest, Distinct };

  TableColumn column;
  Method method = Sum;
  uint32_t highestValue = 0;           // of distinct values
  std::vector<uint32_t> noValues;      // those of entries which have none
  std::shared_ptr<IntegerLists> sets;  // where the column has sets of them, and not one in each row
};

// Adds up numbers of a table's rows: all in one group, or a group for each combination of keys. Cells that hold nothing
// add nothing.
class Totals {
 public:
  // Where a row stands for several, a column says for how many.
  Totals(std::vector<TotalKey> keys, std::vector<TotalledNumber> numbers, const TableColumn* rowCount = nullptr);

  // What one thread adds up. All are there before the first one begins.
  class Worker;
  void Finish(std::vector<std::unique_ptr<Worker>> workers);

  // Groups count from 0. There may be some without rows.
  size_t GetNumGroups() const { return groupCount; }
  uint64_t GetRowCount(size_t group) const { return slots[group * stride].integer; }
  // The group of the rows that its keys have in their maps. Only while there are few combinations of them.
  size_t GetGroup(std::span<const uint32_t> rowsOfKeys) const;
  // The row that a key of the group has in its map, from 1.
  uint32_t GetKeyRow(size_t group, size_t key) const;
  bool IsFloat(size_t number) const;
  // False for the highest or lowest of no values.
  bool HasNumber(size_t group, size_t number) const;
  // Counts the distinct values of these groups, which ascend: nobody will ask for those of others. Does nothing when
  // somebody has asked before, and so all are counted.
  void CountDistinctValues(std::vector<uint32_t> groups);
  // A number of a group, for any thread; 0 when the group is empty, or all its cells hold nothing.
  int64_t GetInt(size_t group, size_t number);
  double GetFloat(size_t group, size_t number);

 private:
  union Slot {
    int64_t integer;
    double real;
  };

  // Leaves the elements of a new vector as the memory is: NewSlots fills them.
  struct SlotAllocator : std::allocator<Slot> {
    template <class Other>
    struct rebind {
      using other = SlotAllocator;
    };
    void construct(Slot*) const {}
    void construct(Slot* place, Slot slot) const { *place = slot; }
  };
  using Slots = std::vector<Slot, SlotAllocator>;

  Slots NewSlots(size_t groups, size_t threads = 1) const;
  Slot StartOf(size_t number) const;
  void AddSlots(const Slots& own);
  int64_t GetDistinctCount(size_t group, size_t number);

  const std::vector<TotalKey> keys;
  const std::vector<TotalledNumber> numbers;
  const std::optional<TableColumn> rowCount;
  std::vector<size_t> slotOfNumber;                             // in its group
  std::vector<std::unique_ptr<DistinctValues>> distinctValues;  // by number; null for those without
  size_t stride = 1;                                            // slots of a group; the first counts its rows
  size_t groupCount = 1;
  std::unique_ptr<GroupNumbers> groupNumbers;  // when there are too many combinations to have a group for each
  std::vector<uint64_t> keysOfGroups;          // then, in the end
  size_t workerCount = 0;
  Slots slots;  // when there are many, all workers use them; else each has its own
  std::vector<std::vector<uint32_t>> distinctCounts;  // by number, and then by these groups
  std::vector<uint32_t> countedGroups;
  std::once_flag areCounted;
};

class Totals::Worker {
 public:
  explicit Worker(Totals& totals);
  void Add(const RowBlock& block, const ChosenRows& rows);

 private:
  friend class Totals;

  void FindGroups(const RowBlock& block);
  template <bool areShared>
  void AddNumbers(const RowBlock& block, Slot* slots);
  template <bool areShared, class Number>
  void AddNumber(const RowBlock& block, size_t number, Slot* slots);

  Totals& totals;
  Slots ownSlots;
  std::vector<DistinctValues::Part> distinctValues;  // by number
  GroupNumbers::Recent recentGroups;
  ChosenRows rows;                      // those that belong to a group
  uint32_t groups[RowBlock::mostRows];  // theirs
};
