/*
 * Writes a database as a folder of text files: first what describes the log data and the fields,
 * then a list of items for each field, then the rows. ExportDatabase runs an Exporter on the
 * folder that WriteExport hands it. The constructor opens the item files and the main table and
 * counts the items, and Write then reads them in turn.
 */
#include "database/moving/database_export.h"

#include "database/database.h"
#include "database/derived_tables.h"
#include "database/moving/export_folder.h"
#include "database/moving/main_table_text.h"
#include "database/moving/step_progress.h"
#include "database/server/server_main_table.h"
#include "engine/tables/table_cells.h"

namespace {

class Exporter {
 public:
  Exporter(SQLDatabase& database, ExportFolder& folder)
      : ctx(database.GetContext()), database(database), fields(database.GetFields()), folder(folder) {
    // All is opened now: a build that begins meanwhile would take away what is not.
    for (int field = 0; field < static_cast<int>(fields.GetNumFields()); field++) {
      if (!HasItemFile(field)) continue;
      itemFields.push_back(field);
      numItems += database.GetItems(field).GetNumItems();
    }
    mainTable = database.OpenMainTable();
  }

  void Write() {
    folder.DescribeLogData(database.GetProfile());
    SQLDatabase::WriteExtent(folder.GetDatabaseInfo(), database.GetExtent());
    folder.WriteFields(database.GetProfile());
    WriteItems();
    WriteMainTable();
  }

 private:
  bool HasItemFile(int field) const { return fields.GetField(field).HasItemNums() && !fields.IsSessionField(field); }

  void WriteItems() {
    StepProgress progress(ctx, itemExportStep, numItems);
    uint64_t written = 0;
    for (int field : itemFields) {
      ItemNums& items = database.GetItems(field);
      ItemFileWriter file(ctx, folder.GetPath(), field);
      const uint32_t highest = items.GetNumItems();
      for (uint32_t itemnum = 1; itemnum <= highest; itemnum++) {
        progress.Reach(++written);
        // A number without text is left out, which leaves a gap in the list. It still counts as
        // progress, since the total was taken from the highest numbers.
        if (const char* text = items.GetItemFromNum(itemnum)) file.Add(itemnum, text);
      }
      folder.Finish(file);
    }
  }

  void WriteMainTable() {
    StepProgress progress(ctx, tableExportStep, mainTable->GetNumRows());
    const std::vector<MainTableColumn> columns = GetExportedColumns(fields);
    MainTableWriter file(ctx, folder.GetPath() + export_names::mainTable, columns, fields);
    std::vector<ExportedValue> values(columns.size());
    const RowBlockBody write = [&](const char* row, rownum_t first, size_t count) {
      // Reports the rows before this block, so the position trails by one block.
      progress.Reach(first);
      for (size_t i = 0; i < count; i++, row += mainTable->GetRowSize()) {
        ReadValues(row, values);
        file.AddRow(values);
      }
    };
    // Rows before this one are read from the server, the others from the local table: with 1000,
    // the server gives rows 0 to 999. They must be written in this order, because the file has no
    // load order and the import numbers the rows as they come.
    const rownum_t firstRowHere = database.GetFirstRowHere();
    if (firstRowHere > 0) ReadServerRows(*database.GetServer(), *mainTable, {0, firstRowHere}, write);
    ForEachBlock(*mainTable, {firstRowHere}, write);
    folder.AddFile(export_names::mainTable, file.Finish());
  }

  void ReadValues(const char* row, std::vector<ExportedValue>& values) const {
    for (colnum_t col = 0; col < values.size(); col++) {
      // The value at 0 belongs to table column 1, the value at 1 to column 2, and so on.
      const TableColumn& column = mainTable->GetColumn(col + 1);  // behind the load order
      if (column.type == tct_float) {
        values[col].real = ReadCell<double>(row, column);
      } else {
        values[col].integer = ReadIntCell(row, column);
      }
    }
  }

  RunContext& ctx;
  SQLDatabase& database;
  const DatabaseFieldSet& fields;
  ExportFolder& folder;
  std::vector<int> itemFields;
  uint64_t numItems = 0;
  std::unique_ptr<LocalFileTable> mainTable;
};

}  // namespace

void ExportDatabase(SQLDatabase& database, const std::string& directory) {
  WriteExport(database.GetContext(), directory, database.GetProfile().GetName(), [&](ExportFolder& folder) {
    // Outlives the Exporter, which is gone with its open table at the end of the next statement.
    const DerivedTablesInUse inUse(database);
    Exporter(database, folder).Write();
  });
}
