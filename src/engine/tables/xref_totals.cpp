/*
 * Groups rows by the words of their keys and adds up numbers and sets of items in one total for
 * each key. Begin lays out the columns and must come first. AddRows and AddTotals then bring the
 * keys into columns of 32-bit words, FindTotals writes the total of each row to
 * `room->totalsOfRows`, and numbers and sets are added by that list. Finish comes last and uses
 * the same search to add totals for the higher levels of the keys. The room is shared with other
 * totals, so what lies in it holds only until they use it.
 */
#include "engine/tables/xref_totals.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "engine/tables/make_room.h"

namespace {

bool IsInteger(Aggregation aggregation) {
  return aggregation == Aggregation::IntSum || aggregation == Aggregation::IntMax ||
         aggregation == Aggregation::IntMin || aggregation == Aggregation::Count;
}

bool IsIntegerSum(Aggregation aggregation) {
  return aggregation == Aggregation::IntSum || aggregation == Aggregation::Count;
}

// Adds a number of a row or of another total.
inline void Combine(Aggregation aggregation, XrefRows::Number& into, XrefRows::Number from) {
  // A null counts as 0 in a sum, so a total of nothing but nulls is 0: 5, null and 3 give 8.
  if (IsIntegerSum(aggregation)) {
    into.integer += from.integer == nullInt ? 0 : from.integer;
  } else if (aggregation == Aggregation::Sum) {
    into.real += from.real == nullFloat ? 0 : from.real;
  } else if (IsInteger(aggregation)) {
    if (from.integer == nullInt) return;
    const bool isBetter =
        aggregation == Aggregation::IntMax ? from.integer > into.integer : from.integer < into.integer;
    // A total that is still null takes the first value whatever its size, because the null marker
    // is itself a number and must not decide the comparison.
    if (into.integer == nullInt || isBetter) into = from;
  } else {
    if (from.real == nullFloat) return;
    const bool isBetter = aggregation == Aggregation::Max ? from.real > into.real : from.real < into.real;
    if (into.real == nullFloat || isBetter) into = from;
  }
}

// For a few words, which the standard library compares with a call.
inline bool AreEqual(const uint32_t* a, const uint32_t* b, size_t numWords) {
  for (size_t i = 0; i < numWords; i++) {
    if (a[i] != b[i]) return false;
  }
  return true;
}

inline uint32_t Hash(const uint32_t* words, size_t numWords) {
  uint64_t hash = 0;
  for (size_t i = 0; i < numWords; i++) hash = (hash ^ words[i]) * 0x9E3779B97F4A7C15u + (hash >> 29);
  return static_cast<uint32_t>(hash >> 32);
}

}  // namespace

void XrefTotals::Begin(XrefColumns newColumns, Room& newRoom) {
  columns = std::move(newColumns);
  room = &newRoom;
  firstWords.clear();
  numWords = 0;
  nothing.clear();
  hasUnknownItems = false;
  itemsOfSets.resize(columns.sets.size());
  // A key of more than 4 bytes takes two words. Keys of 4, 8 and 4 bytes start at words 0, 1 and
  // 3, and `numWords` becomes 4.
  for (const TableColumn& key : columns.keys) {
    firstWords.push_back(numWords);
    numWords += key.integerBytes > 4 ? 2 : 1;
  }
  for (const auto& [column, aggregation] : columns.numbers) {
    Value value;
    if (IsInteger(aggregation)) {
      value.integer = IsIntegerSum(aggregation) ? 0 : nullInt;
    } else {
      value.real = aggregation == Aggregation::Sum ? 0 : nullFloat;
    }
    nothing.push_back(value);
  }
  // Needs the new `numWords` and number of sets, so it comes after the layout.
  Clear();
  room->words.resize(std::max(room->words.size(), numWords));
}

