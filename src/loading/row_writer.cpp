/*
 * Turns blocks of parsed entries into rows of the main table. For each block, NumberNewItems first
 * finds or adds the numbers of its new texts, and Add then appends these to the lists of one
 * packer and fills the rows from them, column by column. Blocks for the same packer must be added
 * in their order, because entries refer to texts by their place in lists that grow from block to
 * block. Finish comes last and makes the new rows count.
 */
#include "loading/row_writer.h"

#include <algorithm>
#include <cstring>

#include "base/errors.h"
#include "engine/tables/table_cells.h"
#include "loading/entry_plan.h"

// Whether the cell holds an amount above zero. The null of a float is a value of its own, which
// has to be ruled out separately.
static bool HasSome(const char* row, const TableColumn& number) {
  if (number.type != tct_float) return ReadIntCell(row, number) > 0;
  const double value = ReadCell<double>(row, number);
  return value > 0 && value != nullFloat;
}

RowWriter::RowWriter(SQLDatabase& itsDatabase)
    : database(itsDatabase),
      table(OpenLocalFileTable(database.GetFiles(), "main_table", false)),
      extent(database.GetExtent()),
      columnOfField(database.GetFields().GetNumFields()) {
  // Rows beyond the extent are left from a load that did not finish. They must go, because new
  // rows are numbered from the extent.
  table->CutRows(extent.numRows);
  for (colnum_t i = 0; i < table->GetNumColumns(); i++) {
    const TableColumn* column = &table->GetColumn(i);
    if (column->dbfieldnum != -1) {
      columnOfField[column->dbfieldnum] = column;
    } else {
      (column->name == "loadorder" ? loadOrder : dateTime) = column;
    }
  }
  // The load order and a column for each field are required, except for session fields. A table
  // without a date column is accepted.
  bool isWhole = loadOrder != nullptr;
  const DatabaseFieldSet& fields = database.GetFields();
  for (size_t field = 0; field < columnOfField.size(); field++) {
    isWhole &= columnOfField[field] || fields.IsSessionField(static_cast<int>(field));
  }
  if (!isWhole) table->RaiseDamaged();
  FindCountedItems();
}

void RowWriter::FindCountedItems() {
  const DatabaseFieldSet& fields = database.GetFields();
  for (size_t field = 0; field < columnOfField.size(); field++) {
    const std::string_view name = fields.GetField(field).GetOnlyWith();
    if (name.empty() || !columnOfField[field]) continue;
    const int number = fields.FindField(name);
    const TableColumn* column = number == -1 ? nullptr : columnOfField[number];
    // A column of item numbers holds no amounts, so it cannot tell whether a row has some.
    if (!column || column->type == tct_database_itemnum) {
      throw Error("$lang_messages.ERROR_UNKNOWN_ONLY_WITH",
                  {fields.GetField(field).GetName(), name, database.GetProfile().GetName()});
    }
    countedItems.push_back({columnOfField[field], column});
  }
}

// This also empties the item lists, so the texts of a new plan count from 0 again.
void RowWriter::UsePlan(Packer& packer, std::shared_ptr<const EntryPlan> plan) {
  packer = {};
  for (const EntryPlan::Text& text : plan->texts) {
    Packer::Text& known = packer.texts.emplace_back();
    for (int field : text.fields) known.columns.push_back(columnOfField[field]);
  }
  for (EntryPlan::Number number : plan->numbers) packer.numberColumns.push_back(columnOfField[number.field]);
  // Moved only now, since the loops above still read the plan.
  packer.plan = std::move(plan);
}

RowWriter::ItemNumbers RowWriter::NumberNewItems(const EntryBlock& block) {
  ItemNumbers numbers(block.newItems.size());
  for (size_t text = 0; text < numbers.size(); text++) {
    std::vector<uint32_t>& items = numbers[text];
    const std::vector<int>& fields = block.plan->texts[text].fields;
    const TextList& newItems = block.newItems[text];
    std::vector<ItemNums*> tables;
    for (int field : fields) tables.push_back(&database.GetItems(field));
    // Eight texts ahead. Being a multiple of the number of fields, it leads to a value of the same
    // field, and so of the same table.
    const size_t ahead = 8 * fields.size();
    for (size_t i = 0; i < newItems.Size(); i++) {
      const size_t place = i % fields.size();
      // The first field of this text that shares the table. With tables A, B, A, place 2 finds
      // place 0, so the value is compared with the one 2 before it, and an equal one takes over
      // its number without a lookup.
      const size_t firstPlace = std::ranges::find(tables, tables[place]) - tables.begin();
      const size_t before = place - firstPlace;  // a host is the visitor, too
      if (before > 0 && newItems[i] == newItems[i - before]) {
        items.push_back(items[items.size() - before]);
        continue;
      }
      if (newItems[i].empty()) {  // a subprofile has no value there
        items.push_back(0);
        continue;
      }
      if (i + ahead < newItems.Size()) tables[place]->Prefetch(newItems[i + ahead]);
      const uint32_t known = tables[place]->GetNumFromItem(newItems[i], false);
      // Number 0 stands for no item, which is why it can also mean that the lookup found nothing.
      items.push_back(known != 0 ? known : database.AddMissingItem(fields[place], newItems[i]));
    }
  }
  return numbers;
}

