/*
 * Keeps many sets of numbers as run-encoded elements and joins the places where a list's values
 * can be: waiting values, changed lists in memory, and the files. An appended value goes to the
 * waiting values or straight to Add(), which extends the list's end with AppendRun() or sets the
 * value aside through AppendLate(). Reading needs AddWaiting() first; then GetElements() joins the
 * stored front part of a list with its elements in memory, and ReadRun() decodes them run by run.
 * Changed lists go to the files when memory runs short or in Save(), and Save() is what commits
 * them.
 */
#include "engine/items/integer_lists.h"

#include <algorithm>
#include <charconv>

#include "base/debug_output.h"
#include "base/errors.h"
#include "engine/items/item_nums.h"

// A list is a sequence of elements: a value, or the negated first value of a range and behind it the last one. Ranges
// never touch. 0 cannot begin a range: a run from 0 on is a 0 and the range from 1 on. So 0, 1, 2, 4, 6, 7 is 0 -1 2 4
// -6 7.

namespace {

// One less than endOfList, so that GetNext() can return endOfList without it being mistaken for a
// value.
constexpr int32_t largestValue = IntegerLists::endOfList - 1;

// Adds the values of a range that does not begin before the last one.
void AppendRun(std::vector<int32_t>& elements, int32_t first, int32_t last) {
  // Three cases: the new range lies within what is there and is dropped, it touches or overlaps
  // the last run and is joined to it, or it stands apart and is pushed as it is.
  if (!elements.empty()) {
    int32_t end = elements.back();
    if (last <= end) return;
    if (first <= end + 1) {
      // A negative element before the last one means that the last one ends a range, so moving
      // that end is enough: -6 7 and 8 become -6 8.
      if (elements.size() >= 2 && elements.end()[-2] < 0) {
        elements.back() = last;
        return;
      }
      // A single value turns into the start of a range: 4 and 5 become -4 5. A single 0 stays
      // where it is and the range begins at 1, so 0 and 1..3 become 0 -1 3.
      if (end > 0) elements.pop_back();
      first = std::max(end, 1);
    }
  }
  if (first == 0) {
    elements.push_back(0);
    if (last == 0) return;
    first = 1;
  }
  if (first < last) elements.push_back(-first);
  elements.push_back(last);
}

// Counts the capacity, not the size, since that is what the vector takes of the memory.
uint64_t BytesOf(const std::vector<int32_t>& elements) {
  return elements.capacity() * sizeof(int32_t);
}

}  // namespace

IntegerLists::IntegerLists(const std::string& directory, bool readOnly, const ListLimits& limits)
    : readOnly(readOnly), limits(limits) {
  // Without files every list lives in `pages` and new list numbers count from 0; with them the
  // count goes on where the files left it.
  if (directory.empty()) return;
  files.emplace(directory, readOnly);
  nextListNum = files->nextListNum;
}

// The list if it is in memory, or null.
IntegerLists::List* IntegerLists::FindLoaded(uint32_t listnum) const {
  size_t page = listnum / pageSize;
  if (page >= pages.size() || !pages[page] || !pages[page][listnum % pageSize].isLoaded) return nullptr;
  return &pages[page][listnum % pageSize];
}

// Takes the last two elements out of the file: ascending values change no others.
IntegerLists::List& IntegerLists::Load(uint32_t listnum) {
  size_t page = listnum / pageSize;
  // Grows to twice the page number, so that rising list numbers do not resize each time, but not
  // beyond the pages that 32-bit list numbers need. List 6400 is on page 100 and makes room for
  // 200 pages.
  if (page >= pages.size()) pages.resize(std::max(page + 1, std::min<size_t>(page * 2, UINT32_MAX / pageSize + 1)));
  if (!pages[page]) {
    pages[page] = std::make_unique<List[]>(pageSize);
    memoryUsed += pageSize * sizeof(List);
  }
  List& list = pages[page][listnum % pageSize];
  if (files) {
    std::span<const int32_t> elements = files->GetElements(files->GetEntry(listnum));
    // Two elements are enough because AppendRun() looks at the last one and the sign of the one
    // before. The rest stays in the file and is only counted in `kept`. A list that has elements
    // therefore has some in `added`, and an empty `added` means an empty list.
    list.kept = static_cast<uint32_t>(elements.size() - std::min<size_t>(elements.size(), 2));
    list.added.assign(elements.begin() + list.kept, elements.end());
    memoryUsed += BytesOf(list.added);
  }
  list.isLoaded = true;
  return list;
}

