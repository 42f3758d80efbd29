#include "engine/tables/xref_totals.h"

#include <algorithm>
#include <type_traits>

#include "engine/tables/table_cells.h"

namespace {

constexpr size_t rowsAtOnce = 1024;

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
inline bool AreEqual(const uint32_t* a, const uint32_t* b, size_t numWords) {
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

inline uint32_t Hash(const uint32_t* words, size_t numWords) {
  uint64_t hash = 0;
  for (size_t i = 0; i < numWords; i++) hash = (hash ^ words[i]) * 0x9E3779B97F4A7C15u + (hash >> 29);
  return static_cast<uint32_t>(hash >> 32);
}

}  // namespace

void XrefTotals::Begin(XrefColumns newColumns) {
  columns = std::move(newColumns);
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
  MakeRoomFor(count, totalsOfRows);
  for (size_t first = 0; first < count; first += rowsAtOnce, rows += rowsAtOnce * rowSize) {
    size_t here = std::min(rowsAtOnce, count - first);
    totalsOfRows.resize(totalsOfRows.size() + here);
    const std::span<uint32_t> totals = std::span(totalsOfRows).last(here);
    ReadKeys(rows, rowSize, here);
    FindTotals(totals);
    AddNumbers(rows, rowSize, totals);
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

// Most keys are a date and an item or two: loops over a number that the compiler knows take half the time.
void XrefTotals::FindTotals(std::span<uint32_t> totals) {
  if (numWords == 2) return FindTotals(totals, std::integral_constant<size_t, 2>());
  if (numWords == 3) return FindTotals(totals, std::integral_constant<size_t, 3>());
  FindTotals(totals, numWords);
}

template <class Number>
void XrefTotals::FindTotals(std::span<uint32_t> totals, Number wordsOfKey) {
  constexpr size_t ahead = 12;  // rows whose places are fetched from memory before they are needed
  for (size_t i = 0; i < totals.size(); i++) hashesOfRows[i] = Hash(&wordsOfRows[i * wordsOfKey], wordsOfKey);
  for (size_t i = 0; i < totals.size(); i++) {
    if (i + ahead < totals.size()) slots.Prefetch(hashesOfRows[i + ahead]);
    const uint32_t* key = &wordsOfRows[i * wordsOfKey];
    if (i != 0 && AreEqual(key, key - wordsOfKey, wordsOfKey)) {
      totals[i] = totals[i - 1];
      continue;
    }
    const Slot* known = slots.Find(hashesOfRows[i], [&](const Slot& slot) {
      return AreEqual(key, &words[(slot.number - 1) * wordsOfKey], wordsOfKey);
    });
    totals[i] = known ? known->number - 1 : AddTotal(key, hashesOfRows[i]);
  }
}

uint32_t XrefTotals::AddTotal(const uint32_t* key, uint32_t hash) {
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
    const auto& column = columns.numbers[number].column;
    const Aggregation aggregation = columns.numbers[number].aggregation;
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
  const size_t ofRow = columns.sets.size() * sizeof(uint64_t);
  return numTotals * ofTotal + totalsOfRows.size() * ofRow;
}

void XrefTotals::Finish(const std::vector<const ItemTree*>& treesOfKeys, std::vector<SetItems*> items) {
  size_t numLevels = 0, firstTotalAbove = 0;
  for (size_t key = 0; key < treesOfKeys.size(); key++) {
    if (!treesOfKeys[key]) continue;
    firstTotalAbove = numTotals;
    totalsAbove.resize(std::max(totalsAbove.size(), ++numLevels));
    AddLevels(key, *treesOfKeys[key], totalsAbove[numLevels - 1]);
  }
  ownersOfSets.clear();
  if (numLevels > 0) FindOwnersOfSets(firstTotalAbove, totalsAbove[numLevels - 1]);
  itemsOfSets = std::move(items);
  for (SetItems* set : itemsOfSets) set->FindSets(totalsOfRows, std::span(totalsAbove).first(numLevels), numTotals);
}

// From the deepest level upwards: when a total is added to the one above it, all below it are already in it.
void XrefTotals::AddLevels(size_t key, const ItemTree& tree, TotalsAbove& above) {
  size_t word = firstWords[key];
  for (std::vector<uint32_t>& totals : totalsAtDepth) totals.clear();
  for (uint32_t total = 0; total < numTotals; total++) {
    const uint32_t item = words[total * numWords + word];
    hasUnknownItems |= !tree.Contains(item);
    const size_t depth = tree.GetDepth(item);
    if (depth >= totalsAtDepth.size()) totalsAtDepth.resize(depth + 1);
    totalsAtDepth[depth].push_back(total);
  }

  above.assign(numTotals, noTotal);
  std::vector<uint32_t> found(rowsAtOnce);
  for (size_t depth = totalsAtDepth.size() - 1; depth > 0; depth--) {
    const std::vector<uint32_t>& below = totalsAtDepth[depth];
    for (size_t first = 0; first < below.size(); first += rowsAtOnce) {
      const size_t count = std::min(rowsAtOnce, below.size() - first);
      for (size_t i = 0; i < count; i++) {
        uint32_t* keyAbove = &wordsOfRows[i * numWords];
        std::copy_n(&words[below[first + i] * numWords], numWords, keyAbove);
        keyAbove[word] = tree.GetItemAbove(keyAbove[word]);
      }
      FindTotals(std::span(found).first(count));
      for (size_t i = 0; i < count; i++) {
        if (found[i] == above.size()) {
          above.push_back(noTotal);
          totalsAtDepth[depth - 1].push_back(found[i]);
        }
        Combine(found[i], below[first + i]);
        above[below[first + i]] = found[i];
      }
    }
  }
}

// Many totals above have one below them alone: a day in the month, and the month in the year. Their sets are not made
// again: the ways up lead past them.
void XrefTotals::FindOwnersOfSets(size_t firstTotalAbove, TotalsAbove& above) {
  ownersOfSets.assign(numTotals, noTotal);
  for (uint32_t total = 0; total < numTotals; total++) {
    // Those above come later, so the owner is known by now.
    uint32_t& owner = ownersOfSets[total];
    if (owner == noTotal) owner = total;
    if (above[total] == noTotal || above[total] < firstTotalAbove) continue;
    uint32_t& ownerAbove = ownersOfSets[above[total]];
    ownerAbove = ownerAbove == noTotal ? owner : above[total];
  }
  for (size_t total = numTotals; total-- > 0;) {
    uint32_t& next = above[total];
    if (next != noTotal && ownersOfSets[next] != next) next = above[next];
  }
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
  totalsOfRows.clear();
  slots.Clear();
}
