#include "database/xref_tables.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <optional>

#include "base/errors.h"
#include "base/file_trees.h"
#include "base/system_facts.h"
#include "base/threads.h"
#include "config/database_fields.h"
#include "database/parallel_jobs.h"
#include "database/table_access.h"
#include "database/totals_writer.h"
#include "database/upkeep_mark.h"
#include "database/xref_merging.h"
#include "engine/items/database_files.h"
#include "engine/items/integer_lists.h"
#include "engine/tables/item_tree.h"
#include "engine/tables/table_cells.h"
#include "engine/tables/table_directory.h"
#include "engine/tables/xref_totals.h"

struct SpareTotals::Room {
  std::map<std::string, XrefTotals> totals;  // by table
  XrefRows rows;
  XrefTotals::Room workRoom;
  XrefTotals withLevels;  // of one table after the other
};

namespace {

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
  bool EndsWithDay() const { return !xref.day.empty(); }

  // Of keys that have levels.
  const std::vector<const ItemTree*>& GetTrees() const { return trees.ofKeys; }

  // Any thread can do so.
  void Write(XrefTotals& totals) { Write(totals, trees.ofKeys); }
  void Write(XrefTotals& totals, const std::vector<const ItemTree*>& treesOfKeys,
             size_t keyWithoutRoot = XrefTotals::noKey) {
    totals.Finish(treesOfKeys, keyWithoutRoot);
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
    constexpr size_t enoughRows = 30'000;
    for (size_t i = 0; day && i < count; i++) {
      const int64_t item = ReadIntCell(rows + i * rowSize, *day);  // new ones have higher numbers
      numSeen++;
      numLate += item < latest;
      if (item <= latest) continue;
      latest = item;
      if (numRows + i < enoughRows || !AreInOrder()) continue;
      numRows = 0;
      return i;
    }
    numRows += count;
    return count;
  }
  // But for a few entries around midnight.
  bool AreInOrder() const { return numLate <= numSeen / 1000; }

 private:
  const TableColumn* day;
  const size_t rowSize;
  int64_t latest = 0;
  size_t numRows = 0;
  size_t numSeen = 0, numLate = 0;
};

// Writes the totals of a table that several threads have added up for different rows. Many are written in parts, which
// need less memory: each has small branches of the key with the most items, and the last one the items above these.
class TotalsInParts {
 public:
  TotalsInParts(GrowingTable& table, std::vector<XrefTotals*> totalsOfThreads)
      : table(table), added(std::move(totalsOfThreads)), trees(table.GetTrees()) {
    if (!trees.empty()) DivideItems();
  }

  size_t GetNumParts() const { return numParts; }
  void Write(size_t part, SpareTotals::Room& room) {
    const bool isDivided = numParts > 1, isLast = part == numParts - 1;
    room.withLevels.Begin(table.GetColumns(), room.workRoom);
    std::vector<uint32_t> chosen;
    for (const XrefTotals* totals : added) {
      chosen.clear();
      for (uint32_t total = 0; total < totals->GetNumTotals(); total++) {
        if (isLast || GetPart(*totals, total) == part) chosen.push_back(total);
      }
      if (isDivided && isLast) {
        room.withLevels.AddTotals(*totals, chosen, key, itemsAboveBranches);
      } else {
        room.withLevels.AddTotals(*totals, chosen);
      }
    }
    if (isLast) {
      table.Write(room.withLevels);
    } else {
      table.Write(room.withLevels, trees, key);
    }
    if (++numWritten < numParts) return;
    for (XrefTotals* totals : added) *totals = {};
  }

 private:
  void DivideItems();
  std::vector<uint32_t> CountTotals(const ItemTree& tree) const;
  uint32_t GetPart(const XrefTotals& totals, size_t total) const {
    const auto item = static_cast<uint32_t>(totals.GetKey(total, key));
    return item < partsOfItems.size() ? partsOfItems[item] : 0;
  }

  GrowingTable& table;
  const std::vector<XrefTotals*> added;
  size_t numParts = 1;
  std::atomic<size_t> numWritten = 0;

  size_t key = 0;  // the one with the most items
  std::vector<uint32_t> partsOfItems, itemsAboveBranches;
  std::vector<std::array<uint32_t, 2>> rowsOfBranches;  // as in a table of subitems: a branch begins below the root
  std::optional<ItemTree> branches;
  std::vector<const ItemTree*> trees;  // with these
};