void IntegerLists::Append(uint32_t listnum, int32_t value) {
  CheckWritable();
  if (value < 0 || value > largestValue) throw InternalError();
  // Low list numbers skip the waiting values. The path depends on the list number alone, so the
  // values of one list all take the same one.
  if (listnum < WaitingValues::blockSize) return Add(listnum, value, value);
  waiting.Add({listnum, value});
  if (waiting.GetNumInMemory() < limits.waitingValues) return;
  // Once the lists take more than half of their memory, the waiting values go to a file in place
  // of making the lists grow further. Without files they can only go into the lists.
  if (files && memoryUsed > limits.bytes / 2) {
    waiting.MoveToFile(files->GetDirectory());
  } else {
    AddWaiting();
  }
}

void IntegerLists::CheckWritable() {
  if (readOnly)
    throw PlainError("Internal Error: Write attempted to read-only IntegerLists object (" + GetName() + ")");
}

// Whoever reads a list or changes it otherwise calls this before.
void IntegerLists::AddWaiting() {
  if (waiting.IsEmpty()) return;
  // Calls Add() and not Append(), which would put the values back among the waiting ones.
  waiting.TakeAll([&](ListValue added) { Add(added.listnum, added.value, added.value); });
}

void IntegerLists::Add(uint32_t listnum, int32_t first, int32_t last) {
  // Must come before a List is looked up, because it destroys the loaded ones. The limit is
  // checked before adding, so one call may exceed it.
  if (files && memoryUsed > limits.bytes) MakeRoomInMemory();
  isChanged = true;
  List* loaded = FindLoaded(listnum);
  // Load() is for lists that are not loaded: it would replace the changes of a loaded one by what
  // the file has.
  List& list = loaded ? *loaded : Load(listnum);
  while (!list.added.empty() && first < list.added.back() && first <= last) AppendLate(listnum, list, first++);
  if (first > last) return;
  // Taken after the loop, since AppendLate() may replace `added` and accounts for that itself.
  // With 5 9 in the list, 3..12 gives 3 to 8 to AppendLate() and leaves 9..12 to be joined to the
  // 9.
  uint64_t before = BytesOf(list.added);
  AppendRun(list.added, first, last);
  memoryUsed += BytesOf(list.added) - before;
}

void IntegerLists::MakeRoomInMemory() {
  DebugLine(Debug::Queries, "Maximum memory exceeded for IntegerLists ", GetName(), " (used=", memoryUsed,
            "; max=", limits.bytes, ")");
  // Writes without a commit and leaves `isChanged` alone, so that a later Save() still commits
  // these lists.
  WriteLists(false);
  ForgetLists();
}

// Values that come out of order are gathered, so that sorting them in takes little time for each.
void IntegerLists::AppendLate(uint32_t listnum, List& list, int32_t value) {
  // The caller passes values below the last element, so comparing with the start of the range is
  // enough: in -6 9, a 7 is already there.
  bool isInLastRange = list.added.size() >= 2 && list.added.end()[-2] < 0 && value >= -list.added.end()[-2];
  if (isInLastRange) return;
  if (!list.late) list.late = std::make_unique<std::vector<int32_t>>();
  // Catches only repeats that follow each other; other duplicates fall away when the values are
  // sorted in.
  if (!list.late->empty() && list.late->back() == value) return;
  uint64_t before = BytesOf(*list.late);
  list.late->push_back(value);
  memoryUsed += BytesOf(*list.late) - before;
  // Sorting in reads the whole list, so the number of values to wait for grows with it: 1000
  // elements allow 564 late values, and the next one starts the merge.
  if (list.late->size() > 64 + (list.kept + list.added.size()) / 2) SortLateValuesIn(listnum, list);
}

