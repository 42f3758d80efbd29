/*
 * Prints the sizes of a database's items, hierarchies, main table and cross-reference tables as
 * lines of the form "name = value". Each part is measured as a pair of allocated and used bytes,
 * printed, and added to a total that follows at the end of its section. Tables are opened one at a
 * time for this, while one object in PrintDatabaseStatistics keeps the derived tables in use from
 * the first section to the last.
 */
#include "database/database_statistics.h"

#include <string>

#include "base/files.h"
#include "config/display_format.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/field_indices.h"
#include "database/upkeep_plan.h"
#include "database/xref_groups.h"

namespace {

// Both values are bytes. They are added up separately, so a total shows how much of the allocated
// room is filled.
struct Room {
  uint64_t allocated = 0;
  uint64_t used = 0;

  // Takes any statistics that have these two members, such as those of items, indices and integer
  // lists.
  template <class Statistics>
  static Room Of(const Statistics& statistics) {
    return {statistics.allocated, statistics.used};
  }
  Room& operator+=(const Room& other) {
    allocated += other.allocated;
    used += other.used;
    return *this;
  }
};

// Keeps only references, so the database and the stream must outlive it.
class Printer {
 public:
  Printer(SQLDatabase& database, std::ostream& out)
      : ctx(database.GetContext()), database(database), fields(database.GetFields()), out(out) {}

  void PrintItems() {
    Room all;
    for (int field = 0; field < static_cast<int>(fields.GetNumFields()); field++) {
      // A field that uses the items of another prints nothing, so that shared items are not
      // counted twice in the total.
      const bool hasItems = fields.GetField(field).HasItemNums() && !fields.IsSessionField(field) &&
                            database.GetFiles().GetField(field).fieldOfItems == field;
      if (hasItems) all += PrintItemsOf(field);
    }
    PrintRoom("itemmaps.total_bytes_", all);
  }

  void PrintHierarchies() {
    Room all;
    // The temporary plan lives as long as the loop, because the loop binds directly to a member of
    // it. With a function that returns a reference in its place, the plan could be gone before the
    // first step.
    for (const Hierarchy& hierarchy : UpkeepPlan(database).hierarchies) {
      Room room;
      for (const std::string& name : {hierarchy.subitems, hierarchy.bottomLevelItems}) room += GetRoom(*Open(name));
      const std::string name = std::string("hierarchies.") + fields.GetField(hierarchy.field).GetName();
      PrintLine(name + ".allocated", room.allocated);
      PrintLine(name + ".used", room.used);
      all += room;
    }
    PrintRoom("hierarchy.total_bytes_", all);
  }

  void PrintMainTable() {
    const std::unique_ptr<LocalFileTable> table = database.OpenMainTable();
    const std::string segment = "main_table.segment0.";
    // Only the room of the rows themselves: 1000 rows of 40 bytes give 40000. Indices are added up
    // separately below.
    const uint64_t bytes = table->GetNumRows() * table->GetRowSize();
    PrintLine("main_table.num_segments", 1);
    PrintLine(segment + "num_rows", table->GetNumRows());
    PrintBytes(segment + "bytes", bytes);
    Room all;
    for (const MainTableColumn& column : GetIndexedColumns(fields)) {
      const auto statistics = table->GetIndices().GetStatistics(column.name);
      // A column without statistics for its index is left out of both the lines and the total.
      if (!statistics) continue;
      PrintRoom(segment + "index." + fields.GetField(column.field).GetName() + ".bytes_", Room::Of(*statistics));
      all += Room::Of(*statistics);
    }
    PrintRoom(segment + "index.bytes_", all);
    // There is just one segment, so its bytes are also those of the whole table.
    PrintBytes("main_table.total_bytes", bytes);
    PrintRoom("main_table.index.total_bytes_", all);
  }