// Those of each item and all below it.
std::vector<uint32_t> TotalsInParts::CountTotals(const ItemTree& tree) const {
  std::vector<uint32_t> counts(tree.GetLastItem() + 1);
  for (const XrefTotals* totals : added) {
    for (size_t total = 0; total < totals->GetNumTotals(); total++) {
      const auto item = static_cast<uint32_t>(totals->GetKey(total, key));
      if (item < counts.size()) counts[item]++;
    }
  }
  for (uint32_t item = tree.GetLastItem(); item > ItemTree::root; item--)
    counts[tree.GetItemAbove(item)] += counts[item];
  return counts;
}

void TotalsInParts::DivideItems() {
  constexpr uint32_t mostTotals = 20'000;  // of a part, without those of levels
  key = std::ranges::max_element(trees, {}, &ItemTree::GetLastItem) - trees.begin();
  const ItemTree& tree = *trees[key];
  const std::vector<uint32_t> numTotals = CountTotals(tree);
  if (numTotals[ItemTree::root] <= mostTotals) return;

  constexpr uint32_t lastPart = UINT32_MAX;
  partsOfItems.assign(numTotals.size(), 0);
  partsOfItems[ItemTree::root] = lastPart;
  itemsAboveBranches.assign(numTotals.size(), ItemTree::root);
  uint32_t inBranches = 0;
  for (uint32_t item = ItemTree::root + 1; item < numTotals.size(); item++) {
    const uint32_t above = tree.GetItemAbove(item);
    const bool isBranch = partsOfItems[above] == lastPart;
    rowsOfBranches.push_back({isBranch ? ItemTree::root : above, item});
    if (numTotals[item] > mostTotals) {
      partsOfItems[item] = lastPart;
      itemsAboveBranches[item] = item;
    } else if (isBranch) {
      partsOfItems[item] = inBranches / mostTotals;
      itemsAboveBranches[item] = above;
      inBranches += numTotals[item];
    } else {
      partsOfItems[item] = partsOfItems[above];
      itemsAboveBranches[item] = itemsAboveBranches[above];
    }
  }
  numParts = inBranches / mostTotals + 2;
  branches.emplace(reinterpret_cast<const char*>(rowsOfBranches.data()), rowsOfBranches.size());
  trees[key] = &*branches;
}

// Adds up rows for all tables in one thread, and writes totals when they take too much memory.
class RowAdder {
 public:
  RowAdder(GrowingTables& tables, size_t mostMemory, SpareTotals& spare)
      : tables(tables), mostMemory(mostMemory), spare(spare), room(spare.Take()) {
    std::vector<const XrefColumns*> columns;
    for (const auto& table : tables) {
      columns.push_back(&table->GetColumns());
      GetTotals(*table).Begin(table->GetColumns(), room->workRoom);
      if (!columns.back()->sets.empty()) items = columns.back()->sets[0];
    }
    room->rows.Begin(columns);
  }
  ~RowAdder() { spare.GiveBack(std::move(room)); }

  void Add(const char* rows, size_t rowSize, size_t count) {
    constexpr size_t manyRows = 40'000;
    room->rows.Add(rows, rowSize, count);
    if (room->rows.GetCount() >= manyRows) AddUp();
  }
  void AddUp();
  // Writes the tables by day.
  void EndDay() {
    AddUp();
    WriteDays();
  }

  // What was added up and not yet written.
  XrefTotals& GetTotals(const GrowingTable& table) { return room->totals[table.GetName()]; }
  SpareTotals::Room& GetRoom() { return *room; }

 private:
  void WriteDays() {
    for (const auto& table : tables) {
      if (table->EndsWithDay()) table->Write(GetTotals(*table));
    }
  }

  GrowingTables& tables;
  const size_t mostMemory;
  SpareTotals& spare;
  std::unique_ptr<SpareTotals::Room> room;
  std::optional<TableColumn> items;  // by which rows are sorted
};

