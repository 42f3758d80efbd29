#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "engine/tables/aggregation.h"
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

// Rows that are about to be added up, column by column: what several totals need is read once.
class XrefRows {
 public:
  // 32 bits of each row: an item, or half of a larger number.
  struct Words {
    std::vector<uint32_t> values;
    uint32_t least = UINT32_MAX, most = 0;  // there may be less between them

    void Set(size_t i, uint32_t value) {
      values[i] = value;
      least = std::min(least, value);
      most = std::max(most, value);
    }
  };
  union Number {
    int64_t integer;
    double real;
  };

  // Forgets the rows and keeps the memory.
  void Begin(const std::vector<const XrefColumns*>& columnsOfTotals);
  void Add(const char* rows, size_t rowSize, size_t count);
  // From now on rows with the same item follow one another.
  void SortBy(const TableColumn& items);
  void Clear();

  size_t GetCount() const { return count; }
  const Words& GetWords(const TableColumn& column, bool higherHalf = false) const;
  // With `isCount` 1 for each row.
  const Number* GetNumbers(const TableColumn& column, bool isCount) const;

 private:
  struct WordColumn {
    TableColumn column;
    bool isOther;  // the higher half
    Words words{};
  };
  struct NumberColumn {
    TableColumn column;
    bool isOther;  // the count
    std::vector<Number> values{};
  };

  size_t count = 0;
  std::vector<WordColumn> words;
  std::vector<NumberColumn> numbers;
  // Room to work in.
  std::vector<uint64_t> order, roomForOrder;
  std::vector<uint32_t> roomForWords;
  std::vector<Number> roomForNumbers;
};
