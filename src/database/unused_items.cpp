/*
 * Builds a second database from the tables of the first and puts it in its place. Items enter the
 * new one when a copied row first asks for them, through ItemTranslation, and so those that no row
 * names stay behind. TableCopy takes over rows as bytes and then rewrites the cells that hold
 * numbers of items, texts or sets. The tables go first, then the info, and the swap comes last.
 */
#include "database/unused_items.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/config_node.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/new_database.h"
#include "database/table_access.h"
#include "engine/tables/table_cells.h"
#include "engine/tables/temporary_tables.h"
#include "logs/sources/read_lines.h"
#include "tasks/task_progress.h"

namespace {

// Finds the numbers that the items of one database have in another one, and adds those that it lacks.
class ItemTranslation {
 public:
  ItemTranslation(SQLDatabase& source, SQLDatabase& target)
      : source(source), target(target), numbers(source.GetFields().GetNumFields()) {}

  // 0 for a number that no item has.
  uint32_t Translate(int field, uint32_t item) {
    if (field == -1) return 0;
    std::vector<uint32_t>& known = numbers[field];
    // Sized by the item count of the source, with one place more because 0 stands for no item: 100
    // items give the indices 0 to 100, and item 101 is answered with 0.
    if (item >= known.size()) known.resize(source.GetItems(field).GetNumItems() + 1);
    if (item >= known.size()) return 0;
    // 0 means "not asked yet" as well as "has no text", so an item without a text is looked up
    // again each time.
    if (known[item] == 0) {
      const char* text = source.GetItems(field).GetItemFromNum(item);
      if (text) known[item] = target.AddItem(field, text);
    }
    return known[item];
  }

 private:
  SQLDatabase &source, &target;
  std::vector<std::vector<uint32_t>> numbers;  // by field and item; 0 where it was not needed yet
};

// A table of one database with the same rows, texts, sets and indices in another one.
class TableCopy {
 public:
  TableCopy(SQLDatabase& source, SQLDatabase& target, const std::string& name, ItemTranslation& items)
      : source(source),
        table(OpenLocalFileTable(source.GetFiles(), name, true)),
        copy(NewLocalFileTable(target.GetFiles(), table->GetSchema(), name)),
        items(items) {}

  // Reports its progress, if there is one.
  void Make(TaskProgress* progress) {
    const size_t rowSize = table->GetRowSize();
    // Progress counts the rows before the block, so it fits a step whose length is the table's
    // number of rows.
    ForEachBlock(*table, {}, [&](const char* rows, rownum_t first, size_t count) {
      if (progress) progress->SetPosition(static_cast<double>(first));
      char* newRows = copy->AddRows(count);
      // Both tables have the same schema, so whole rows can be copied as bytes. Integer and float
      // cells are then finished, and the loop below passes over them.
      memcpy(newRows, rows, count * rowSize);
      for (colnum_t col = 0; col < copy->GetNumColumns(); col++) {
        const TableColumn& column = copy->GetColumn(col);
        if (column.type == tct_int || column.type == tct_float) continue;
        for (char* row = newRows; row != newRows + count * rowSize; row += rowSize) {
          const int64_t value = ReadIntCell(row, column);
          // 0 and negative values name nothing that could be translated and stay as they were
          // copied.
          if (value > 0) WriteIntCell(row, column, Translate(col, static_cast<uint32_t>(value)));
        }
      }
    });
    copy->GetIndices().AddThoseOf(*table);
    copy->Close();
  }

