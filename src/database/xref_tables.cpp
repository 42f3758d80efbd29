#include "database/xref_tables.h"

#include <algorithm>
#include <bit>
#include <map>
#include <mutex>

#include "base/errors.h"
#include "base/file_trees.h"
#include "base/system_facts.h"
#include "base/threads.h"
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

struct SpareTotals::Room {
  std::map<std::string, XrefTotals> totals;  // by table
  std::map<uint32_t, SetItems> items;        // by the place of the column in the rows, for all tables that have it
};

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
XrefColumns MakeXrefColumns(const XrefTable& xref, LocalFileTable& table) {
  XrefColumns columns;
  for (const XrefTable::Column& column : xref.columns) {
    const TableColumn& found = table.RequireColumn(column.name);
    Member::Kind kind = GetKind(column.aggregation);
    if (kind == Member::Key) columns.keys.push_back(found);
    if (kind == Member::Number) columns.numbers.push_back({found, column.aggregation});
    if (kind == Member::Set) columns.sets.push_back(found);
  }
  return columns;
}

std::unique_ptr<LocalFileTable> NewXrefTable(DatabaseFiles& files, const XrefTable& xref, const std::string& name) {
  TableSchema schema;
  for (const XrefTable::Column& column : xref.columns)
    schema.push_back(MakeColumn(column.name, GetColumnType(column), column.databaseField));
  return NewLocalFileTable(files, schema, name);
}

// Writes totals into the rows of a group's table.
class TotalsWriter {
 public:
  TotalsWriter(const XrefTable& xref, LocalFileTable& table)
      : members(GetMembers(xref)), table(table), setsOfOne(members.size()), setsOfTotals(members.size()) {}

  void Write(const XrefTotals& totals) {
    constexpr size_t rowsAtOnce = 1024;
    recentSets = std::min<size_t>(std::bit_ceil(totals.GetNumTotals()), 1 << 18);
    for (std::vector<uint32_t>& sets : setsOfTotals) sets.clear();
    for (size_t first = 0; first < totals.GetNumTotals(); first += rowsAtOnce) {
      const size_t end = std::min(first + rowsAtOnce, totals.GetNumTotals());
      char* rows = table.AddRows(end - first);
      for (colnum_t col = 0; col < members.size(); col++) {
        char* row = rows;
        for (size_t total = first; total < end; total++, row += table.GetRowSize()) WriteValue(row, col, totals, total);
      }
    }
  }

 private:
  struct SetOfOne {
    int32_t value = 0;
    uint32_t set = 0;  // 0 for none
  };

