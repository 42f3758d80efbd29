#pragma once

#include <memory>
#include <vector>

#include "database/database.h"
#include "loading/entry_block.h"

// Makes rows of the main table from packed entries, and gives new items their numbers. Each of both may have a thread
// of its own.
class RowWriter {
 public:
  // The new rows come behind those that count.
  explicit RowWriter(SQLDatabase& database);

  // The numbers of a block's new items, for each text of its plan.
  using ItemNumbers = std::vector<std::vector<uint32_t>>;
  // Items that the database lacks are added to it.
  ItemNumbers NumberNewItems(const EntryBlock& block);
  // The blocks of a packer must come in their order.
  void Add(const EntryBlock& block, const ItemNumbers& newItems, size_t packer);
  // How many rows of the main table others can read, with those that do not count yet.
  uint64_t GetNumRowsInFile() const { return table->GetNumRowsInFile(); }
  // From now on the new rows count. The caller writes the database's info.
  void Finish();

 private:
  // What is known of the texts of one packer.
  struct Packer {
    std::shared_ptr<const EntryPlan> plan;
    struct Text {
      std::vector<const TableColumn*> columns;  // for the items that follow from a text
      std::vector<uint32_t> items;              // their numbers: those of text 0, then of text 1 ...
    };
    std::vector<Text> texts;
    std::vector<const TableColumn*> numberColumns;
  };

  // An item that counts only in entries which have some of the number: visitors are those who view a page.
  struct CountedItem {
    const TableColumn *item, *number;
  };

  void FindCountedItems();
  void UsePlan(Packer& packer, std::shared_ptr<const EntryPlan> plan);
  void FillRows(char* rows, size_t count, const EntryBlock& block, size_t firstEntry, const Packer& packer);

  SQLDatabase& database;
  std::unique_ptr<LocalFileTable> table;
  SQLDatabase::Extent extent;
  std::vector<Packer> packers;

  const TableColumn* loadOrder = nullptr;
  const TableColumn* dateTime = nullptr;          // null without date and time
  std::vector<const TableColumn*> columnOfField;  // by database field
  std::vector<CountedItem> countedItems;
};