 private:
  uint32_t Translate(colnum_t col, uint32_t value) {
    const TableColumn& column = copy->GetColumn(col);
    if (column.type == tct_database_itemnum) {
      const uint32_t item = items.Translate(column.dbfieldnum, value);
      // In the main table an item without a text ends the whole run with an error, before the new
      // database is put in place. Other tables get 0 in that cell.
      const bool isLost = item == 0 && std::string_view(table->GetName()) == "main_table";
      if (isLost) throw Error("$lang_messages.ERROR_ENTRIES_DAMAGED", {source.GetProfile().GetName()});
      return item;
    }
    if (column.type == tct_set) return CopySet(col, value);
    // Columns of the remaining types number their texts by column and not by database field, so
    // the shared translation does not apply to them.
    const char* text = table->GetColumnItemNums(col).GetItemFromNum(value);
    return text ? copy->GetColumnItemNums(col).GetNumFromItem(text, true) : 0;
  }

  uint32_t CopySet(colnum_t col, uint32_t list) {
    const int field = copy->GetColumn(col).dbfieldnum;
    const bool holdsItems = field != -1 && source.GetFields().GetField(field).HasItemNums();  // and no plain numbers
    IntegerLists& lists = table->GetSetColumnIntegerLists(col);
    IntegerLists::Cursor cursor;
    // A member and no local, so that its memory serves again for the next set.
    values.clear();
    for (int32_t value = lists.GetFirst(list, cursor); value != IntegerLists::endOfList;
         value = lists.GetNext(cursor)) {
      // Where the set holds plain numbers, item stays 0 and the value is taken as it is.
      const uint32_t item = holdsItems ? items.Translate(field, value) : 0;
      values.push_back(item != 0 ? static_cast<int32_t>(item) : value);
    }
    // New numbers follow the order of first use and need not rise with the old ones: 3 and 8 may
    // become 7 and 2, which are stored as 2 and 7.
    std::ranges::sort(values);
    return copy->AddSet(col, values);
  }

  SQLDatabase& source;
  const std::unique_ptr<LocalFileTable> table, copy;
  ItemTranslation& items;
  std::vector<int32_t> values;
};

// The log entries, and the tables that people have made beside those of the program.
void CopyTables(SQLDatabase& source, SQLDatabase& target) {
  // One translation for all tables: an item has the same new number wherever it occurs.
  ItemTranslation items(source, target);
  StartProgressStep(source.GetContext(), unusedItemsStep, static_cast<double>(source.GetNumRows()));
  TableCopy(source, target, "main_table", items).Make(FindTaskProgress(source.GetContext()));
  for (const std::string& name : ListDirectory(source.GetFiles().GetDirectory() + "Tables")) {
    if (IsTemporaryTableName(name) || IsTableOfDatabase(source, name)) continue;
    // No progress from here on, since the length of the step is the row count of the main table
    // alone.
    TableCopy(source, target, name, items).Make(nullptr);
  }
  // Has to follow the last table, because each copy may still add items.
  target.GetFiles().SaveItems();
}

// What was read of the log, and all else that is known of the entries.
void CopyInfo(SQLDatabase& source, SQLDatabase& target) {
  DatabaseInfo &info = source.GetProfile().GetDatabaseInfo(), &copy = target.GetProfile().GetDatabaseInfo();
  // Emptied first, so that the cloned nodes replace what the new info began with. Clones leave the
  // source's own tree whole.
  copy.GetNode()->DeleteAllSubnodes();
  for (ConfigNode* part : info.GetNode()->Subnodes()) copy.GetNode()->InsertSubnode(part->Clone());
  copy.SaveCollectedEntries(info.ReadCollectedEntries());
  CopyFile(source.GetProfile().GetMainDirectory() + ReadLines::fileName,
           target.GetProfile().GetMainDirectory() + ReadLines::fileName, false);
  target.SetExtent(source.GetExtent());
  copy.Write();
}

}  // namespace

void ForgetUnusedItems(Profile& profile) {
  SQLDatabase source(profile, DatabaseFiles::ReadOnly);
  NewDatabase target(profile);
  CopyTables(source, target.Get());
  CopyInfo(source, target.Get());
  // An error in the steps above leaves the function before this line, with the old database still
  // in place.
  target.PutInPlace();
}