void XrefTotals::AddRows(const XrefRows& rows) {
  Keys keys;
  for (const TableColumn& column : columns.keys) {
    keys.push_back(&rows.GetWords(column));
    if (column.integerBytes > 4) keys.push_back(&rows.GetWords(column, true));
  }
  if (rows.GetCount() == 0) return;
  FindTotals(keys, rows.GetCount());
  AddNumbers(rows);
  for (size_t set = 0; columns.rowsAreEntries && set < columns.sets.size(); set++)
    itemsOfSets[set].Add(room->totalsOfRows, rows.GetWords(columns.sets[set]).values.data(), numTotals);
}

void XrefTotals::AddTotals(const XrefTotals& others, const std::vector<uint32_t>& added) {
  AddTotals(others, added, ReadKeys(others, added));
}

void XrefTotals::AddTotals(const XrefTotals& others, const std::vector<uint32_t>& added, size_t key,
                           std::span<const uint32_t> newItems) {
  const Keys keys = ReadKeys(others, added);
  // Only the copy in the room is changed, not `others`. An item past the end of `newItems` goes to
  // the root.
  ChangeItems(key, [&](uint32_t item) { return item < newItems.size() ? newItems[item] : ItemTree::root; });
  AddTotals(others, added, keys);
}

void XrefTotals::AddTotals(const XrefTotals& others, const std::vector<uint32_t>& added, const Keys& keys) {
  if (added.empty()) return;
  FindTotals(keys, added.size());
  std::vector<uint32_t> newTotals(others.numTotals, noTotal);
  for (size_t i = 0; i < added.size(); i++) {
    newTotals[added[i]] = room->totalsOfRows[i];
    AddNumbers(room->totalsOfRows[i], others.numbers.data() + added[i] * nothing.size());
  }
  for (size_t set = 0; set < itemsOfSets.size(); set++) itemsOfSets[set].Add(others.itemsOfSets[set], newTotals);
}

// Returns pointers into `room->keys`, so the keys hold only until the next call for any totals
// with this room.
XrefTotals::Keys XrefTotals::ReadKeys(const XrefTotals& from, const std::vector<uint32_t>& totals) {
  Keys keys;
  room->keys.resize(std::max(room->keys.size(), numWords));
  for (size_t word = 0; word < numWords; word++) {
    XrefRows::Words& read = room->keys[word];
    read = {std::move(read.values)};
    read.values.resize(totals.size());
    for (size_t i = 0; i < totals.size(); i++) read.Set(i, from.words[totals[i] * numWords + word]);
    keys.push_back(&read);
  }
  return keys;
}

// Of the keys that were read last.
template <class GetItem>
void XrefTotals::ChangeItems(size_t key, GetItem getNewItem) {
  // Changes the first word of the key alone, in place, so pointers from ReadKeys stay valid.
  // `least` and `most` are built again because FindTotals relies on them.
  XrefRows::Words& items = room->keys[firstWords[key]];
  items = {std::move(items.values)};
  for (size_t i = 0; i < items.values.size(); i++) items.Set(i, getNewItem(items.values[i]));
}

// Equal keys are looked for only once.
void XrefTotals::FindTotals(const Keys& keys, size_t count) {
  // `totalsOfRows` first holds places in `differentRows`, and the last loop turns them into
  // totals. Keys A, B, A give rows {0, 1} and places {0, 1, 0}; if A is total 7 and B total 3, the
  // result is {7, 3, 7}. `count` must not be 0, since `least` would then be above `most`.
  const bool areDifferent = FindDifferentRows(keys, count);
  // Both are needed to add totals without a search: no key twice among the chosen rows, and none
  // that a total already has. These totals get no slots yet.
  if (areDifferent && AreAllNew(keys)) {
    room->totalsOfDifferent.clear();
    for (uint32_t row : room->differentRows) {
      for (size_t word = 0; word < numWords; word++) room->words[word] = keys[word]->values[row];
      room->totalsOfDifferent.push_back(AddTotal(room->words.data()));
    }
  } else {
    FindInSlots(keys);
  }
  // Only after AreAllNew, or the keys would be compared with themselves.
  for (size_t word = 0; word < numWords; word++) {
    ranges[word].least = std::min(ranges[word].least, keys[word]->least);
    ranges[word].most = std::max(ranges[word].most, keys[word]->most);
  }
  for (uint32_t& total : room->totalsOfRows) total = room->totalsOfDifferent[total];
}