// One column after the other.
void RowWriter::FillRows(char* rows, size_t count, const EntryBlock& block, size_t firstEntry, const Packer& packer) {
  const size_t rowSize = table->GetRowSize();
  // The type that getValue returns sets how many bytes are written, so it has to be as wide as the
  // cell.
  const auto fill = [=](const TableColumn& column, auto getValue) {
    char* cell = rows + column.offset;
    for (size_t i = 0; i < count; i++, cell += rowSize) {
      const auto value = getValue(i);
      memcpy(cell, &value, sizeof value);
    }
  };
  // Copies the row count before the next line raises it. With 1000 rows present, a batch of 128
  // gets 1001 to 1128, and the next one begins at 1129.
  fill(*loadOrder, [before = extent.numRows](size_t i) { return before + i + 1; });
  extent.numRows += count;
  if (dateTime) fill(*dateTime, [times = &block.times[firstEntry]](size_t i) { return times[i]; });

  const size_t numTexts = packer.texts.size(), numNumbers = packer.numberColumns.size();
  for (size_t text = 0; text < numTexts; text++) {
    const auto& [columns, items] = packer.texts[text];
    const uint32_t* texts = block.GetTexts(firstEntry) + text;
    for (size_t i = 0; i < columns.size(); i++) {
      fill(*columns[i], [=, item = items.data() + i, numColumns = columns.size()](size_t entry) {
        // Items lie text by text, with one number for each column. With 2 columns, text 3 has its
        // numbers at 6 and 7.
        return item[texts[entry * numTexts] * numColumns];
      });
    }
  }
  for (size_t number = 0; number < numNumbers; number++) {
    const TableColumn& column = *packer.numberColumns[number];
    const EntryBlock::Number* numbers = block.GetNumbers(firstEntry) + number;
    if (column.type == tct_float) {
      fill(column, [=](size_t entry) { return numbers[entry * numNumbers].real; });
    } else {
      for (size_t i = 0; i < count; i++) WriteIntCell(rows + i * rowSize, column, numbers[i * numNumbers].integer);
    }
  }
  // Has to follow the loops above, as it reads the numbers they wrote. An item whose number is not
  // above zero becomes 0, so that the row does not count for it.
  for (const auto& [item, number] : countedItems) {
    for (char* row = rows; row != rows + count * rowSize; row += rowSize) {
      if (!HasSome(row, *number)) WriteCell<uint32_t>(row, *item, 0);
    }
  }
}

void RowWriter::Add(const EntryBlock& block, const ItemNumbers& newItems, size_t number) {
  if (number >= packers.size()) packers.resize(number + 1);
  // Taken after the resize, which may move the packers.
  Packer& packer = packers[number];
  if (packer.plan != block.plan) UsePlan(packer, block.plan);
  for (size_t text = 0; text < packer.texts.size(); text++) {
    std::vector<uint32_t>& items = packer.texts[text].items;
    // The block starts its list over, and its entries count texts from 0 again. Otherwise the new
    // items go behind those of earlier blocks.
    if (block.beginAnew[text]) items.clear();
    items.insert(items.end(), newItems[text].begin(), newItems[text].end());
  }
  // Only after the items are appended, since later blocks may refer to texts that came with a
  // block without entries. The minimum and maximum below also need at least one time.
  if (block.numEntries == 0) return;

  constexpr size_t mostAtOnce = 128;  // which the processor has at hand for each column
  char* rows = table->AddRows(block.numEntries);
  for (size_t entry = 0; entry < block.numEntries; entry += mostAtOnce) {
    const size_t count = std::min(mostAtOnce, block.numEntries - entry);
    FillRows(rows + entry * table->GetRowSize(), count, block, entry, packer);
  }
  if (!dateTime) return;
  auto [first, last] = std::ranges::minmax(block.times);
  extent.IncludeTimes(first, last);
}

// Items first, then rows, then what counts them: whoever is killed leaves nothing that refers to what is not there.
void RowWriter::Finish() {
  database.GetFiles().SaveItems();
  table->Close();
  // Until then a new RowWriter would cut the added rows off again.
  database.SetExtent(extent);
}
