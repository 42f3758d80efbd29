/*
 * Derives a group's table from its xref description and fills it with finished totals. The kind of
 * a column decides where its value lies: keys, numbers and sets are counted apart, in the order of
 * xref.columns, both in GetXrefMembers and in MakeXrefColumns. TotalsWriter pairs members with
 * table columns by index, so the table must have its columns in that order too, as NewXrefTable
 * makes them. Set numbers belong to the table and are remembered, so that equal sets need not be
 * stored again for each row.
 */
#include "database/totals_writer.h"

#include <algorithm>
#include <bit>

#include "base/errors.h"
#include "database/table_access.h"
#include "engine/items/database_files.h"
#include "engine/tables/table_cells.h"

namespace {

XrefMember::Kind GetKind(Aggregation aggregation) {
  if (aggregation == Aggregation::None) return XrefMember::Key;
  return aggregation == Aggregation::Unique ? XrefMember::Set : XrefMember::Number;
}

const char* GetColumnType(const XrefTable::Column& column) {
  switch (column.aggregation) {
    case Aggregation::None:
      return column.isItem ? "database_itemnum" : "int64";
    case Aggregation::Unique:
      return "set";
    case Aggregation::IntSum:
    case Aggregation::IntMax:
    case Aggregation::IntMin:
    case Aggregation::Count:
      return "int64";
    case Aggregation::Sum:
    case Aggregation::Max:
    case Aggregation::Min:
      return "float";
    default:
      throw PlainError("Aggregation type " + std::to_string(static_cast<int>(column.aggregation)) +
                       " not handled in xref build");
  }
}

}  // namespace

std::vector<XrefMember> GetXrefMembers(const XrefTable& xref) {
  std::vector<XrefMember> members;
  size_t numOfKind[3] = {};
  for (const XrefTable::Column& column : xref.columns) {
    XrefMember::Kind kind = GetKind(column.aggregation);
    // Columns of the kinds key, number, key, set get the places 0, 0, 1, 0.
    members.push_back({kind, numOfKind[kind]++});
  }
  return members;
}

XrefColumns MakeXrefColumns(const XrefTable& xref, LocalFileTable& table) {
  XrefColumns columns;
  for (const XrefTable::Column& column : xref.columns) {
    const TableColumn& found = table.RequireColumn(column.name);
    XrefMember::Kind kind = GetKind(column.aggregation);
    if (kind == XrefMember::Key) columns.keys.push_back(found);
    if (kind == XrefMember::Number) columns.numbers.push_back({found, column.aggregation});
    if (kind == XrefMember::Set) columns.sets.push_back(found);
  }
  return columns;
}

std::unique_ptr<LocalFileTable> NewXrefTable(DatabaseFiles& files, const XrefTable& xref, const std::string& name) {
  TableSchema schema;
  for (const XrefTable::Column& column : xref.columns)
    schema.push_back(MakeColumn(column.name, GetColumnType(column), column.databaseField));
  return NewLocalFileTable(files, schema, name);
}

// Both caches have an entry for every column, so that `col` can index them directly; those of
// columns without sets stay empty.
TotalsWriter::TotalsWriter(const XrefTable& xref, LocalFileTable& table)
    : members(GetXrefMembers(xref)), table(table), setsOfOne(members.size()), setsOfTotals(members.size()) {}

void TotalsWriter::Write(const XrefTotals& totals) {
  constexpr size_t rowsAtOnce = 1024;
  // Grows with the number of totals, up to 262144: 1000 totals give 1024. For no totals it is 1,
  // so the remainder in AddSet never divides by 0.
  recentSets = std::min<size_t>(std::bit_ceil(totals.GetNumTotals()), 1 << 18);
  // Owners are indices into the totals of this call, so nothing may be left from the last one.
  // setsOfOne may stay, as its numbers are those of the same table.
  for (std::vector<uint32_t>& sets : setsOfTotals) sets.clear();
  for (size_t first = 0; first < totals.GetNumTotals(); first += rowsAtOnce) {
    const size_t end = std::min(first + rowsAtOnce, totals.GetNumTotals());
    char* rows = table.AddRows(end - first);
    for (colnum_t col = 0; col < members.size(); col++) {
      char* row = rows;
      // Each column meets the totals in rising order. This is what puts the set of total n at
      // index n of setsOfTotals.
      for (size_t total = first; total < end; total++, row += table.GetRowSize()) WriteValue(row, col, totals, total);
    }
  }
}

void TotalsWriter::WriteValue(char* row, colnum_t col, const XrefTotals& totals, size_t total) {
  const XrefMember& member = members[col];
  const TableColumn& column = table.GetColumn(col);
  if (member.kind == XrefMember::Key) {
    WriteIntCell(row, column, totals.GetKey(total, member.place));
  } else if (member.kind == XrefMember::Set) {
    // A total may share the sets of another, which must come before it: if total 5 has owner 2, it
    // gets the number that was stored for total 2.
    const size_t owner = totals.GetOwnerOfSets(total);
    const bool isOwner = owner == total;
    setsOfTotals[col].push_back(isOwner ? AddSet(col, totals.GetSet(total, member.place)) : setsOfTotals[col][owner]);
    WriteIntCell(row, column, setsOfTotals[col].back());
  } else if (column.type == tct_float) {
    WriteCell(row, column, totals.GetFloat(total, member.place));
  } else {
    WriteIntCell(row, column, totals.GetInt(total, member.place));
  }
}

// Most sets have one value, such as the visitor of a host, and the same one in many rows: these share it, if it was
// written a short time ago.
uint32_t TotalsWriter::AddSet(colnum_t col, std::span<const int32_t> values) {
  // Empty sets and those with several values are not remembered here.
  if (values.size() != 1) return table.AddSet(col, values);
  // A new size changes the slots: with 1024 of them value 1500 is in slot 476, with 2048 in slot
  // 1500. An entry that is no longer found costs one more stored set, but never gives a wrong one.
  if (setsOfOne[col].size() < recentSets) setsOfOne[col].resize(recentSets);
  // A negative value becomes a large unsigned number before the remainder, so the slot is in
  // range.
  SetOfOne& recent = setsOfOne[col][values[0] % setsOfOne[col].size()];
  // Values that share a slot, such as 5 and 1029 among 1024, push each other out. The test for set
  // 0 is needed because an unused slot would otherwise match the value 0.
  if (recent.set == 0 || recent.value != values[0]) recent = {values[0], table.AddSet(col, values)};
  return recent.set;
}
