#include "database/hierarchies.h"

#include "base/file_trees.h"
#include "database/table_access.h"
#include "database/upkeep_mark.h"
#include "engine/items/database_files.h"
#include "engine/items/item_nums.h"
#include "engine/tables/item_tree.h"
#include "engine/tables/table_cells.h"
#include "tasks/safe_points.h"

namespace {

constexpr const char* markKey = "last_itemnum";
constexpr uint32_t root = ItemTree::root;
constexpr uint32_t itemsBetweenSafePoints = 16'384;

enum Columns : colnum_t { Above, Below };

// Finds the numbers of the items above others. Neighbours mostly have the same one.
class ItemsAbove {
 public:
  ItemsAbove(ItemNums& items, const ItemLevels& levels) : items(items), levels(levels) {}

  uint32_t Find(uint32_t itemnum) {
    const char* text = items.GetItemFromNum(itemnum);
    if (!text) return root;
    std::string above = levels.GetItemAbove(text);
    isStored = levels.IsBottomLevelItem(text);
    if (above != lastText) {
      lastNumber = above.empty() ? root : items.GetNumFromItem(above, false);
      lastText = std::move(above);
    }
    // Each item comes after the one above it, or the items are damaged.
    return lastNumber != 0 && lastNumber < itemnum ? lastNumber : root;
  }
  // Whether the item that was given to Find is stored for log entries.
  bool IsStored() const { return isStored; }

 private:
  ItemNums& items;
  const ItemLevels& levels;
  std::string lastText;
  uint32_t lastNumber = root;
  bool isStored = false;
};

void AddPair(LocalFileTable& table, uint32_t above, uint32_t below) {
  char* row = table.AddRows(1);
  WriteIntCell(row, table.GetColumn(Above), above);
  WriteIntCell(row, table.GetColumn(Below), below);
}

// Adds each item from `first` on, with the one right above it. Returns those that are stored for log entries.
std::vector<uint32_t> AddSubitems(LocalFileTable& subitems, ItemNums& items, const ItemLevels& levels, uint32_t first) {
  std::vector<uint32_t> stored;
  ItemsAbove itemsAbove(items, levels);
  const uint32_t last = items.GetNumItems();
  for (uint32_t item = first; item <= last; item++) {
    if (item % itemsBetweenSafePoints == 0) StopIfCancelled();
    AddPair(subitems, itemsAbove.Find(item), item);
    if (itemsAbove.IsStored()) stored.push_back(item);
  }
  items.ReleaseMemory();
  return stored;
}

// Adds each item with itself, and with all items above it.
void AddBottomLevelItems(LocalFileTable& bottomLevelItems, const ItemTree& tree, const std::vector<uint32_t>& items) {
  for (uint32_t item : items) {
    AddPair(bottomLevelItems, item, item);
    for (uint32_t above = item; above != root;) {
      above = tree.GetItemAbove(above);
      AddPair(bottomLevelItems, above, item);
    }
  }
}

}  // namespace

void UpdateHierarchy(DatabaseFiles& files, const Hierarchy& hierarchy) {
  const std::string markPath = files.GetDirectory() + hierarchy.markName;
  UpkeepMark mark = ReadUpkeepMark(markPath, markKey).value_or(UpkeepMark());
  ItemNums& items = files.GetItems(hierarchy.field);
  const uint32_t numItems = items.GetNumItems();
  const rownum_t coveredPairs = std::max<uint64_t>(mark.covered, root) - root;
  const bool isWhole =
      HasRows(files, hierarchy.subitems, coveredPairs) && HasRows(files, hierarchy.bottomLevelItems, mark.tableRows);
  if (mark.covered >= numItems && isWhole) return;

  auto subitems = OpenToContinue(files, hierarchy.subitems, coveredPairs);
  auto bottomLevelItems = OpenToContinue(files, hierarchy.bottomLevelItems, mark.tableRows);
  const auto isUsable = [](const auto& table) { return table && ItemTree::HasPairs(*table); };
  if (mark.covered == 0 || !isUsable(subitems) || !isUsable(bottomLevelItems)) {
    DeleteFileRetry(markPath);
    mark = {.covered = root};
    subitems = NewLocalFileTable(files, {{.name = "superitem"}, {.name = "subitem"}}, hierarchy.subitems);
    bottomLevelItems =
        NewLocalFileTable(files, {{.name = "superitem"}, {.name = "bottomlevelitem"}}, hierarchy.bottomLevelItems);
  }

  const std::vector<uint32_t> stored =
      AddSubitems(*subitems, items, hierarchy.levels, static_cast<uint32_t>(mark.covered) + 1);
  AddBottomLevelItems(*bottomLevelItems, ItemTree(*subitems), stored);

  mark.covered = numItems;
  mark.tableRows = bottomLevelItems->GetNumRows();
  subitems->Close();
  bottomLevelItems->Close();
  WriteUpkeepMark(markPath, markKey, mark);
}