// Chooses a row for each key, and notes for all rows which these are. A place for each possible key tells them, unless
// those are many more than the rows: then all rows are chosen, and the result is false.
bool XrefTotals::FindDifferentRows(const Keys& keys, size_t count) {
  struct Word {
    const uint32_t* values;
    uint32_t least, range;
  };
  std::vector<Word> wordsOfPlace;
  uint64_t numPlaces = 1;
  // At most 8 places for each row. For 100 rows, words with ranges 20 and 30 need 600 places,
  // which is within 800; ranges 30 and 31 need 930, and all rows are chosen.
  const uint64_t mostPlaces = 8 * count;
  for (const XrefRows::Words* words : keys) {
    const uint64_t range = uint64_t{words->most} - words->least + 1;
    // Stops once the limit is passed, since going on with many wide words could wrap round to a
    // small number.
    if (numPlaces <= mostPlaces) numPlaces *= range;
    if (range > 1) wordsOfPlace.push_back({words->values.data(), words->least, static_cast<uint32_t>(range)});
  }

  std::vector<uint32_t>& totalsOfRows = room->totalsOfRows;
  std::vector<uint32_t>& differentRows = room->differentRows;
  totalsOfRows.resize(count);
  if (numPlaces > mostPlaces) {
    differentRows.resize(count);
    std::iota(differentRows.begin(), differentRows.end(), 0);
    std::iota(totalsOfRows.begin(), totalsOfRows.end(), 0);
    return false;
  }
  differentRows.clear();
  room->numbersOfPlaces.assign(numPlaces, noTotal);
  for (uint32_t i = 0; i < count; i++) {
    uint32_t place = 0;
    // Counts like digits, each with its own base. With `least` 10 and 5 and ranges 3 and 4, the
    // row 12, 6 has place 2 * 4 + 1 = 9 of 12.
    for (const auto& [values, least, range] : wordsOfPlace) place = place * range + values[i] - least;
    uint32_t& number = room->numbersOfPlaces[place];
    if (number == noTotal) {
      number = static_cast<uint32_t>(differentRows.size());
      differentRows.push_back(i);
    }
    totalsOfRows[i] = number;
  }
  return true;
}

// As those of another day are.
bool XrefTotals::AreAllNew(const Keys& keys) const {
  // One word wholly outside its range is enough. The result may be false for new keys too, which
  // only costs a search in the slots.
  for (size_t word = 0; word < numWords; word++) {
    if (keys[word]->least > ranges[word].most || keys[word]->most < ranges[word].least) return true;
  }
  return false;
}

void XrefTotals::FindInSlots(const Keys& keys) {
  constexpr size_t rowsAtOnce = 1024;
  constexpr size_t ahead = 12;  // keys whose places are fetched from memory before they are needed
  const std::vector<uint32_t>& rows = room->differentRows;
  // Totals added without a search have no slots yet, and their keys would not be found.
  FillSlots();
  room->totalsOfDifferent.resize(rows.size());
  room->words.resize(rowsAtOnce * numWords);
  room->hashes.resize(rowsAtOnce);
  for (size_t first = 0; first < rows.size(); first += rowsAtOnce) {
    const size_t count = std::min(rowsAtOnce, rows.size() - first);
    for (size_t word = 0; word < numWords; word++) {
      for (size_t i = 0; i < count; i++) room->words[i * numWords + word] = keys[word]->values[rows[first + i]];
    }
    for (size_t i = 0; i < count; i++) room->hashes[i] = Hash(room->words.data() + i * numWords, numWords);
    for (size_t i = 0; i < count; i++) {
      if (i + ahead < count) slots.Prefetch(room->hashes[i + ahead]);
      const uint32_t* key = room->words.data() + i * numWords;
      const Slot* known = slots.Find(room->hashes[i], [&](const Slot& slot) {
        return AreEqual(key, words.data() + (slot.number - 1) * numWords, numWords);
      });
      if (!known) {
        AddTotal(key);
        // At once, because FindDifferentRows may have chosen several rows with the same key, and
        // the next of them must find this total.
        FillSlots();
      }
      room->totalsOfDifferent[first + i] = known ? known->number - 1 : static_cast<uint32_t>(numTotals - 1);
    }
  }
}

