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

uint32_t Hash(const uint32_t* words, size_t numWords) {
  uint64_t hash = 0;
  for (size_t i = 0; i < numWords; i++) hash = (hash ^ words[i]) * 0x9E3779B97F4A7C15u + (hash >> 29);
  return static_cast<uint32_t>(hash >> 32);
}

}  // namespace

XrefTotals::XrefTotals(XrefColumns xrefColumns) : columns(std::move(xrefColumns)), sets(columns.sets.size()) {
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
    uint32_t* word = wordsOfRows.data() + firstWords[key];
    for (size_t i = 0; i < count; i++, word += numWords) {
      int64_t cell = ReadIntCell(rows + i * rowSize, column);
      word[0] = static_cast<uint32_t>(cell);
      if (column.integerBytes > 4) word[1] = static_cast<uint32_t>(cell >> 32);
    }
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
  auto matches = [&](const Slot& slot) {
    return std::equal(key, key + numWords, &words[(slot.number - 1) * numWords]);
  };
  if (const Slot* slot = slots.Find(hash, matches)) return slot->number - 1;
  words.insert(words.end(), key, key + numWords);
  numbers.insert(numbers.end(), nothing.begin(), nothing.end());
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
    } else if (IsInteger(aggregation)) {
      for (uint32_t total : totals) {
        int64_t& value = values[total * numNumbers].integer;
        int64_t cell = ReadIntCell(row, column);
        if (cell != nullInt) value = CombineInts(aggregation, value, cell);
        row += rowSize;
      }
    } else {
      for (uint32_t total : totals) {
        double& value = values[total * numNumbers].real;
        value = CombineFloats(aggregation, value, ReadCell<double>(row, column));
        row += rowSize;
      }
    }
  }
  for (size_t set = 0; set < sets.size() && columns.rowsAreEntries; set++) {
    const char* row = rows;
    for (uint32_t total : totals) {
      sets[set].Add(total, static_cast<uint32_t>(ReadIntCell(row, columns.sets[set])));
      row += rowSize;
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

bool XrefTotals::IsFull(size_t together) const {
  constexpr size_t mostTotals = 500'000, mostSetValues = 4 << 20;  // before their levels
  auto isLarge = [&](const Sets& set) { return set.CountValues() * together >= mostSetValues; };
  return numTotals * together >= mostTotals || std::ranges::any_of(sets, isLarge);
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
  pairs.push_back(pair);
  constexpr size_t few = 4 << 20;
  if (pairs.size() > 2 * numDistinct + few) RemoveRepetitions();
}

void XrefTotals::Sets::RemoveRepetitions() {
  SortNumbers(pairs, room);
  pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
  numDistinct = pairs.size();
}

// Takes one value after the other, finds all totals that have it, and gives it to them. So their values are in order.
void XrefTotals::Sets::Finish(const std::vector<TotalsAbove>& levels, size_t numTotals) {
  RemoveRepetitions();
  std::vector<uint32_t> lastValues(numTotals);  // that a total got
  std::vector<uint32_t> totals;                 // of one value after the other
  std::vector<std::pair<uint32_t, size_t>> endsOfValues;
  totals.reserve(pairs.size() * 16);  // what stays unused takes no memory
  ends.assign(numTotals + 1, 0);
  for (auto pair = pairs.begin(); pair != pairs.end();) {
    uint32_t value = static_cast<uint32_t>(*pair >> 32);
    size_t first = totals.size();
    for (; pair != pairs.end() && *pair >> 32 == value; ++pair) {
      totals.push_back(static_cast<uint32_t>(*pair));
      lastValues[totals.back()] = value;
    }
    for (const TotalsAbove& above : levels) {
      for (size_t i = first, end = totals.size(); i < end; i++) {
        for (uint32_t total = above[totals[i]]; total != noTotal && lastValues[total] != value; total = above[total]) {
          lastValues[total] = value;
          totals.push_back(total);
        }
      }
    }
    for (size_t i = first; i < totals.size(); i++) ends[totals[i] + 1]++;
    endsOfValues.push_back({value, totals.size()});
  }

  for (size_t total = 0; total < numTotals; total++) ends[total + 1] += ends[total];
  std::vector<uint64_t> places(ends.begin(), ends.end() - 1);
  values = std::make_unique_for_overwrite<int32_t[]>(totals.size());
  size_t i = 0;
  for (auto [value, end] : endsOfValues) {
    for (; i < end; i++) values[places[totals[i]]++] = static_cast<int32_t>(value);
  }
}

void XrefTotals::Sets::Clear() {
  pairs.clear();
  numDistinct = 0;
  std::ranges::fill(recent, 0);
}