void RowAdder::AddUp() {
  if (room->rows.GetCount() == 0) return;
  if (items) room->rows.SortBy(*items);
  size_t usedByDays = 0;
  for (const auto& table : tables) {
    XrefTotals& totals = GetTotals(*table);
    totals.AddRows(room->rows);
    const size_t used = totals.GetMemoryUsed();
    if (table->EndsWithDay()) {
      usedByDays += used;
    } else if (used > mostMemory) {
      TotalsInParts parts(*table, {&totals});
      for (size_t part = 0; part < parts.GetNumParts(); part++) parts.Write(part, *room);
      totals.Begin(table->GetColumns(), room->workRoom);
    }
  }
  room->rows.Clear();
  if (usedByDays > mostMemory) WriteDays();
}

using RowAdders = std::vector<std::unique_ptr<RowAdder>>;

// Writes what is complete only when all rows have been added up: tables with levels, and those by day of a log whose
// days do not come in order.
void WriteTotals(GrowingTables& tables, const RowAdders& adders) {
  std::deque<TotalsInParts> totals;
  std::vector<std::pair<TotalsInParts*, size_t>> parts;
  size_t mostParts = 0;
  for (const auto& table : tables) {
    std::vector<XrefTotals*> added;
    for (const auto& adder : adders) {
      XrefTotals& ofAdder = adder->GetTotals(*table);
      if (ofAdder.GetNumTotals() > 0) added.push_back(&ofAdder);
    }
    if (added.empty()) continue;
    totals.emplace_back(*table, std::move(added));
    mostParts = std::max(mostParts, totals.back().GetNumParts());
    for (size_t part = totals.back().GetNumParts(); part-- > 0;) parts.emplace_back(&totals.back(), part);
  }
  // One thread begins with what takes most memory. Several begin with the last part of each table, which has most to
  // do, and go on with all tables in turn, since only one of them can write into a table at a time.
  std::ranges::stable_sort(parts, std::greater(), [&](const auto& part) {
    const auto& [table, number] = part;
    return adders.size() == 1 ? table->GetNumParts() : number + mostParts - table->GetNumParts();
  });

  std::atomic<size_t> next = 0;
  std::vector<Job> jobs;
  for (const auto& adder : adders) {
    jobs.push_back([&] {
      for (size_t i; (i = next++) < parts.size();) parts[i].first->Write(parts[i].second, adder->GetRoom());
    });
  }
  RunJobs(jobs);
}

// Where another day than that of the first row begins, or the end.
rownum_t FindNextDay(const LocalFileTable& table, RowRange rows, const TableColumn& day) {
  constexpr rownum_t rowsAtOnce = 2048;
  std::vector<char> buffer;
  std::optional<int64_t> firstDay;
  for (rownum_t first = rows.first; first < rows.end; first += rowsAtOnce) {
    const rownum_t count = std::min(rowsAtOnce, rows.end - first);
    const char* row = table.RequireRows(first, count, buffer);
    for (rownum_t i = 0; i < count; i++, row += table.GetRowSize()) {
      const int64_t item = ReadIntCell(row, day);
      if (firstDay.value_or(item) != item) return first + i;
      firstDay = item;
    }
  }
  return rows.end;
}

// Many rows are added up in several parts at once. They begin with a day, unless it is a very long one: else keys would
// have a row from each of them.
std::vector<RowRange> DivideRows(const LocalFileTable& table, RowRange all, const TableColumn* day) {
  constexpr rownum_t manyRows = 125'000;
  const size_t numThreads = GetThreadCount();
  const rownum_t mostParts = numThreads >= 4 ? std::min<size_t>(numThreads, 8) : 1;
  const rownum_t rowsOfPart = std::max(manyRows, (all.end - all.first) / mostParts + 1);
  std::vector<RowRange> parts = {all};
  for (rownum_t first = all.first + rowsOfPart; first < all.end; first += rowsOfPart) {
    const RowRange next = {first, std::min(first + rowsOfPart, all.end)};
    const rownum_t nextDay = day ? FindNextDay(table, next, *day) : next.end;
    parts.back().end = nextDay < next.end ? nextDay : first;
    parts.push_back({parts.back().end, all.end});
  }
  return parts;
}

