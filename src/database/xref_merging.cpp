/*
 * Rewrites a cross-reference table so that rows with the same keys become one. MergeXrefRows reads
 * the old table once for each part of the keys, lets RowMerger add up that part in memory, and
 * writes the totals to a new table beside the old one. Only when both are closed does the new one
 * take its place, and the caller then has to write a new mark.
 */
#include "database/xref_merging.h"

#include <vector>

#include "base/file_trees.h"
#include "database/table_access.h"
#include "database/totals_writer.h"
#include "engine/items/database_files.h"
#include "engine/items/integer_lists.h"
#include "engine/tables/table_cells.h"
#include "engine/tables/table_directory.h"
#include "engine/tables/xref_totals.h"

namespace {

constexpr size_t mostMergedRows = 1 << 20;  // that are in memory at a time

// Adds the rows of a group's table, with their sets.
class RowMerger {
 public:
  RowMerger(const XrefTable& xref, LocalFileTable& table)
      : members(GetXrefMembers(xref)), table(table), columns(MakeXrefColumns(xref, table)) {
    // The rows read here are totals already, unlike those of the main table.
    columns.rowsAreEntries = false;
    rows.Begin({&columns});
    totals.Begin(columns, room);
  }

  // The rows with the same keys are in the same part.
  const XrefTotals& MergePart(size_t part, size_t numParts) {
    // The result is the member that each call clears, so it has to be written before the next part
    // is merged.
    totals.Clear();
    std::vector<rownum_t> numbers;
    ForEachBlock(table, {}, [&](const char* row, rownum_t first, size_t count) {
      rows.Clear();
      numbers.clear();
      for (rownum_t i = first; i < first + count; i++, row += table.GetRowSize()) {
        if (numParts > 1 && HashKeys(row) % numParts != part) continue;
        rows.Add(row, table.GetRowSize(), 1);
        // Skipped rows leave gaps, so the number of each chosen row is kept at the same index as
        // the row itself. AddSets finds its lists by these.
        numbers.push_back(i);
      }
      // This must come before AddSets, which reads from the room to which total each row was
      // added.
      totals.AddRows(rows);
      AddSets(numbers);
    });
    // No trees are given, because the rows of a table with levels already include the totals of
    // these levels. Adding them again would count them twice.
    totals.Finish({});
    return totals;
  }

 private:
  uint64_t HashKeys(const char* row) const {
    uint64_t hash = 0;
    // Equal keys give equal hashes, so no key is split between parts. The upper half is returned
    // because the low bits of a product depend only on the low bits of its factors.
    for (const TableColumn& key : columns.keys) hash = (hash ^ ReadIntCell(row, key)) * 0x9E3779B97F4A7C15u;
    return hash >> 32;
  }
  void AddSets(const std::vector<rownum_t>& rowsInTable) {
    std::vector<uint32_t> totalsOfItems, items;
    for (colnum_t col = 0; col < members.size(); col++) {
      if (members[col].kind != XrefMember::Set) continue;
      totalsOfItems.clear();
      items.clear();
      IntegerLists& lists = table.GetSetColumnIntegerLists(col);
      for (size_t i = 0; i < rowsInTable.size(); i++) {
        IntegerLists::Cursor cursor;
        int32_t value = lists.GetFirst(table.GetSetCellListNum(rowsInTable[i], col), cursor);
        for (; value != IntegerLists::endOfList; value = lists.GetNext(cursor)) {
          // Each item of a list is paired with the total of its row, so lists of rows that became
          // one end up in one set.
          totalsOfItems.push_back(room.totalsOfRows[i]);
          items.push_back(value);
        }
      }
      totals.GetItemsOfSet(members[col].place).Add(totalsOfItems, items.data(), totals.GetNumTotals());
    }
  }

  const std::vector<XrefMember> members;
  LocalFileTable& table;
  XrefColumns columns;
  XrefRows rows;
  XrefTotals::Room room;
  XrefTotals totals;
};

}  // namespace

std::string GetNameWhileMerging(const XrefTable& xref) {
  return xref.name + "_merged";
}

uint64_t MergeXrefRows(DatabaseFiles& files, const XrefTable& xref) {
  const std::string newName = GetNameWhileMerging(xref);
  auto merged = NewXrefTable(files, xref, newName);
  TotalsWriter writer(xref, *merged);
  auto old = OpenLocalFileTable(files, xref.name, true);
  RowMerger merger(xref, *old);
  // A table of 3,000,000 rows gives 3,000,000 / 1,048,576 + 1 = 3 parts, and an empty one gives 1.
  // The hash spreads keys only roughly evenly, so a part can exceed the limit somewhat.
  const size_t numParts = old->GetNumRows() / mostMergedRows + 1;
  for (size_t part = 0; part < numParts; part++) writer.Write(merger.MergePart(part, numParts));
  const uint64_t numRows = merged->GetNumRows();
  merged->Close();
  old->Close();

  // Deleting it before the exchange matters: a run that is killed in between leaves a table
  // without a mark, which the next update makes anew.
  DeleteFileRetry(files.GetDirectory() + xref.markName);  // it does not fit the new table
  ReplaceTableDirectory(GetTableDirectory(files, xref.name), GetTableDirectory(files, newName));
  return numRows;
}
