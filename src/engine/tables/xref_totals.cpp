#include "engine/tables/xref_totals.h"

#include <algorithm>
#include <numeric>

#include "engine/tables/sort_entries.h"
#include "engine/tables/table_cells.h"

namespace {

constexpr size_t rowsAtOnce = 1024;
constexpr uint32_t noTotal = 0xFFFFFFFF;

bool IsInteger(Aggregation aggregation) {
  return aggregation == Aggregation::IntSum || aggregation == Aggregation::IntMax ||
         aggregation == Aggregation::IntMin || aggregation == Aggregation::Count;
}

bool IsIntegerSum(Aggregation aggregation) {
  return aggregation == Aggregation::IntSum || aggregation == Aggregation::Count;
}

int64_t CombineInts(Aggregation aggregation, int64_t a, int64_t b) {
  if (IsIntegerSum(aggregation)) return a + b;
  if (b == nullInt) return a;
  if (a == nullInt) return b;
  return aggregation == Aggregation::IntMax ? std::max(a, b) : std::min(a, b);
}

double CombineFloats(Aggregation aggregation, double a, double b) {
  if (b == nullFloat) return a;
  if (a == nullFloat) return b;
  return aggregation == Aggregation::Sum ? a + b : aggregation == Aggregation::Max ? std::max(a, b) : std::min(a, b);
}

// For a few words, which the standard library compares with a call.
bool AreEqual(const uint32_t* a, const uint32_t* b, size_t numWords) {
  for (size_t i = 0; i < numWords; i++) {
    if (a[i] != b[i]) return false;
  }
  return true;
}

// Makes room for much more at once. What stays unused takes no memory, and what is there is copied less often.
template <class Element>
void MakeRoomFor(size_t more, std::vector<Element>& elements) {
  if (elements.size() + more > elements.capacity()) elements.reserve(std::max<size_t>(1024, elements.capacity() * 8));
}

// Calls body(i, cell) for each row. The kind of the column is looked at once.
template <class Body>
void ForEachIntCell(const char* rows, size_t rowSize, size_t count, const TableColumn& column, Body&& body) {
  auto go = [&]<class Cell>(Cell) {
    for (size_t i = 0; i < count; i++) {
      const Cell cell = ReadCell<Cell>(rows + i * rowSize, column);
      body(i, std::is_same_v<Cell, int32_t> && cell == nullInt32 ? nullInt : int64_t{cell});
    }
  };
  switch (column.integerBytes) {
    case 1:
      return go(int8_t{});
    case 2:
      return go(int16_t{});
    case 8:
      return go(int64_t{});
    default:
      return go(int32_t{});
  }
}

uint32_t Hash(const uint32_t* words, size_t numWords) {
  uint64_t hash = 0;
  for (size_t i = 0; i < numWords; i++) hash = (hash ^ words[i]) * 0x9E3779B97F4A7C15u + (hash >> 29);
  return static_cast<uint32_t>(hash >> 32);
}

}  // namespace

void XrefTotals::Begin(XrefColumns newColumns) {
  columns = std::move(newColumns);
  sets.resize(columns.sets.size());
  firstWords.clear();
  numWords = 0;
  nothing.clear();
  hasUnknownItems = false;
  Clear();
  for (const TableColumn& key : columns.keys) {
    firstWords.push_back(numWords);
    numWords += key.integerBytes > 4 ? 2 : 1;
  }
  wordsOfRows.resize(rowsAtOnce * numWords);
  hashesOfRows.resize(rowsAtOnce);
  for (const auto& [column, aggregation] : columns.numbers) {
    Value value;
    if (IsInteger(aggregation)) {
      value.integer = IsIntegerSum(aggregation) ? 0 : nullInt;
    } else {
      value.real = aggregation == Aggregation::Sum ? 0 : nullFloat;
    }
    nothing.push_back(value);
  }
}

void XrefTotals::AddRows(const char* rows, size_t rowSize, size_t count) {
  totalsOfRows.resize(count);
  for (size_t first = 0; first < count; first += rowsAtOnce, rows += rowsAtOnce * rowSize) {
    size_t here = std::min(rowsAtOnce, count - first);
    ReadKeys(rows, rowSize, here);
    FindTotals(std::span(totalsOfRows).subspan(first, here));
    AddNumbers(rows, rowSize, std::span(totalsOfRows).subspan(first, here));
  }
}

void XrefTotals::ReadKeys(const char* rows, size_t rowSize, size_t count) {
  for (size_t key = 0; key < columns.keys.size(); key++) {
    const TableColumn& column = columns.keys[key];
    uint32_t* words = wordsOfRows.data() + firstWords[key];
    ForEachIntCell(rows, rowSize, count, column, [&](size_t i, int64_t cell) {
      words[i * numWords] = static_cast<uint32_t>(cell);
      if (column.integerBytes > 4) words[i * numWords + 1] = static_cast<uint32_t>(cell >> 32);
    });
  }
}

