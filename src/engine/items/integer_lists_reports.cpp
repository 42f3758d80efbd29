/*
 * Writes out the lists for a reader: their size in bytes, their contents as runs of numbers, and a
 * tree in which list n holds the item numbers below item n.
 */
#include "base/debug_output.h"
#include "engine/items/integer_lists.h"
#include "engine/items/item_nums.h"

// What the actions that print a database show of its lists.

IntegerLists::Statistics IntegerLists::GetListsStatistics() {
  AddWaiting();
  Statistics statistics;
  // An empty list still counts 16 bytes; one of three elements counts 16 + 3 * 4 = 28.
  for (uint32_t n = 0; n < GetNumLists(); n++) statistics.used += 16 + sizeof(int32_t) * GetElements(n).size();
  statistics.allocated = statistics.used + (files ? files->GetPoolSize() : 0);
  return statistics;
}

void IntegerLists::Dump(std::ostream& out) {
  out << "Dump of " << GetName() << "; arrayMax=" << GetNumLists()
      << ", poolSize=" << (files ? files->GetPoolSize() : 0) << "\n";
  for (uint32_t n = 0; n < GetNumLists(); n++) {
    if (ListIsEmpty(n)) continue;
    out << "listnum=" << n << ", length=" << GetElements(n).size() << ": ";
    for (Cursor cursor = {n}; ReadRun(cursor);) {
      out << cursor.next;
      // A run from 7 to 9 prints as "7-9", a run of one number as "7".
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
    // Null for a number without a text, from which no std::string can be made.
    const char* text = items.GetItemFromNum(itemnum);
    return "\"" + std::string(text ? text : "") + "\" (" + std::to_string(itemnum) + ")";
  };
  DebugLine(Debug::Always, "The sub", fieldName, "s hierarchy:\n");
  // Starts at 1 because GetItemFromNum throws for 0.
  for (uint32_t n = 1; n < GetNumLists(); n++) {
    if (ListIsEmpty(n)) continue;
    DebugLine(Debug::Always, "Sub", fieldName, "s of ", textOf(n), ":");
    Cursor cursor;
    for (int32_t v = GetFirst(n, cursor); v != endOfList; v = GetNext(cursor))
      DebugLine(Debug::Always, "  ", textOf(v));
    DebugLine(Debug::Always, "");
  }
}