void XrefTotals::FillSlots() {
  for (; numInSlots < numTotals; numInSlots++)
    slots.Add({Hash(words.data() + numInSlots * numWords, numWords), static_cast<uint32_t>(numInSlots + 1)});
}

// The words and numbers of total t begin at t * numWords and t * nothing.size(), so both must grow
// together. `key` must not point into `words`, which may move.
uint32_t XrefTotals::AddTotal(const uint32_t* key) {
  MakeRoomFor(numWords, words);
  for (size_t i = 0; i < numWords; i++) words.push_back(key[i]);
  MakeRoomFor(nothing.size(), numbers);
  for (Value value : nothing) numbers.push_back(value);
  return static_cast<uint32_t>(numTotals++);
}

// Row by row: the processor adds all numbers of one at the same time, but waits for a sum that it has just written.
void XrefTotals::AddNumbers(const XrefRows& rows) {
  struct Added {
    const Value* values;
    Aggregation aggregation;
  };
  std::vector<Added> added;
  for (const auto& [column, aggregation] : columns.numbers) {
    // Entries count 1 each. Rows that are totals have their counts in the column, and these are
    // added up.
    const bool isCount = columns.rowsAreEntries && aggregation == Aggregation::Count;
    added.push_back({rows.GetNumbers(column, isCount), aggregation});
  }
  for (size_t i = 0; i < rows.GetCount(); i++) {
    Value* value = numbers.data() + room->totalsOfRows[i] * added.size();
    for (const auto& [values, aggregation] : added) Combine(aggregation, *value++, values[i]);
  }
}

void XrefTotals::AddNumbers(uint32_t total, const Value* added) {
  Value* value = numbers.data() + total * nothing.size();
  for (const XrefColumns::Number& number : columns.numbers) Combine(number.aggregation, *value++, *added++);
}

size_t XrefTotals::GetMemoryUsed() const {
  constexpr size_t slotsOfTotal = 2;
  // An estimate by the number of totals, not by the memory reserved. Three keys of one word and
  // two numbers make 12 + 16 + 2 * 8 = 44 bytes for each total.
  const size_t ofTotal = numWords * sizeof words[0] + nothing.size() * sizeof nothing[0] + slotsOfTotal * sizeof(Slot);
  size_t used = numTotals * ofTotal;
  for (const SetItems& items : itemsOfSets) used += items.GetMemoryUsed();
  return used;
}

void XrefTotals::Finish(const std::vector<const ItemTree*>& treesOfKeys, size_t keyWithoutRoot) {
  size_t numLevels = 0, firstTotalAbove = 0;
  // Each key with a tree is taken up through all totals so far, including those added for the keys
  // before it, which gives the combinations of levels.
  for (size_t key = 0; key < treesOfKeys.size(); key++) {
    if (!treesOfKeys[key]) continue;
    firstTotalAbove = numTotals;
    room->totalsAbove.resize(std::max(room->totalsAbove.size(), ++numLevels));
    AddLevels(key, *treesOfKeys[key], key != keyWithoutRoot, room->totalsAbove[numLevels - 1]);
  }
  room->ownersOfSets.clear();
  if (numLevels > 0) FindOwnersOfSets(firstTotalAbove, room->totalsAbove[numLevels - 1]);
  room->sets.resize(std::max(room->sets.size(), itemsOfSets.size()));
  for (size_t set = 0; set < itemsOfSets.size(); set++)
    room->sets[set].Make(itemsOfSets[set], std::span(room->totalsAbove).first(numLevels), numTotals);
}