void IntegerLists::SortLateValuesIn(uint32_t listnum, List& list) {
  // Taken out of the list first: ReadRun() below calls GetElements(), which would come back here
  // while `late` is set.
  std::unique_ptr<std::vector<int32_t>> late = std::move(list.late);
  memoryUsed -= BytesOf(*late) + BytesOf(list.added);
  std::ranges::sort(*late);

  std::vector<int32_t> merged;
  merged.reserve(list.kept + list.added.size() + late->size());
  auto value = late->begin();
  Cursor cursor = {listnum};
  while (ReadRun(cursor)) {
    // Late values below the next run go before it. One that lies in a run already merged is
    // dropped by AppendRun(), as its end is not beyond the last element.
    for (; value != late->end() && *value < cursor.next; ++value) AppendRun(merged, *value, *value);
    AppendRun(merged, cursor.next, cursor.last);
  }
  // None is left behind the last range: late values are below it.
  list.kept = 0;
  list.added = std::move(merged);
  memoryUsed += BytesOf(list.added);
}

// Gives views, not copies: a change to the list can make them invalid. Late values are sorted in
// first, but waiting ones are not, which is left to the caller.
IntegerLists::Elements IntegerLists::GetElements(uint32_t listnum) {
  List* list = FindLoaded(listnum);
  if (list && list->late) SortLateValuesIn(listnum, *list);
  if (!files) return {{}, list ? std::span<const int32_t>(list->added) : std::span<const int32_t>()};
  std::span<const int32_t> stored = files->GetElements(files->GetEntry(listnum));
  return list ? Elements{stored.first(list->kept), list->added} : Elements{stored, {}};
}

// The next range of a list; a single value is a range as well. False at the end.
bool IntegerLists::ReadRun(Cursor& cursor) {
  // Fetched anew on each call. The cursor holds a position and no pointer, so it survives when
  // other lists are changed or moved out of memory between two calls.
  Elements elements = GetElements(cursor.listnum);
  while (cursor.position < elements.size()) {
    int32_t element = elements[cursor.position++];
    cursor.next = cursor.last = std::abs(element);
    if (element >= 0) return true;
    if (cursor.position == elements.size())
      throw PlainError("Internal: listnum=" + std::to_string(cursor.listnum) + " in IntegerLists " + GetName() +
                       " ends with " + std::to_string(element) + ", which is the start of a range");
    cursor.last = elements[cursor.position++];
    // A pair whose end is below its start is passed over.
    if (cursor.last >= cursor.next) return true;
  }
  return false;
}

int32_t IntegerLists::GetFirst(uint32_t listnum, Cursor& cursor) {
  // GetNext() does not do this, so waiting values are taken in once, before the reading begins.
  AddWaiting();
  cursor = {listnum};
  return GetNext(cursor);
}

uint64_t IntegerLists::CountValues(uint32_t listnum) {
  AddWaiting();
  uint64_t count = 0;
  for (Cursor cursor = {listnum}; ReadRun(cursor);) count += cursor.last - cursor.next + 1;
  return count;
}

int32_t IntegerLists::GetMaxValue(uint32_t listnum) {
  AddWaiting();
  Elements elements = GetElements(listnum);
  // The last element is a single value or the end of a range, hence the greatest value. A list
  // that holds just 0 gives 0 too.
  return elements.size() == 0 ? 0 : elements[elements.size() - 1];
}

bool IntegerLists::ListIsEmpty(uint32_t listnum) {
  AddWaiting();
  return GetElements(listnum).size() == 0;
}