void XrefTotals::FindTotals(std::span<uint32_t> totals) {
  constexpr size_t ahead = 12;  // rows whose places are fetched from memory before they are needed
  for (size_t i = 0; i < totals.size(); i++) hashesOfRows[i] = Hash(&wordsOfRows[i * numWords], numWords);
  for (size_t i = 0; i < totals.size(); i++) {
    if (i + ahead < totals.size()) slots.Prefetch(hashesOfRows[i + ahead]);
    const uint32_t* key = &wordsOfRows[i * numWords];
    bool isAsBefore = i != 0 && AreEqual(key, key - numWords, numWords);
    totals[i] = isAsBefore ? totals[i - 1] : FindOrAdd(key, hashesOfRows[i]);
  }
}

uint32_t XrefTotals::FindOrAdd(const uint32_t* key, uint32_t hash) {
  auto matches = [&](const Slot& slot) { return AreEqual(key, &words[(slot.number - 1) * numWords], numWords); };
  if (const Slot* slot = slots.Find(hash, matches)) return slot->number - 1;
  MakeRoomFor(numWords, words);
  for (size_t i = 0; i < numWords; i++) words.push_back(key[i]);
  MakeRoomFor(nothing.size(), numbers);
  for (Value value : nothing) numbers.push_back(value);
  slots.Add({hash, static_cast<uint32_t>(++numTotals)});
  return static_cast<uint32_t>(numTotals - 1);
}

void XrefTotals::AddNumbers(const char* rows, size_t rowSize, std::span<const uint32_t> totals) {
  size_t numNumbers = columns.numbers.size();
  for (size_t number = 0; number < numNumbers; number++) {
    const auto& [column, aggregation] = columns.numbers[number];
    Value* values = numbers.data() + number;
    const char* row = rows;
    if (aggregation == Aggregation::Count && columns.rowsAreEntries) {
      for (uint32_t total : totals) values[total * numNumbers].integer++;
    } else if (IsIntegerSum(aggregation)) {
      ForEachIntCell(rows, rowSize, totals.size(), column, [&](size_t i, int64_t cell) {
        if (cell != nullInt) values[totals[i] * numNumbers].integer += cell;
      });
    } else if (IsInteger(aggregation)) {
      ForEachIntCell(rows, rowSize, totals.size(), column, [&](size_t i, int64_t cell) {
        int64_t& value = values[totals[i] * numNumbers].integer;
        if (cell != nullInt) value = CombineInts(aggregation, value, cell);
      });
    } else {
      for (uint32_t total : totals) {
        double& value = values[total * numNumbers].real;
        value = CombineFloats(aggregation, value, ReadCell<double>(row, column));
        row += rowSize;
      }
    }
  }
  for (size_t set = 0; set < sets.size() && columns.rowsAreEntries; set++) {
    ForEachIntCell(rows, rowSize, totals.size(), columns.sets[set],
                   [&](size_t i, int64_t cell) { sets[set].Add(totals[i], static_cast<uint32_t>(cell)); });
  }
}

void XrefTotals::Combine(uint32_t into, uint32_t from) {
  for (size_t i = 0; i < columns.numbers.size(); i++) {
    Aggregation aggregation = columns.numbers[i].aggregation;
    Value& a = numbers[into * columns.numbers.size() + i];
    const Value& b = numbers[from * columns.numbers.size() + i];
    if (IsInteger(aggregation)) {
      a.integer = CombineInts(aggregation, a.integer, b.integer);
    } else {
      a.real = CombineFloats(aggregation, a.real, b.real);
    }
  }
}

size_t XrefTotals::GetMemoryUsed() const {
  constexpr size_t slotsOfTotal = 2;
  const size_t ofTotal = numWords * sizeof words[0] + nothing.size() * sizeof nothing[0] + slotsOfTotal * sizeof(Slot);
  size_t used = numTotals * ofTotal;
  for (const Sets& set : sets) used += set.GetMemoryUsed();
  return used;
}

void XrefTotals::Finish(const std::vector<const ItemTree*>& treesOfKeys) {
  std::vector<TotalsAbove> totalsAbove;
  for (size_t key = 0; key < treesOfKeys.size(); key++) {
    if (treesOfKeys[key]) totalsAbove.push_back(AddLevels(key, *treesOfKeys[key]));
  }
  for (Sets& set : sets) set.Finish(totalsAbove, numTotals);
}