  void WriteValue(char* row, colnum_t col, const XrefTotals& totals, size_t total) {
    const Member& member = members[col];
    const TableColumn& column = table.GetColumn(col);
    if (member.kind == Member::Key) {
      WriteIntCell(row, column, totals.GetKey(total, member.place));
    } else if (member.kind == Member::Set) {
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
  uint32_t AddSet(colnum_t col, std::span<const int32_t> values) {
    if (values.size() != 1) return table.AddSet(col, values);
    if (setsOfOne[col].size() < recentSets) setsOfOne[col].resize(recentSets);
    SetOfOne& recent = setsOfOne[col][values[0] % setsOfOne[col].size()];
    if (recent.set == 0 || recent.value != values[0]) recent = {values[0], table.AddSet(col, values)};
    return recent.set;
  }

  const std::vector<Member> members;
  LocalFileTable& table;
  std::vector<std::vector<SetOfOne>> setsOfOne;     // by column and value
  size_t recentSets = 0;                            // that each column remembers at least
  std::vector<std::vector<uint32_t>> setsOfTotals;  // by column, of the totals that are being written
};

// The levels of the keys.
struct Trees {
  std::vector<std::unique_ptr<LocalFileTable>> tables;
  std::vector<std::unique_ptr<ItemTree>> trees;
  std::vector<const ItemTree*> ofKeys;
};

Trees OpenTrees(DatabaseFiles& files, const XrefTable& xref) {
  Trees opened;
  for (const XrefTable::Column& column : xref.columns) {
    if (!xref.hasLevels || column.aggregation != Aggregation::None) continue;
    opened.tables.push_back(OpenLocalFileTable(files, column.subitems, true));
    opened.trees.push_back(std::make_unique<ItemTree>(*opened.tables.back()));
    opened.ofKeys.push_back(opened.trees.back().get());
  }
  return opened;
}

// Adds the rows of a group's table, with their sets.
class RowMerger {
 public:
  RowMerger(const XrefTable& xref, LocalFileTable& table)
      : members(GetMembers(xref)),
        table(table),
        columns(MakeXrefColumns(xref, table)),
        totals(OfTotals(columns)),
        itemsOfSets(columns.sets.size()) {}

  // The rows with the same keys are in the same part.
  const XrefTotals& MergePart(size_t part, size_t numParts) {
    totals.Clear();
    for (SetItems& items : itemsOfSets) items.Clear();
    uint32_t numRows = 0;
    ForEachBlock(table, {}, [&](const char* row, rownum_t first, size_t count) {
      for (rownum_t i = first; i < first + count; i++, row += table.GetRowSize()) {
        if (numParts > 1 && HashKeys(row) % numParts != part) continue;
        totals.AddRows(row, table.GetRowSize(), 1);
        AddSets(i, numRows++);
      }
    });
    std::vector<SetItems*> sets;
    for (SetItems& items : itemsOfSets) sets.push_back(&items);
    totals.Finish({}, sets);
    return totals;
  }

 private:
  uint64_t HashKeys(const char* row) const {
    uint64_t hash = 0;
    for (const TableColumn& key : columns.keys) hash = (hash ^ ReadIntCell(row, key)) * 0x9E3779B97F4A7C15u;
    return hash >> 32;
  }
  void AddSets(rownum_t row, uint32_t addedRow) {
    for (colnum_t col = 0; col < members.size(); col++) {
      if (members[col].kind != Member::Set) continue;
      IntegerLists& lists = table.GetSetColumnIntegerLists(col);
      IntegerLists::Cursor cursor;
      int32_t value = lists.GetFirst(table.GetSetCellListNum(row, col), cursor);
      for (; value != IntegerLists::endOfList; value = lists.GetNext(cursor))
        itemsOfSets[members[col].place].Add(addedRow, value);
    }
  }
  static XrefColumns OfTotals(XrefColumns columns) {
    columns.rowsAreEntries = false;
    return columns;
  }

  const std::vector<Member> members;
  LocalFileTable& table;
  XrefColumns columns;
  XrefTotals totals;
  std::vector<SetItems> itemsOfSets;
};

std::string GetNameWhileMerging(const XrefTable& xref) {
  return xref.name + "_merged";
}

// Each update adds rows for keys that the table already has. When it has grown to twice its size, they become one
// again, which costs about as much as the updates did.
uint64_t MergeRows(DatabaseFiles& files, const XrefTable& xref) {
  const std::string newName = GetNameWhileMerging(xref);
  auto merged = NewXrefTable(files, xref, newName);
  TotalsWriter writer(xref, *merged);
  auto old = OpenLocalFileTable(files, xref.name, true);
  RowMerger merger(xref, *old);
  const size_t numParts = old->GetNumRows() / mostMergedRows + 1;
  for (size_t part = 0; part < numParts; part++) writer.Write(merger.MergePart(part, numParts));
  const uint64_t numRows = merged->GetNumRows();
  merged->Close();
  old->Close();

  DeleteFileRetry(files.GetDirectory() + xref.markName);  // it does not fit the new table
  ReplaceTableDirectory(GetTableDirectory(files, xref.name), GetTableDirectory(files, newName));
  return numRows;
}

// A group's table that gets the totals of new rows.
class GrowingTable {
 public:
  // Without rows so far the table is made anew.
  GrowingTable(DatabaseFiles& files, const XrefTable& xref, UpkeepMark& mark, LocalFileTable& mainTable)
      : xref(xref),
        mark(mark),
        isNew(mark.settings.empty()),
        table(Open(files, xref, mark)),
        columns(MakeXrefColumns(xref, mainTable)),
        trees(OpenTrees(files, xref)),
        writer(xref, *table) {}

  const std::string& GetName() const { return xref.name; }
  const XrefColumns& GetColumns() const { return columns; }
  bool HasLevels() const { return xref.hasLevels; }

  // Any thread can do so.
  void Write(XrefTotals& totals, const std::vector<SetItems*>& itemsOfSets) {
    totals.Finish(trees.ofKeys, itemsOfSets);
    if (totals.HasUnknownItems()) throw Error("$lang_messages.ERROR_ENTRIES_DAMAGED", {xref.profile});
    {
      std::lock_guard lock(writing);
      writer.Write(totals);
    }
    totals.Clear();
  }

  void Close(uint64_t covered) {
    mark.covered = covered;
    mark.tableRows = table->GetNumRows();
    if (isNew || xref.isBeingBuilt) mark.mergedRows = mark.tableRows;
    table->Close();
  }

 private:
  static std::unique_ptr<LocalFileTable> Open(DatabaseFiles& files, const XrefTable& xref, UpkeepMark& mark) {
    if (!mark.settings.empty()) return OpenToContinue(files, xref.name, mark.tableRows);
    DeleteFileRetry(files.GetDirectory() + xref.markName);
    mark = {.settings = xref.Describe()};
    return NewXrefTable(files, xref, xref.name);
  }

  const XrefTable& xref;
  UpkeepMark& mark;
  const bool isNew;
  std::unique_ptr<LocalFileTable> table;
  const XrefColumns columns;
  const Trees trees;
  TotalsWriter writer;
  std::mutex writing;
};

using GrowingTables = std::vector<std::unique_ptr<GrowingTable>>;

// Finds where the log goes on to another day. Most logs never come back to the days before, so that their totals can be
// written: they are few enough for the cache of a processor, and no key gets a second row.
class DayEnds {
 public:
  DayEnds(const TableColumn* day, size_t rowSize) : day(day), rowSize(rowSize) {}

  // The rows in front of a new day, if enough have come for writing their totals; otherwise all.
  size_t CountRowsToNext(const char* rows, size_t count) {
    constexpr size_t enoughRows = 50'000;
    for (size_t i = 0; day && i < count; i++) {
      const int64_t item = ReadIntCell(rows + i * rowSize, *day);  // new ones have higher numbers
      if (item <= latest) continue;
      latest = item;
      if (numRows + i < enoughRows) continue;
      numRows = 0;
      return i;
    }
    numRows += count;
    return count;
  }

 private:
  const TableColumn* day;
  const size_t rowSize;
  int64_t latest = 0;
  size_t numRows = 0;
};

// Adds up rows for several tables, and writes totals when they take too much memory.
class RowAdder {
 public:
  RowAdder(GrowingTables& tables, size_t mostMemory, SpareTotals& spare)
      : mostMemory(mostMemory), spare(spare), room(spare.Take(tables[0]->GetName())), firstTable(tables[0]->GetName()) {
    for (const auto& table : tables) {
      Part& part = parts.emplace_back(Part{*table, room->totals[table->GetName()]});
      part.totals.Begin(table->GetColumns());
      for (const TableColumn& column : table->GetColumns().sets) {
        part.itemsOfSets.push_back(&room->items[column.offset]);
        columnsOfSets[column.offset] = column;
      }
    }
    ClearItems();
  }
  ~RowAdder() { spare.GiveBack(firstTable, std::move(room)); }

  void Add(const char* rows, size_t rowSize, size_t count) {
    for (const auto& [offset, column] : columnsOfSets) {
      SetItems& items = room->items[offset];
      for (size_t i = 0; i < count; i++)
        items.Add(numRows + i, static_cast<uint32_t>(ReadIntCell(rows + i * rowSize, column)));
    }
    numRows += count;
    constexpr size_t rowsAtOnce = 256;  // that stay in the processor's nearest cache for all tables
    for (size_t first = 0; first < count; first += rowsAtOnce) {
      for (Part& part : parts)
        part.totals.AddRows(rows + first * rowSize, rowSize, std::min(rowsAtOnce, count - first));
    }
    size_t used = 0;
    for (const Part& part : parts) used += part.GetMemoryUsed();
    if (used > mostMemory) WriteAll();
  }
  void WriteAll() {
    for (Part& part : parts) part.table.Write(part.totals, part.itemsOfSets);
    ClearItems();
  }

 private:
  struct Part {
    GrowingTable& table;
    XrefTotals& totals;
    std::vector<SetItems*> itemsOfSets{};

    // Those of levels come later, and are several times as many.
    size_t GetMemoryUsed() const { return totals.GetMemoryUsed() * (table.HasLevels() ? 6 : 1); }
  };

  void ClearItems() {
    for (auto& [offset, items] : room->items) items.Clear();
    numRows = 0;
  }

  const size_t mostMemory;
  SpareTotals& spare;
  std::unique_ptr<SpareTotals::Room> room;
  const std::string firstTable;
  std::vector<Part> parts;
  std::map<uint32_t, TableColumn> columnsOfSets;  // by their place in the rows
  uint32_t numRows = 0;                           // that are not written yet
};

// Many rows are added up in several parts at once. A key can have a row from each of them.
std::vector<RowRange> DivideRows(RowRange all, rownum_t mostParts) {
  constexpr rownum_t manyRows = 250'000;
  const rownum_t numThreads = GetThreadCount();
  const rownum_t most = numThreads >= 4 ? std::min(mostParts, numThreads) : 1;
  const rownum_t count = std::clamp<rownum_t>((all.end - all.first) / manyRows, 1, most);
  std::vector<RowRange> parts;
  for (rownum_t i = 0; i < count; i++) {
    const rownum_t first = parts.empty() ? all.first : parts.back().end;
    parts.push_back({first, first + (all.end - first) / (count - i)});
  }
  return parts;
}

// Adds the totals of these rows of the main table.
void AddRowsTo(LocalFileTable& mainTable, RowRange rows, const std::string& day, GrowingTables& tables,
               SpareTotals& spare) {
  // The less often totals are written, the fewer rows have the reports to read.
  static const size_t mostMemory = std::clamp<uint64_t>(GetMemorySize() / 32, 32 << 20, 128 << 20);
  const TableColumn* dayColumn = day.empty() ? nullptr : &mainTable.RequireColumn(day);
  const std::vector<RowRange> parts = DivideRows(rows, dayColumn ? 8 : 2);
  const size_t rowSize = mainTable.GetRowSize();
  std::vector<Job> jobs;
  for (const RowRange& part : parts) {
    jobs.push_back([&] {
      RowAdder adder(tables, mostMemory / parts.size(), spare);
      DayEnds dayEnds(dayColumn, rowSize);
      ForEachBlock(mainTable, part, [&](const char* block, rownum_t, size_t count) {
        while (count > 0) {
          const size_t here = dayEnds.CountRowsToNext(block, count);
          adder.Add(block, rowSize, here);
          if (here < count) adder.WriteAll();
          block += here * rowSize;
          count -= here;
        }
      });
      adder.WriteAll();
    });
  }
  if (jobs.size() == 1) {
    jobs[0]();
  } else {
    RunJobs(jobs);
  }
}

UpkeepMark ReadMark(DatabaseFiles& files, const XrefTable& xref) {
  return ReadMarkOfTable(files, xref.markName, xref.name, xref.Describe());
}

// Somebody may have deleted or damaged their files.
bool HasItsSets(DatabaseFiles& files, const XrefTable& xref) {
  try {
    auto table = OpenLocalFileTable(files, xref.name, true);
    if (table->GetNumRows() == 0) return true;
    for (colnum_t col = 0; col < table->GetNumColumns(); col++) {
      if (table->GetColumnType(col) != tct_set) continue;
      const uint32_t last = table->GetSetCellListNum(table->GetNumRows() - 1, col);
      if (last != 0 && table->GetSetColumnIntegerLists(col).ListIsEmpty(last)) return false;
    }
    return true;
  } catch (const Error&) {
    return false;
  }
}

}  // namespace

SpareTotals::SpareTotals() = default;
SpareTotals::~SpareTotals() = default;

std::unique_ptr<SpareTotals::Room> SpareTotals::Take(const std::string& firstTable) {
  std::lock_guard lock(mutex);
  std::vector<std::unique_ptr<Room>>& rooms = spare[firstTable];
  if (rooms.empty()) return std::make_unique<Room>();
  std::unique_ptr<Room> room = std::move(rooms.back());
  rooms.pop_back();
  return room;
}

void SpareTotals::GiveBack(const std::string& firstTable, std::unique_ptr<Room> room) {
  std::lock_guard lock(mutex);
  spare[firstTable].push_back(std::move(room));
}

std::string XrefTable::Describe() const {
  std::string text = hasLevels ? "levels" : "no levels";
  for (const Column& column : columns)
    text += "," + column.name + " " + std::to_string(static_cast<int>(column.aggregation));
  return text;
}

void UpdateXrefTables(DatabaseFiles& files, const std::vector<const XrefTable*>& xrefs, SpareTotals* spare) {
  SpareTotals ownSpare;
  auto mainTable = OpenLocalFileTable(files, "main_table", true);
  const rownum_t numRows = mainTable->GetNumRows();
  std::vector<UpkeepMark> marks;
  std::map<uint64_t, std::vector<size_t>> lacking;  // the tables that go on at a row
  for (const XrefTable* xref : xrefs) {
    UpkeepMark& mark = marks.emplace_back(ReadMark(files, *xref));
    if (mark.covered > numRows || (mark.tableRows > 0 && !HasItsSets(files, *xref))) mark = {};
    if (mark.settings.empty() || mark.covered < numRows) lacking[mark.covered].push_back(marks.size() - 1);
  }
  auto writeMark = [&](size_t i) {
    WriteUpkeepMark(files.GetDirectory() + xrefs[i]->markName, coveredRowsKey, marks[i]);
  };
  for (const auto& [firstRow, numbers] : lacking) {
    GrowingTables tables;
    for (size_t i : numbers) tables.push_back(std::make_unique<GrowingTable>(files, *xrefs[i], marks[i], *mainTable));
    AddRowsTo(*mainTable, {firstRow, numRows}, xrefs[numbers[0]]->day, tables, spare ? *spare : ownSpare);
    for (size_t i = 0; i < numbers.size(); i++) {
      tables[i]->Close(numRows);
      writeMark(numbers[i]);
    }
  }
  for (size_t i = 0; i < xrefs.size(); i++) {
    if (marks[i].tableRows <= 2 * marks[i].mergedRows + 1000) continue;
    marks[i].tableRows = marks[i].mergedRows = MergeRows(files, *xrefs[i]);
    writeMark(i);
  }
}

void DeleteXrefTable(const DatabaseFiles& files, const XrefTable& xref) {
  DeleteFileRetry(files.GetDirectory() + xref.markName);
  for (const std::string& name : {xref.name, GetNameWhileMerging(xref)})
    DeleteDirectoryTree(GetTableDirectory(files, name));
}

uint64_t CountCoveredRows(DatabaseFiles& files, const XrefTable& xref) {
  return ReadMark(files, xref).covered;
}

uint64_t CountXrefRows(const DatabaseFiles& files, const XrefTable& xref) {
  return ReadUpkeepMark(files.GetDirectory() + xref.markName, coveredRowsKey).value_or(UpkeepMark()).tableRows;
}