// An upper bound for loops, not a count of lists in use: whole pages are counted, and loading a
// list can raise it.
uint32_t IntegerLists::GetNumLists() const {
  return std::max<uint32_t>(files ? files->GetNumLists() : 0, static_cast<uint32_t>(pages.size() * pageSize));
}

uint32_t IntegerLists::CountNonEmptyLists() {
  AddWaiting();
  uint32_t count = 0;
  for (uint32_t n = 0; n < GetNumLists(); n++) count += !ListIsEmpty(n);
  return count;
}

uint32_t IntegerLists::AllocateListNum() {
  CheckWritable();
  // Makes Save() store the new count even if nothing is written to the list.
  isChanged = true;
  return nextListNum++;
}

uint32_t IntegerLists::AddList(std::span<const int32_t> values) {
  // The values ascend, so the first and the last one bound the others.
  if (!values.empty() && (values.front() < 0 || values.back() > largestValue)) throw InternalError();
  uint32_t listnum = AllocateListNum();
  if (listnum == 0) listnum = AllocateListNum();
  encoded.clear();
  for (size_t first = 0, next; first < values.size(); first = next) {
    // Finds the end of a run of consecutive values, so that AppendRun() is called once for each
    // run: 3 4 5 9 becomes -3 5 9.
    for (next = first + 1; next < values.size() && values[next] == values[next - 1] + 1;) next++;
    AppendRun(encoded, values[first], values[next - 1]);
  }
  if (files) {
    files->WriteWhole(listnum, encoded);
  } else if (!encoded.empty()) {
    List& list = Load(listnum);
    list.added = encoded;
    memoryUsed += BytesOf(list.added);
  }
  return listnum;
}

void IntegerLists::ClearList(uint32_t listnum) {
  CheckWritable();
  // Also brings waiting and late values into the list, so that none of them turns up after the
  // clearing.
  if (ListIsEmpty(listnum)) return;
  isChanged = true;
  List* loaded = FindLoaded(listnum);
  // A stored list has to be loaded to be cleared: the empty one in memory then hides it until it
  // is written.
  List& list = loaded ? *loaded : Load(listnum);
  memoryUsed -= BytesOf(list.added);
  list.kept = 0;
  list.added = {};
}

// The text may come from another server, and its values are used as places in tables.
void IntegerLists::SetListFromString(uint32_t listnum, std::string_view text) {
  const std::string invalid = "Internal: invalid format for Itemnums in Meta ESQ string; ";
  auto charAt = [&](size_t i) { return i < text.size() ? std::string(1, text[i]) : std::string(); };
  // Values are added as they are read, so an error further on leaves those before it in the list.
  ClearList(listnum);
  if (!text.starts_with('{')) throw PlainError(invalid + "expected '{', found '" + charAt(0) + "'");

  int64_t previous = -1;
  int64_t rangeStart = -1;  // of a range whose end is still to come
  // Past the end of the text charAt() gives an empty string, so a missing '}' does not end the
  // loop but leads to an error below. In {1;-3;5}, 1 is added alone, -3 sets `rangeStart` to 3,
  // and 5 adds 3..5.
  for (size_t i = 1; charAt(i) != "}";) {
    bool isRangeStart = charAt(i) == "-";
    i += isRangeStart;
    uint64_t value = 0;
    const char* start = text.data() + std::min(i, text.size());
    auto [end, error] = std::from_chars(start, text.data() + text.size(), value);
    if (end == start && !isRangeStart) throw PlainError(invalid + "no further integers found, but no '}' found");
    i += end - start;
    // Starting from -1, `previous` lets 0 through. Since each number must exceed the one before,
    // the end of a range is above its start.
    if (error == std::errc::result_out_of_range || value > largestValue || static_cast<int64_t>(value) <= previous)
      throw PlainError(invalid + "found " + std::string(start, end) + ", which is too large or out of order");
    previous = static_cast<int64_t>(value);
    // -0 counts as a plain 0, as no range begins there.
    if (isRangeStart && value > 0) {
      if (rangeStart >= 0) throw PlainError(invalid + "a range has no end");
      rangeStart = previous;
    } else {
      Add(listnum, static_cast<int32_t>(rangeStart >= 0 ? rangeStart : previous), static_cast<int32_t>(previous));
      rangeStart = -1;
    }
    if (charAt(i) == ";") {
      i++;
    } else if (charAt(i) != "}") {
      throw PlainError(invalid + "expected ';' or '}' after integer; found '" + charAt(i) + "'");
    }
  }
  if (rangeStart >= 0) throw PlainError(invalid + "a range has no end");
}

