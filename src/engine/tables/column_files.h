#pragma once

#include <memory>

#include "engine/items/integer_lists.h"
#include "engine/items/item_nums.h"
#include "engine/tables/table.h"

class LocalFileTable;

// What a column of a file table has beside its cells: the lists of a set column, or the texts of a custom_itemnum
// column. They are opened when they are needed.
class ColumnFiles {
 public:
  ColumnFiles(LocalFileTable& table, colnum_t col) : table(table), col(col) {}

  ItemNums& GetItemNums();
  IntegerLists& GetLists();
  // The files that the disk has changed.
  std::vector<std::string> FindChangedFiles();
  IntegerLists& GetListsForWriting();
  // A list that no cell refers to, for a cell that gets one.
  uint32_t GetFreeListNum();

  void SaveItems();
  void SaveLists();

 private:
  std::string GetItemsDirectory();
  std::string GetListsDirectory();

  LocalFileTable& table;
  const colnum_t col;
  std::unique_ptr<ItemNums> itemNums;
  std::unique_ptr<IntegerLists> lists;
  bool listsAreWritable = false;
  uint32_t nextListNum = 0;  // up to listNumsEnd: free lists
  uint32_t listNumsEnd = 0;
  uint32_t listNumsAtOnce = 64;  // to take next
};
