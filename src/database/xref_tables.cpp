#include "database/xref_tables.h"

#include <algorithm>
#include <bit>
#include <mutex>
#include <thread>

#include "base/errors.h"
#include "base/file_trees.h"
#include "config/database_fields.h"
#include "database/parallel_jobs.h"
#include "database/table_access.h"
#include "database/upkeep_mark.h"
#include "engine/items/database_files.h"
#include "engine/items/integer_lists.h"
#include "engine/tables/item_tree.h"
#include "engine/tables/table_cells.h"
#include "engine/tables/table_directory.h"
#include "engine/tables/xref_totals.h"

namespace {

constexpr size_t mostMergedRows = 1 << 20;  // that are in memory at a time

// What a column is in XrefTotals.
struct Member {
  enum Kind { Key, Number, Set };

  Kind kind;
  size_t place;  // among those of its kind
};

Member::Kind GetKind(Aggregation aggregation) {
  if (aggregation == Aggregation::None) return Member::Key;
  return aggregation == Aggregation::Unique ? Member::Set : Member::Number;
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

std::vector<Member> GetMembers(const XrefTable& xref) {
  std::vector<Member> members;
  size_t numOfKind[3] = {};
  for (const XrefTable::Column& column : xref.columns) {
    Member::Kind kind = GetKind(column.aggregation);
    members.push_back({kind, numOfKind[kind]++});
  }
  return members;
}

// Where the columns are in the main table, or in the group's own.
XrefColumns MakeXrefColumns(RunContext& ctx, const XrefTable& xref, LocalFileTable& table) {
  XrefColumns columns;
  for (const XrefTable::Column& column : xref.columns) {
    const TableColumn& found = table.RequireColumn(ctx, column.name);
    Member::Kind kind = GetKind(column.aggregation);
    if (kind == Member::Key) columns.keys.push_back(found);
    if (kind == Member::Number) columns.numbers.push_back({found, column.aggregation});
    if (kind == Member::Set) columns.sets.push_back(found);
  }
  return columns;
}

std::unique_ptr<LocalFileTable> NewXrefTable(RunContext& ctx, DatabaseFiles& files, const XrefTable& xref,
                                             const std::string& name) {
  std::vector<NewColumn> columns;
  for (const XrefTable::Column& column : xref.columns)
    columns.push_back({column.name, GetColumnType(column), column.databaseField});
  return NewTable(ctx, files, name, columns);
}

// Writes totals into the rows of a group's table.
class TotalsWriter {
 public:
  TotalsWriter(RunContext& ctx, const XrefTable& xref, LocalFileTable& table)
      : ctx(ctx), members(GetMembers(xref)), table(table), setsOfOne(members.size()) {}

  void Write(const XrefTotals& totals) {
    recentSets = std::min<size_t>(std::bit_ceil(totals.GetNumTotals()), 1 << 20);
    for (size_t total = 0; total < totals.GetNumTotals(); total++) {
      char* row = table.AddRows(ctx, 1);
      for (colnum_t col = 0; col < members.size(); col++) {
        const Member& member = members[col];
        const TableColumn& column = table.GetColumn(col);
        if (member.kind == Member::Key) {
          WriteIntCell(row, column, totals.GetKey(total, member.place));
        } else if (member.kind == Member::Set) {
          WriteIntCell(row, column, AddSet(col, totals.GetSet(total, member.place)));
        } else if (column.type == tct_float) {
          WriteCell(row, column, totals.GetFloat(total, member.place));
        } else {
          WriteIntCell(row, column, totals.GetInt(total, member.place));
        }
      }
    }
  }

 private:
  struct SetOfOne {
    int32_t value = 0;
    uint32_t set = 0;  // 0 for none
  };

  // Most sets have one value, such as the visitor of a host, and the same one in many rows: these share it, if it was
  // written a short time ago.
  uint32_t AddSet(colnum_t col, std::span<const int32_t> values) {
    if (values.size() != 1) return table.AddSet(ctx, col, values);
    if (setsOfOne[col].size() < recentSets) setsOfOne[col].resize(recentSets);
    SetOfOne& recent = setsOfOne[col][values[0] % setsOfOne[col].size()];
    if (recent.set == 0 || recent.value != values[0]) recent = {values[0], table.AddSet(ctx, col, values)};
    return recent.set;
  }

  RunContext& ctx;
  const std::vector<Member> members;
  LocalFileTable& table;
  std::vector<std::vector<SetOfOne>> setsOfOne;  // by column and value
  size_t recentSets = 0;                         // that each column remembers at least
};

// The levels of the keys.
struct Trees {
  std::vector<std::unique_ptr<LocalFileTable>> tables;
  std::vector<std::unique_ptr<ItemTree>> trees;
  std::vector<const ItemTree*> ofKeys;
};

Trees OpenTrees(RunContext& ctx, DatabaseFiles& files, const XrefTable& xref) {
  Trees opened;
  for (const XrefTable::Column& column : xref.columns) {
    if (!xref.hasLevels || column.aggregation != Aggregation::None) continue;
    opened.tables.push_back(OpenLocalFileTable(ctx, files, column.subitems, true));
    opened.trees.push_back(std::make_unique<ItemTree>(ctx, *opened.tables.back()));
    opened.ofKeys.push_back(opened.trees.back().get());
  }
  return opened;
}

// Adds the rows of a group's table, with their sets.
class RowMerger {
 public:
  RowMerger(RunContext& ctx, const XrefTable& xref, LocalFileTable& table)
      : ctx(ctx),
        members(GetMembers(xref)),
        table(table),
        columns(MakeXrefColumns(ctx, xref, table)),
        totals(OfTotals(columns)) {}

  // The rows with the same keys are in the same part.
  const XrefTotals& MergePart(size_t part, size_t numParts) {
    totals.Clear();
    ForEachBlock(ctx, table, {}, [&](const char* row, rownum_t first, size_t count) {
      for (rownum_t i = first; i < first + count; i++, row += table.GetRowSize()) {
        if (numParts > 1 && HashKeys(row) % numParts != part) continue;
        totals.AddRows(row, table.GetRowSize(), 1);
        AddSets(i, totals.GetTotalsOfLastRows()[0]);
      }
    });
    totals.Finish({});
    return totals;
  }

 private:
  uint64_t HashKeys(const char* row) const {
    uint64_t hash = 0;
    for (const TableColumn& key : columns.keys) hash = (hash ^ ReadIntCell(row, key)) * 0x9E3779B97F4A7C15u;
    return hash >> 32;
  }
  void AddSets(rownum_t row, uint32_t total) {
    for (colnum_t col = 0; col < members.size(); col++) {
      if (members[col].kind != Member::Set) continue;
      IntegerLists& lists = table.GetSetColumnIntegerLists(ctx, col);
      IntegerLists::Cursor cursor;
      int32_t value = lists.GetFirst(ctx, table.GetSetCellListNum(ctx, row, col), cursor);
      for (; value != IntegerLists::endOfList; value = lists.GetNext(cursor))
        totals.AddToSet(members[col].place, total, value);
    }
  }
  static XrefColumns OfTotals(XrefColumns columns) {
    columns.rowsAreEntries = false;
    return columns;
  }

  RunContext& ctx;
  const std::vector<Member> members;
  LocalFileTable& table;
  XrefColumns columns;
  XrefTotals totals;
};

// Each update adds rows for keys that the table already has. When it has grown to twice its size, they become one
// again, which costs about as much as the updates did.
uint64_t MergeRows(RunContext& ctx, DatabaseFiles& files, const XrefTable& xref) {
  const std::string newName = xref.name + "_merged";
  auto merged = NewXrefTable(ctx, files, xref, newName);
  TotalsWriter writer(ctx, xref, *merged);
  auto old = OpenLocalFileTable(ctx, files, xref.name, true);
  RowMerger merger(ctx, xref, *old);
  const size_t numParts = old->GetNumRows() / mostMergedRows + 1;
  for (size_t part = 0; part < numParts; part++) writer.Write(merger.MergePart(part, numParts));
  const uint64_t numRows = merged->GetNumRows();
  merged->Close(ctx);
  old->Close(ctx);

  DeleteFileRetry(files.GetDirectory() + xref.markName);  // it does not fit the new table
  ReplaceTableDirectory(GetTableDirectory(files, xref.name), GetTableDirectory(files, newName));
  return numRows;
}

// Many rows are added up in several parts at once. A key can have a row from each of them.
std::vector<RowRange> DivideRows(RowRange all) {
  constexpr rownum_t manyRows = 250'000, mostParts = 3;
  const bool isWorthIt = std::thread::hardware_concurrency() >= 4;
  const rownum_t count = isWorthIt ? std::clamp<rownum_t>((all.end - all.first) / manyRows, 1, mostParts) : 1;
  std::vector<RowRange> parts;
  for (rownum_t i = 0; i < count; i++) {
    const rownum_t first = parts.empty() ? all.first : parts.back().end;
    parts.push_back({first, first + (all.end - first) / (count - i)});
  }
  return parts;
}

// Adds the totals of the rows that the table does not cover yet.
void AddNewRows(RunContext& ctx, DatabaseFiles& files, const XrefTable& xref, LocalFileTable& mainTable,
                UpkeepMark& mark) {
  const bool isNew = mark.settings.empty();
  auto table = isNew ? nullptr : OpenToContinue(ctx, files, xref.name, mark.tableRows);
  if (isNew) {
    DeleteFileRetry(files.GetDirectory() + xref.markName);
    mark = {.settings = xref.Describe()};
    table = NewXrefTable(ctx, files, xref, xref.name);
  }

  TotalsWriter writer(ctx, xref, *table);
  const Trees trees = OpenTrees(ctx, files, xref);
  const XrefColumns columns = MakeXrefColumns(ctx, xref, mainTable);
  std::mutex writing;
  const std::vector<RowRange> parts = DivideRows({mark.covered, mainTable.GetNumRows()});
  std::vector<Job> jobs;
  for (const RowRange& part : parts) {
    jobs.push_back([&](RunContext& ctx) {
      XrefTotals totals(columns);
      ForEachBlock(ctx, mainTable, part, [&](const char* rows, rownum_t first, size_t count) {
        totals.AddRows(rows, mainTable.GetRowSize(), count);
        if (first + count < part.end && !totals.IsFull(parts.size())) return;
        totals.Finish(trees.ofKeys);
        if (totals.HasUnknownItems()) throw Error("$lang_messages.ERROR_ENTRIES_DAMAGED", {xref.profile});
        std::lock_guard lock(writing);
        writer.Write(totals);
        totals.Clear();
      });
    });
  }
  if (jobs.size() == 1) {
    jobs[0](ctx);
  } else {
    RunJobs(jobs);
  }

  mark.covered = mainTable.GetNumRows();
  mark.tableRows = table->GetNumRows();
  if (isNew || xref.isBeingBuilt) mark.mergedRows = mark.tableRows;
  table->Close(ctx);
}

UpkeepMark ReadMark(RunContext& ctx, DatabaseFiles& files, const XrefTable& xref) {
  return ReadMarkOfTable(ctx, files, xref.markName, xref.name, xref.Describe());
}

// Somebody may have deleted or damaged their files.
bool HasItsSets(RunContext& ctx, DatabaseFiles& files, const XrefTable& xref) {
  try {
    auto table = OpenLocalFileTable(ctx, files, xref.name, true);
    if (table->GetNumRows() == 0) return true;
    for (colnum_t col = 0; col < table->GetNumColumns(); col++) {
      if (table->GetColumnType(col) != tct_set) continue;
      const uint32_t last = table->GetSetCellListNum(ctx, table->GetNumRows() - 1, col);
      if (last != 0 && table->GetSetColumnIntegerLists(ctx, col).ListIsEmpty(ctx, last)) return false;
    }
    return true;
  } catch (const Error&) {
    return false;
  }
}

}  // namespace

std::string XrefTable::Describe() const {
  std::string text = hasLevels ? "levels" : "no levels";
  for (const Column& column : columns)
    text += "," + column.name + " " + std::to_string(static_cast<int>(column.aggregation));
  return text;
}

void UpdateXrefTable(RunContext& ctx, DatabaseFiles& files, const XrefTable& xref) {
  const std::string markPath = files.GetDirectory() + xref.markName;
  UpkeepMark mark = ReadMark(ctx, files, xref);
  auto mainTable = OpenLocalFileTable(ctx, files, "main_table", true);
  if (mark.covered > mainTable->GetNumRows() || (mark.tableRows > 0 && !HasItsSets(ctx, files, xref))) mark = {};
  if (mark.settings.empty() || mark.covered < mainTable->GetNumRows()) {
    AddNewRows(ctx, files, xref, *mainTable, mark);
    WriteUpkeepMark(ctx, markPath, coveredRowsKey, mark);
  }
  if (mark.tableRows > 2 * mark.mergedRows + 1000) {
    mark.tableRows = mark.mergedRows = MergeRows(ctx, files, xref);
    WriteUpkeepMark(ctx, markPath, coveredRowsKey, mark);
  }
}

uint64_t CountCoveredRows(RunContext& ctx, DatabaseFiles& files, const XrefTable& xref) {
  return ReadMark(ctx, files, xref).covered;
}

uint64_t CountXrefRows(RunContext& ctx, const DatabaseFiles& files, const XrefTable& xref) {
  return ReadUpkeepMark(ctx, files.GetDirectory() + xref.markName, coveredRowsKey).value_or(UpkeepMark()).tableRows;
}