void IntegerLists::PrintValue(uint32_t listnum, std::ostream& out) {
  AddWaiting();
  Elements elements = GetElements(listnum);
  // Elements are printed with their signs, which is the form that SetListFromString() reads
  // between braces.
  for (size_t i = 0; i < elements.size(); i++) out << (i == 0 ? "" : ";") << elements[i];
}

void IntegerLists::Save() {
  // Comes before the test because adding the waiting values is what sets `isChanged` for them.
  AddWaiting();
  if (!files || !isChanged) return;
  WriteLists(true);
  files->nextListNum = nextListNum;
  files->Commit();
  ForgetLists();
  isChanged = false;
}

// Whoever calls this must forget the lists afterwards: `kept` counts elements of the list as it
// was stored before the write.
void IntegerLists::WriteLists(bool commitFollows) {
  for (size_t page = 0; page < pages.size(); page++) {
    if (!pages[page]) continue;
    for (uint32_t i = 0; i < pageSize; i++) {
      List& list = pages[page][i];
      if (!list.isLoaded) continue;
      uint32_t listnum = static_cast<uint32_t>(page * pageSize) + i;
      if (list.late) SortLateValuesIn(listnum, list);
      files->Write(listnum, list.kept, list.added, commitFollows);
    }
  }
}

void IntegerLists::ForgetLists() {
  pages.clear();
  memoryUsed = 0;
}

void IntegerLists::SaveToDirectory(const std::string& directory) {
  // Must precede opening the files: with them open, Load() would mix in what the directory already
  // holds.
  AddWaiting();
  files.emplace(directory, false);
  for (uint32_t n = 0; n < files->GetNumLists(); n++) {
    // Empties the lists in the directory that have no counterpart here.
    if (!FindLoaded(n)) files->Write(n, 0, {}, false);
  }
  readOnly = false;
  isChanged = true;
  Save();
}

// --- Taking values from other lists, under other numbers and out of flags.

void IntegerLists::AppendListFrom(uint32_t listnum, IntegerLists& other, uint32_t otherListnum,
                                  std::span<const int32_t> map) {
  CheckWritable();
  AddWaiting();
  other.AddWaiting();
  if (!map.empty()) {
    // The mapped values are a copy, so source and target may be the same list, which then keeps
    // its old values as well.
    for (int32_t value : other.GetMappedValues(otherListnum, map)) Add(listnum, value, value);
  } else if (&other != this || otherListnum != listnum) {
    for (Cursor cursor = {otherListnum}; other.ReadRun(cursor);) Add(listnum, cursor.next, cursor.last);
  }
}

void IntegerLists::RenumberValues(std::span<const int32_t> map) {
  CheckWritable();
  AddWaiting();
  // Fixed before the loop, as clearing a list may load it and add pages.
  uint32_t numLists = GetNumLists();
  for (uint32_t n = 0; n < numLists; n++) {
    if (ListIsEmpty(n)) continue;
    std::vector<int32_t> values = GetMappedValues(n, map);
    ClearList(n);
    // A map may send two values to one number; Add() drops the second.
    for (int32_t value : values) Add(n, value, value);
  }
}