// From the deepest level upwards: when a total is added to the one above it, all below it are already in it.
void XrefTotals::AddLevels(size_t key, const ItemTree& tree, bool withRoot, TotalsAbove& above) {
  std::vector<std::vector<uint32_t>>& totalsAtDepth = room->totalsAtDepth;
  for (std::vector<uint32_t>& totals : totalsAtDepth) totals.clear();
  for (uint32_t total = 0; total < numTotals; total++) {
    const uint32_t item = words[total * numWords + firstWords[key]];
    hasUnknownItems |= !tree.Contains(item);
    const size_t depth = tree.GetDepth(item);
    if (depth >= totalsAtDepth.size()) totalsAtDepth.resize(depth + 1);
    totalsAtDepth[depth].push_back(total);
  }

  above.assign(numTotals, noTotal);
  // With four depths this goes through 3, 2 and 1, so that depth 1 is added to depth 0. Without
  // the root it ends after 2.
  for (size_t depth = totalsAtDepth.size(); depth-- > (withRoot ? 1 : 2);) {
    const std::vector<uint32_t>& below = totalsAtDepth[depth];
    if (below.empty()) continue;
    const Keys keys = ReadKeys(*this, below);
    ChangeItems(key, [&](uint32_t item) { return tree.GetItemAbove(item); });
    FindTotals(keys, below.size());
    for (size_t i = 0; i < below.size(); i++) {
      above[below[i]] = room->totalsOfRows[i];
      AddNumbers(room->totalsOfRows[i], numbers.data() + below[i] * nothing.size());
    }
    // Totals that FindTotals has just added stand at the end and belong one depth higher. They are
    // noted there so that the next round takes them further up.
    while (above.size() < numTotals) {
      totalsAtDepth[depth - 1].push_back(static_cast<uint32_t>(above.size()));
      above.push_back(noTotal);
    }
  }
}

// Many totals above have one below them alone: a day in the month, and the month in the year. Their sets are not made
// again: the ways up lead past them.
void XrefTotals::FindOwnersOfSets(size_t firstTotalAbove, TotalsAbove& above) {
  std::vector<uint32_t>& ownersOfSets = room->ownersOfSets;
  ownersOfSets.assign(numTotals, noTotal);
  for (uint32_t total = 0; total < numTotals; total++) {
    // Those above come later, so the owner is known by now.
    uint32_t& owner = ownersOfSets[total];
    if (owner == noTotal) owner = total;
    if (above[total] == noTotal || above[total] < firstTotalAbove) continue;
    uint32_t& ownerAbove = ownersOfSets[above[total]];
    // The first total below passes its owner on; a second one makes the total above its own owner.
    // With 0 alone below 4, the owner of 4 is 0; with 1 there too it is 4.
    ownerAbove = ownerAbove == noTotal ? owner : above[total];
  }
  // Backwards, so that the way from `next` is already shortened. If 0 leads to 1 and 1 to 2, and 1
  // shares the sets of 0 while 2 has its own, then 0 leads straight to 2.
  for (size_t total = numTotals; total-- > 0;) {
    uint32_t& next = above[total];
    if (next != noTotal && ownersOfSets[next] != next) next = above[next];
  }
}

int64_t XrefTotals::GetKey(size_t total, size_t key) const {
  const uint32_t* word = words.data() + total * numWords + firstWords[key];
  if (columns.keys[key].integerBytes > 4) return static_cast<int64_t>(uint64_t{word[1]} << 32 | word[0]);
  // The sign is kept: the word 0xFFFFFFFF gives -1, while in a key of two words it is just the
  // lower half.
  return static_cast<int32_t>(word[0]);
}

void XrefTotals::Clear() {
  numTotals = 0;
  words.clear();
  numbers.clear();
  for (SetItems& items : itemsOfSets) items.Clear();
  ranges.assign(numWords, {});
  // Totals added without a search leave the slots untouched, and then there is nothing to empty.
  if (std::exchange(numInSlots, 0) > 0) slots.Clear();
}
