#include "database/unused_items.h"

#include <cstring>
#include <vector>

#include "base/errors.h"
#include "config/config_node.h"
#include "database/database.h"
#include "database/new_database.h"
#include "database/table_access.h"
#include "engine/tables/table_cells.h"

namespace {

// Finds the numbers that the items of one database have in another one, and adds those that it lacks.
class ItemTranslation {
 public:
  ItemTranslation(SQLDatabase& source, SQLDatabase& target)
      : source(source), target(target), numbers(source.GetFields().GetNumFields()) {}

  uint32_t Translate(int field, uint32_t item) {
    if (item == 0) return 0;
    std::vector<uint32_t>& known = numbers[field];
    if (item >= known.size()) known.resize(source.GetItems(field).GetNumItems() + 1);
    if (item >= known.size()) RaiseUnknown();
    if (known[item] == 0) {
      const char* text = source.GetItems(field).GetItemFromNum(item);
      if (!text) RaiseUnknown();
      known[item] = target.AddItem(field, text);
    }
    return known[item];
  }

 private:
  [[noreturn]] void RaiseUnknown() {
    throw Error("$lang_messages.ERROR_ENTRIES_DAMAGED", {source.GetProfile().GetName()});
  }

  SQLDatabase &source, &target;
  std::vector<std::vector<uint32_t>> numbers;  // by field and item; 0 where it was not needed yet
};

void CopyEntries(SQLDatabase& source, SQLDatabase& target) {
  const auto entries = source.OpenMainTable();
  const auto copies = NewLocalFileTable(target.GetFiles(), entries->GetSchema(), "main_table");
  const size_t rowSize = entries->GetRowSize();
  ItemTranslation items(source, target);
  ForEachBlock(*entries, {}, [&](const char* rows, rownum_t, size_t count) {
    char* copy = copies->AddRows(count);
    memcpy(copy, rows, count * rowSize);
    for (const TableColumn& column : copies->GetSchema()) {
      if (column.type != tct_database_itemnum) continue;
      for (char* row = copy; row != copy + count * rowSize; row += rowSize) {
        const auto item = static_cast<uint32_t>(ReadIntCell(row, column));
        WriteIntCell(row, column, items.Translate(column.dbfieldnum, item));
      }
    }
  });
  copies->Close();
  target.GetFiles().SaveItems();
}

// What was read of the log, and all else that is known of the entries.
void CopyInfo(SQLDatabase& source, SQLDatabase& target) {
  DatabaseInfo &info = source.GetProfile().GetDatabaseInfo(), &copy = target.GetProfile().GetDatabaseInfo();
  copy.GetNode()->DeleteAllSubnodes();
  for (ConfigNode* part : info.GetNode()->Subnodes()) copy.GetNode()->InsertSubnode(part->Clone());
  copy.SaveCollectedEntries(info.ReadCollectedEntries());
  target.SetExtent(source.GetExtent());
  copy.Write();
}

}  // namespace

void ForgetUnusedItems(Profile& profile) {
  SQLDatabase source(profile, DatabaseFiles::ReadOnly);
  NewDatabase target(profile);
  CopyEntries(source, target.Get());
  CopyInfo(source, target.Get());
  target.PutInPlace();
}