// In ascending order, in which they are added fastest.
std::vector<int32_t> IntegerLists::GetMappedValues(uint32_t listnum, std::span<const int32_t> map) {
  std::vector<int32_t> values;
  for (Cursor cursor = {listnum}; ReadRun(cursor);) {
    // The last value is the greatest of its run, so this covers the whole slice of the map that is
    // copied next.
    if (static_cast<size_t>(cursor.last) >= map.size()) throw InternalError();
    values.insert(values.end(), map.begin() + cursor.next, map.begin() + cursor.last + 1);
  }
  std::ranges::sort(values);
  if (!values.empty() && (values.front() < 0 || values.back() >= endOfList)) throw InternalError();
  return values;
}

void IntegerLists::SetListFromFlags(uint32_t listnum, const std::vector<bool>& flags) {
  ClearList(listnum);
  for (size_t value = 0; value < flags.size(); value++) {
    if (flags[value]) Append(listnum, static_cast<int32_t>(value));
  }
}

void IntegerLists::GatherLeavesRecursive(uint32_t listnum, std::vector<bool>& flags, bool leavesOnly) {
  // A stack of lists still to be read takes the place of recursion, so a deep tree cannot exhaust
  // the call stack.
  std::vector<uint32_t> parents = {listnum};
  std::vector<bool> isKnownParent(flags.size());  // a damaged tree may lead back to its top
  while (!parents.empty()) {
    Cursor cursor;
    uint32_t parent = parents.back();
    parents.pop_back();
    for (int32_t child = GetFirst(parent, cursor); child != endOfList; child = GetNext(cursor)) {
      if (static_cast<size_t>(child) >= flags.size()) throw InternalError();
      if (!leavesOnly || ListIsEmpty(child)) {
        flags[child] = true;
      } else if (!isKnownParent[child]) {
        isKnownParent[child] = true;
        parents.push_back(child);
      }
    }
  }
}

// --- What the actions that print a database show of its lists.

IntegerLists::Statistics IntegerLists::GetListsStatistics() {
  AddWaiting();
  Statistics statistics;
  // Counts elements, not values: a range takes two however long it is.
  for (uint32_t n = 0; n < GetNumLists(); n++) statistics.used += 16 + sizeof(int32_t) * GetElements(n).size();
  statistics.allocated = statistics.used + (files ? files->GetPoolSize() : 0);
  return statistics;
}

void IntegerLists::Dump(std::ostream& out) {
  out << "Dump of " << GetName() << "; arrayMax=" << GetNumLists()
      << ", poolSize=" << (files ? files->GetPoolSize() : 0) << "\n";
  for (uint32_t n = 0; n < GetNumLists(); n++) {
    if (ListIsEmpty(n)) continue;
    // The length is that of the elements too. A list of 1, 3, 4 and 5 shows length=3, then 1 3-5
    // and the raw form [1;-3;5].
    out << "listnum=" << n << ", length=" << GetElements(n).size() << ": ";
    for (Cursor cursor = {n}; ReadRun(cursor);) {
      out << cursor.next;
      if (cursor.last != cursor.next) out << "-" << cursor.last;
      out << " ";
    }
    out << "[";
    PrintValue(n, out);
    out << "]\n";
  }
}

void IntegerLists::PrintHierarchy(const std::string& fieldName, ItemNums& items) {
  auto textOf = [&](uint32_t itemnum) {
    const char* text = items.GetItemFromNum(itemnum);
    return "\"" + std::string(text ? text : "") + "\" (" + std::to_string(itemnum) + ")";
  };
  DebugLine(Debug::Always, "The sub", fieldName, "s hierarchy:\n");
  // List numbers are item numbers here, and 0 is left out.
  for (uint32_t n = 1; n < GetNumLists(); n++) {
    if (ListIsEmpty(n)) continue;
    DebugLine(Debug::Always, "Sub", fieldName, "s of ", textOf(n), ":");
    Cursor cursor;
    for (int32_t v = GetFirst(n, cursor); v != endOfList; v = GetNext(cursor))
      DebugLine(Debug::Always, "  ", textOf(v));
    DebugLine(Debug::Always, "");
  }
}
