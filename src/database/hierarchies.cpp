/*
 * Extends the two hierarchy tables of a field by the items that were numbered since the last run.
 * A mark file holds how many items are covered and how many rows the second table has;
 * UpdateHierarchy checks the tables against it, then continues them or starts anew. The direct
 * pairs go in first, because the climb from each stored item to the root reads them. The mark is
 * written last, when both tables are closed, so it never promises more than they hold.
 */
#include "database/hierarchies.h"

#include <array>
#include <cstring>
#include <vector>

#include "base/file_trees.h"
#include "database/table_access.h"
#include "database/upkeep_mark.h"
#include "engine/items/database_files.h"
#include "engine/items/item_nums.h"
#include "engine/tables/item_tree.h"
#include "tasks/safe_points.h"

namespace {

constexpr const char* markKey = "last_itemnum";
constexpr uint32_t root = ItemTree::root;
constexpr uint32_t itemsBetweenSafePoints = 16'384;

// Finds the numbers of the items above others. Neighbours mostly have the same one.
class ItemsAbove {
 public:
  ItemsAbove(ItemNums& items, const ItemLevels& levels) : items(items), levels(levels) {}

  uint32_t Find(uint32_t itemnum) {
    const char* text = items.GetItemFromNum(itemnum);
    if (!text) return root;
    std::string above = levels.GetItemAbove(text);
    isStored = levels.IsBottomLevelItem(text);
    // The lookup is needed only when the text above changes. At the start the empty text and the
    // root belong together, so a first item with nothing above it needs no lookup either.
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

// Adds rows to a table, many at once.
class PairWriter {
 public:
  explicit PairWriter(LocalFileTable& table) : table(table) {}

  void Add(uint32_t above, uint32_t below) {
    constexpr size_t mostWaiting = 4096;
    pairs.push_back({above, below});
    if (pairs.size() == mostWaiting) Finish();
  }
  // Must follow the last Add: no destructor writes the pairs that still wait.
  void Finish() {
    if (pairs.empty()) return;
    // Copies the pairs as they lie in memory, so a row must be exactly two numbers of four bytes,
    // the one above first.
    memcpy(table.AddRows(pairs.size()), pairs.data(), pairs.size() * sizeof pairs[0]);
    pairs.clear();
  }

 private:
  LocalFileTable& table;
  std::vector<std::array<uint32_t, 2>> pairs;
};

// Adds each item from `first` on, with the one right above it. Returns those that are stored for log entries.
std::vector<uint32_t> AddSubitems(LocalFileTable& subitems, ItemNums& items, const ItemLevels& levels, uint32_t first) {
  std::vector<uint32_t> stored;
  ItemsAbove itemsAbove(items, levels);
  PairWriter pairs(subitems);
  const uint32_t last = items.GetNumItems();
  for (uint32_t item = first; item <= last; item++) {
    if (item % itemsBetweenSafePoints == 0) StopIfCancelled();
    pairs.Add(itemsAbove.Find(item), item);
    if (itemsAbove.IsStored()) stored.push_back(item);
  }
  pairs.Finish();
  items.ReleaseMemory();
  return stored;
}

// Adds each item with itself, and with all items above it.
void AddBottomLevelItems(LocalFileTable& bottomLevelItems, const ItemTree& tree, const std::vector<uint32_t>& items) {
  PairWriter pairs(bottomLevelItems);
  for (uint32_t item : items) {
    pairs.Add(item, item);
    // Ends at the root because Find gives each item a lower number than its own. With 7 below 4
    // and 4 below root 1, the rows are (7,7), (4,7) and (1,7).
    for (uint32_t above = item; above != root;) {
      above = tree.GetItemAbove(above);
      pairs.Add(above, item);
    }
  }
  pairs.Finish();
}

}  // namespace

void UpdateHierarchy(DatabaseFiles& files, const Hierarchy& hierarchy) {
  const std::string markPath = files.GetDirectory() + hierarchy.markName;
  UpkeepMark mark = ReadUpkeepMark(markPath, markKey).value_or(UpkeepMark());
  ItemNums& items = files.GetItems(hierarchy.field);
  const uint32_t numItems = items.GetNumItems();
  // The root has no pair. With root 1, ten covered items make nine pairs, for items 2 to 10;
  // without a mark, the maximum keeps the difference at 0 instead of wrapping around.
  const rownum_t coveredPairs = std::max<uint64_t>(mark.covered, root) - root;
  const bool isWhole =
      HasRows(files, hierarchy.subitems, coveredPairs) && HasRows(files, hierarchy.bottomLevelItems, mark.tableRows);
  if (mark.covered >= numItems && isWhole) return;

  auto subitems = OpenToContinue(files, hierarchy.subitems, coveredPairs);
  auto bottomLevelItems = OpenToContinue(files, hierarchy.bottomLevelItems, mark.tableRows);
  const auto isUsable = [](const auto& table) { return table && ItemTree::HasPairs(*table); };
  if (mark.covered == 0 || !isUsable(subitems) || !isUsable(bottomLevelItems)) {
    // The mark goes before the tables are replaced, or a run that stops midway would leave it
    // beside tables it does not describe.
    DeleteFileRetry(markPath);
    mark = {.covered = root};
    subitems = NewLocalFileTable(files, {{.name = "superitem"}, {.name = "subitem"}}, hierarchy.subitems);
    bottomLevelItems =
        NewLocalFileTable(files, {{.name = "superitem"}, {.name = "bottomlevelitem"}}, hierarchy.bottomLevelItems);
  }

  const std::vector<uint32_t> stored =
      AddSubitems(*subitems, items, hierarchy.levels, static_cast<uint32_t>(mark.covered) + 1);
  // The tree is built from old and new pairs together, as a new item can lie below one from an
  // earlier run.
  AddBottomLevelItems(*bottomLevelItems, ItemTree(*subitems), stored);

  mark.covered = numItems;
  // This count cannot be derived from the number of items, as each stored item adds a row for
  // every level above it.
  mark.tableRows = bottomLevelItems->GetNumRows();
  subitems->Close();
  bottomLevelItems->Close();
  WriteUpkeepMark(markPath, markKey, mark);
}