// Adds the totals of these rows of the main table.
void AddRowsTo(LocalFileTable& mainTable, RowRange rows, const std::string& day, GrowingTables& tables,
               SpareTotals& spare) {
  // The less often totals are written, the fewer rows have the reports to read.
  static const size_t mostMemory = std::clamp<uint64_t>(GetMemorySize() / 32, 32 << 20, 128 << 20);
  constexpr size_t mostOfThread = 16 << 20;  // for a table with levels, and for all tables by day together
  const TableColumn* dayColumn = day.empty() ? nullptr : &mainTable.RequireColumn(day);
  const std::vector<RowRange> parts = DivideRows(mainTable, rows, dayColumn);
  const size_t rowSize = mainTable.GetRowSize();
  RowAdders adders;
  std::vector<Job> jobs;
  for (const RowRange& part : parts) {
    RowAdder& adder = *adders.emplace_back(
        std::make_unique<RowAdder>(tables, std::min(mostMemory / parts.size(), mostOfThread), spare));
    jobs.push_back([&] {
      DayEnds dayEnds(dayColumn, rowSize);
      ForEachBlock(mainTable, part, [&](const char* block, rownum_t, size_t count) {
        while (count > 0) {
          const size_t here = dayEnds.CountRowsToNext(block, count);
          adder.Add(block, rowSize, here);
          if (here < count) adder.EndDay();
          block += here * rowSize;
          count -= here;
        }
      });
      dayEnds.AreInOrder() ? adder.EndDay() : adder.AddUp();
    });
  }
  RunJobs(jobs);
  WriteTotals(tables, adders);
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

std::unique_ptr<SpareTotals::Room> SpareTotals::Take() {
  std::lock_guard lock(mutex);
  if (spare.empty()) return std::make_unique<Room>();
  std::unique_ptr<Room> room = std::move(spare.back());
  spare.pop_back();
  return room;
}

void SpareTotals::GiveBack(std::unique_ptr<Room> room) {
  std::lock_guard lock(mutex);
  spare.push_back(std::move(room));
}

std::vector<Job> SpareTotals::GetFreeingJobs() {
  std::vector<Job> jobs;
  for (std::unique_ptr<Room>& room : spare) jobs.push_back([&room] { room.reset(); });
  return jobs;
}

std::string XrefTable::Describe() const {
  std::string text = hasLevels ? "levels" : "no levels";
  for (const Column& column : columns)
    text += "," + column.name + " " + std::to_string(static_cast<int>(column.aggregation));
  return text;
}

void UpdateXrefTables(DatabaseFiles& files, const std::vector<XrefTable>& xrefs, SpareTotals* spare) {
  auto mainTable = OpenLocalFileTable(files, "main_table", true);
  const rownum_t numRows = mainTable->GetNumRows();
  std::vector<UpkeepMark> marks;
  std::map<uint64_t, std::vector<size_t>> lacking;  // the tables that go on at a row
  for (const XrefTable& xref : xrefs) {
    UpkeepMark& mark = marks.emplace_back(ReadMark(files, xref));
    if (mark.covered > numRows || (mark.tableRows > 0 && !HasItsSets(files, xref))) mark = {};
    if (mark.settings.empty() || mark.covered < numRows) lacking[mark.covered].push_back(marks.size() - 1);
  }
  std::string day;  // the same for all that have one
  for (const XrefTable& xref : xrefs) day = std::max(day, xref.day);
  auto writeMark = [&](size_t i) {
    WriteUpkeepMark(files.GetDirectory() + xrefs[i].markName, coveredRowsKey, marks[i]);
  };
  for (const auto& [firstRow, numbers] : lacking) {
    SpareTotals ownSpare;
    GrowingTables tables;
    for (size_t i : numbers) tables.push_back(std::make_unique<GrowingTable>(files, xrefs[i], marks[i], *mainTable));
    AddRowsTo(*mainTable, {firstRow, numRows}, day, tables, spare ? *spare : ownSpare);
    std::vector<Job> jobs = ownSpare.GetFreeingJobs();
    for (size_t i = 0; i < numbers.size(); i++) {
      jobs.push_back([&, i] {
        tables[i]->Close(numRows);
        writeMark(numbers[i]);
      });
    }
    RunJobs(jobs);
  }
  std::vector<Job> merges;
  for (size_t i = 0; i < xrefs.size(); i++) {
    if (marks[i].tableRows <= 2 * marks[i].mergedRows + 1000) continue;
    merges.push_back([&, i] {
      marks[i].tableRows = marks[i].mergedRows = MergeXrefRows(files, xrefs[i]);
      writeMark(i);
    });
  }
  RunJobs(merges);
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
