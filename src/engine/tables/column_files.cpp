#include "engine/tables/column_files.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/sstring.h"
#include "engine/items/database_files.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/table_directory.h"

namespace {

std::string CheckedFileName(std::string name) {
  CheckTableFileName(name);
  return name;
}

}  // namespace

// Columns of one field share a name; each but the first has its number behind it.
std::string ColumnFiles::GetItemsDirectory() {
  const std::string& field = table.GetColumn(col).field;
  std::string name = field.empty() ? "_none" : field;
  for (colnum_t other = 0; other < col; other++) {
    if (table.GetColumnType(other) != tct_custom_itemnum || table.GetColumn(other).field != field) continue;
    name += std::to_string(col);
    break;
  }
  return table.GetFilesDirectory() + "/itemnums/" + CheckedFileName(name);
}

ItemNums& ColumnFiles::GetItemNums() {
  if (itemNums) return *itemNums;
  if (table.GetColumnType(col) != tct_custom_itemnum) throw InternalError();
  int field = table.GetColumn(col).dbfieldnum;
  ItemRules rules = field == -1 ? ItemRules() : table.GetDatabase().GetField(field).rules;
  rules.caseSensitive = true;  // only the database knows which of its texts are the same
  rules.longestItem = 0;
  itemNums = std::make_unique<ItemNums>(GetItemsDirectory(), rules, table.IsReadOnly());
  return *itemNums;
}

std::string ColumnFiles::GetListsDirectory() {
  const std::string& columnName = table.GetColumn(col).name;
  std::string fileName = MakeFileNameSafe(columnName);
  for (colnum_t other = 0; other < col; other++) {
    if (table.GetColumnType(other) == tct_set && table.GetColumn(other).name == columnName)
      fileName += std::to_string(col);
  }
  return table.GetFilesDirectory() + "/sets/" + CheckedFileName(fileName);
}

IntegerLists& ColumnFiles::GetLists() {
  if (lists) return *lists;
  if (table.GetColumnType(col) != tct_set)
    throw PlainError("Internal: Attempt to get IntegerLists for non-set column '" + std::to_string(col) +
                     "' of table " + table.GetName());
  std::string path = GetListsDirectory();
  lists = std::make_unique<IntegerLists>(FileExists(path + "/header.dat") ? path : "", true);
  return *lists;
}

std::vector<std::string> ColumnFiles::FindChangedFiles() {
  if (table.GetColumnType(col) != tct_set || !FileExists(GetListsDirectory())) return {};
  return ListFiles::FindChangedFiles(GetListsDirectory());
}

IntegerLists& ColumnFiles::GetListsForWriting() {
  if (!listsAreWritable) {
    lists.reset();  // it keeps writers away
    lists = std::make_unique<IntegerLists>(GetListsDirectory(), false, table.GetDatabase().GetSettings().listLimits);
    listsAreWritable = true;
  }
  return *lists;
}

// Lists are taken many at a time, and the files know it before a row refers to one: they will not hand it out again,
// even if this process is killed. Those that nobody needs in the end stay empty, so they must not outnumber the others.
uint32_t ColumnFiles::GetFreeListNum() {
  if (nextListNum == listNumsEnd) {
    GetListsForWriting();
    nextListNum = lists->AllocateListNum();
    for (uint32_t i = 1; i < listNumsAtOnce; i++) lists->AllocateListNum();
    listNumsEnd = nextListNum + listNumsAtOnce;
    listNumsAtOnce *= 2;
    if (nextListNum == 0) nextListNum = 1;  // 0 stands for no list
    if (!table.IsDroppedOnClose()) lists->Save();
  }
  return nextListNum++;
}

void ColumnFiles::SaveItems() {
  if (itemNums) itemNums->Save();
}

void ColumnFiles::SaveLists() {
  if (listsAreWritable) lists->Save();
}
