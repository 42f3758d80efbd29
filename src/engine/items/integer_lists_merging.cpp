/*
 * Carries values between lists under new numbers and turns flags into lists and lists into flags.
 * Mapped values pass through GetMappedValues(), which copies them out sorted before
 * AppendListFrom() or RenumberValues() changes a list. Flags are indexed by value, so they must
 * reach as far as the greatest value met.
 */
#include <algorithm>

#include "base/errors.h"
#include "engine/items/integer_lists.h"

// Taking values from other lists, under other numbers and out of flags.

void IntegerLists::AppendListFrom(uint32_t listnum, IntegerLists& other, uint32_t otherListnum,
                                  std::span<const int32_t> map) {
  CheckWritable();
  AddWaiting();
  other.AddWaiting();
  if (!map.empty()) {
    for (int32_t value : other.GetMappedValues(otherListnum, map)) Add(listnum, value, value);
  } else if (&other != this || otherListnum != listnum) {
    // Copies run by run, so a long range costs one Add(). A list merged into itself is skipped, as
    // it would gain nothing.
    for (Cursor cursor = {otherListnum}; other.ReadRun(cursor);) Add(listnum, cursor.next, cursor.last);
  }
}

void IntegerLists::RenumberValues(std::span<const int32_t> map) {
  CheckWritable();
  AddWaiting();
  uint32_t numLists = GetNumLists();
  for (uint32_t n = 0; n < numLists; n++) {
    if (ListIsEmpty(n)) continue;
    // Copied before ClearList() removes the originals. A value outside the map throws here, when
    // earlier lists are already renumbered.
    std::vector<int32_t> values = GetMappedValues(n, map);
    ClearList(n);
    for (int32_t value : values) Add(n, value, value);
  }
}

// In ascending order, in which they are added fastest.
std::vector<int32_t> IntegerLists::GetMappedValues(uint32_t listnum, std::span<const int32_t> map) {
  std::vector<int32_t> values;
  for (Cursor cursor = {listnum}; ReadRun(cursor);) {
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
  std::vector<uint32_t> parents = {listnum};
  std::vector<bool> isKnownParent(flags.size());  // a damaged tree may lead back to its top
  while (!parents.empty()) {
    Cursor cursor;
    uint32_t parent = parents.back();
    parents.pop_back();
    for (int32_t child = GetFirst(parent, cursor); child != endOfList; child = GetNext(cursor)) {
      if (static_cast<size_t>(child) >= flags.size()) throw InternalError();
      // Without `leavesOnly` nothing is pushed, so just the direct children are flagged. With it,
      // a child whose list is empty is a leaf.
      if (!leavesOnly || ListIsEmpty(child)) {
        flags[child] = true;
      } else if (!isKnownParent[child]) {
        isKnownParent[child] = true;
        parents.push_back(child);
      }
    }
  }
}