// From the deepest level upwards: when a total is added to the one above it, all below it are already in it.
XrefTotals::TotalsAbove XrefTotals::AddLevels(size_t key, const ItemTree& tree) {
  size_t word = firstWords[key];
  std::vector<std::vector<uint32_t>> totalsAtDepth(1);
  for (uint32_t total = 0; total < numTotals; total++) {
    const uint32_t item = words[total * numWords + word];
    hasUnknownItems |= !tree.Contains(item);
    const size_t depth = tree.GetDepth(item);
    if (depth >= totalsAtDepth.size()) totalsAtDepth.resize(depth + 1);
    totalsAtDepth[depth].push_back(total);
  }

  TotalsAbove totalsAbove(numTotals, noTotal);
  std::vector<uint32_t> above(rowsAtOnce);
  for (size_t depth = totalsAtDepth.size() - 1; depth > 0; depth--) {
    const std::vector<uint32_t>& below = totalsAtDepth[depth];
    for (size_t first = 0; first < below.size(); first += rowsAtOnce) {
      const size_t count = std::min(rowsAtOnce, below.size() - first);
      for (size_t i = 0; i < count; i++) {
        uint32_t* keyAbove = &wordsOfRows[i * numWords];
        std::copy_n(&words[below[first + i] * numWords], numWords, keyAbove);
        keyAbove[word] = tree.GetItemAbove(keyAbove[word]);
      }
      FindTotals(std::span(above).first(count));
      for (size_t i = 0; i < count; i++) {
        if (above[i] == totalsAbove.size()) {
          totalsAbove.push_back(noTotal);
          totalsAtDepth[depth - 1].push_back(above[i]);
        }
        Combine(above[i], below[first + i]);
        totalsAbove[below[first + i]] = above[i];
      }
    }
  }
  return totalsAbove;
}

int64_t XrefTotals::GetKey(size_t total, size_t key) const {
  const uint32_t* word = &words[total * numWords + firstWords[key]];
  if (columns.keys[key].integerBytes > 4) return static_cast<int64_t>(uint64_t{word[1]} << 32 | word[0]);
  return static_cast<int32_t>(word[0]);
}

void XrefTotals::Clear() {
  numTotals = 0;
  words.clear();
  numbers.clear();
  slots.Clear();
  for (Sets& set : sets) set.Clear();
}

void XrefTotals::Sets::Add(uint32_t total, uint32_t value) {
  if (value == 0) return;  // no item
  uint64_t pair = uint64_t{value} << 32 | total;
  uint64_t& known = recent[(pair ^ pair >> 25) % recent.size()];
  if (known == pair) return;
  known = pair;
  MakeRoomFor(1, added);
  added.push_back(pair);
  constexpr size_t few = 1 << 18;  // that the processor sorts in its cache
  if (added.size() > distinct.size() + few) SortAddedIn();
}

void XrefTotals::Sets::SortAddedIn() {
  SortNumbers(added, room);
  added.erase(std::unique(added.begin(), added.end()), added.end());
  if (distinct.empty()) {
    distinct.swap(added);
  } else {
    room.resize(distinct.size() + added.size());
    room.erase(std::ranges::set_union(distinct, added, room.begin()).out, room.end());
    distinct.swap(room);
    added.clear();
  }
}

// Takes one value after the other, and all totals that have it, also on higher levels.
template <class Body>
void XrefTotals::Sets::ForEachValue(const std::vector<TotalsAbove>& levels, Body&& body) {
  std::ranges::fill(lastValues, 0);
  for (auto pair = distinct.begin(); pair != distinct.end();) {
    const uint32_t value = static_cast<uint32_t>(*pair >> 32);
    totalsOfValue.clear();
    for (; pair != distinct.end() && *pair >> 32 == value; ++pair) {
      totalsOfValue.push_back(static_cast<uint32_t>(*pair));
      lastValues[totalsOfValue.back()] = value;
    }
    for (const TotalsAbove& above : levels) {
      for (size_t i = 0, end = totalsOfValue.size(); i < end; i++) {
        for (uint32_t total = above[totalsOfValue[i]]; total != noTotal && lastValues[total] != value;
             total = above[total]) {
          lastValues[total] = value;
          totalsOfValue.push_back(total);
        }
      }
    }
    for (uint32_t total : totalsOfValue) body(total, static_cast<int32_t>(value));
  }
}

// The values come in their order, so those of each total are in order, too.
void XrefTotals::Sets::Finish(const std::vector<TotalsAbove>& levels, size_t numTotals) {
  SortAddedIn();
  lastValues.resize(numTotals);
  ends.assign(numTotals + 1, 0);
  size_t numValues = 0;
  ForEachValue(levels, [&](uint32_t total, int32_t) {
    ends[total + 1]++;
    numValues++;
  });
  if (values.size() < numValues) values.resize(numValues);
  std::exclusive_scan(ends.begin() + 1, ends.end(), ends.begin() + 1, uint32_t{0});
  ForEachValue(levels, [&](uint32_t total, int32_t value) { values[ends[total + 1]++] = value; });
}

void XrefTotals::Sets::Clear() {
  distinct.clear();
  added.clear();
  std::ranges::fill(recent, 0);
}