  void PrintXrefs() {
    Room all, allSets;
    for (size_t i = 0; i < GetXrefGroupCount(database.GetProfile()); i++) {
      const XrefGroup& group = GetXrefGroup(database.GetProfile(), i);
      // A group whose table has not been built prints no lines.
      if (!Table::TableExists(database.GetFiles(), GetXrefTableName(group))) continue;
      const std::unique_ptr<LocalFileTable> table = Open(GetXrefTableName(group));
      const std::string segment = "main_table.xrefs." + group.Describe(fields) + ".segment0.";
      PrintLine(segment + "num_slots", table->GetNumRows());
      // Both numbers of slots are the number of rows, so they are equal.
      PrintLine(segment + "num_full_slots", table->GetNumRows());
      const Room room = GetRoom(*table);
      PrintRoom(segment + "bytes_", room);
      all += room;
      // The lists of the sets have a total of their own and are not part of the table's bytes.
      allSets += PrintSets(*table, segment + "uniques.");
    }
    PrintRoom("main_table.xrefs.total_bytes_", all);
    PrintRoom("main_table.xrefs.uniques.total_bytes_", allSets);
  }

 private:
  // Prints the details of one field and returns its room, so that the caller can add it up.
  Room PrintItemsOf(int field) {
    ItemNums& items = database.GetItems(field);
    const ItemNums::Statistics statistics = items.GetStatistics();
    const std::string name = std::string("itemmaps.") + fields.GetField(field).GetName() + ".";
    PrintLine(name + "nums_by_item_size", statistics.indexSize);
    PrintLine(name + "nums_by_item_slots_occupied", items.GetNumItems());
    PrintLine(name + "offsets_by_num_size", statistics.numOffsets);
    PrintLine(name + "itemnamepool_size", statistics.poolSize);
    PrintLine(name + "poolpos offset", statistics.usedPool);
    const Room room = Room::Of(statistics);
    PrintRoom(name + "bytes_", room);
    return room;
  }

  Room PrintSets(LocalFileTable& table, const std::string& name) {
    Room all;
    for (colnum_t col = 0; col < table.GetNumColumns(); col++) {
      // Only set columns have integer lists to measure.
      if (table.GetColumn(col).type != tct_set) continue;
      const Room room = Room::Of(table.GetSetColumnIntegerLists(col).GetListsStatistics());
      PrintRoom(name + table.GetColumnName(col) + ".bytes_", room);
      all += room;
    }
    PrintRoom(name + "bytes_", all);
    return all;
  }

  std::unique_ptr<LocalFileTable> Open(const std::string& name) {
    return OpenLocalFileTable(database.GetFiles(), name, true);
  }
  Room GetRoom(const LocalFileTable& table) const {
    // Allocated is the size of the data file on disk, used is what the rows need: 1000 rows of 24
    // bytes use 24000, however long the file is. Other files in the table's directory are not
    // counted.
    return {GetFileSize(table.GetDirectory() + "/data.tbl"), table.GetNumRows() * table.GetRowSize()};
  }

  void PrintLine(const std::string& name, uint64_t value) { out << name << " = " << value << "\n"; }
  void PrintBytes(const std::string& name, uint64_t bytes) {
    out << name << " = " << FormatByteCount(ctx, static_cast<int64_t>(bytes)) << "\n";
  }
  // The name is a beginning that the two endings complete: "itemmaps.total_bytes_" becomes
  // "itemmaps.total_bytes_allocated" and "itemmaps.total_bytes_used".
  void PrintRoom(const std::string& name, const Room& room) {
    PrintBytes(name + "allocated", room.allocated);
    PrintBytes(name + "used", room.used);
  }

  RunContext& ctx;
  SQLDatabase& database;
  const DatabaseFieldSet& fields;
  std::ostream& out;
};

}  // namespace

void PrintDatabaseStatistics(SQLDatabase& database, std::ostream& out) {
  // Has to come before the first table is opened and lasts until the function returns, so it
  // covers all four sections.
  const DerivedTablesInUse inUse(database);
  out << "Database statistics for '" << database.GetProfile().GetName() << "\n";
  Printer printer(database, out);
  printer.PrintItems();
  printer.PrintHierarchies();
  printer.PrintMainTable();
  printer.PrintXrefs();
}
