#include "logproc/database_loader.h"

#include <algorithm>
#include <charconv>

#include "logparse/entries/log_entry.h"
#include "logsource/seen_data.h"
#include "tables/table_cells.h"

namespace {

// What stands in front of anything else, and 0 without a number. "1:02:03" is a duration of 3723 seconds.
template <class Number>
Number ReadNumber(std::string_view text) {
  Number number = 0;
  auto end = std::from_chars(text.data(), text.data() + text.size(), number).ptr;
  if (std::ranges::count(text, ':') != 2) return number;
  for (int i = 0; i < 2 && end < text.data() + text.size() && *end == ':'; i++) {
    Number part = 0;
    end = std::from_chars(end + 1, text.data() + text.size(), part).ptr;
    number = number * 60 + part;
  }
  return number;
}

}  // namespace

DatabaseLoader::DatabaseLoader(RunContext& ctx, SQLDatabase& itsDatabase)
    : database(itsDatabase),
      fields(database.GetFields(ctx)),
      table(OpenLocalFileTable(ctx, database.GetFiles(), "main_table", false)),
      columns(GetMainTableColumns(ctx, fields)),
      extent(database.GetExtent()) {}

// An item never has a smaller number than the one above it.
uint32_t DatabaseLoader::AddItem(RunContext& ctx, int field, const std::string& item) {
  ItemNums& items = database.GetItems(ctx, field);
  if (uint32_t itemnum = items.GetNumFromItem(ctx, item, false)) return itemnum;
  std::string above = fields.GetField(field).GetLevels().GetItemAbove(item);
  if (!above.empty()) AddItem(ctx, field, above);
  return items.GetNumFromItem(ctx, item, true);
}

void DatabaseLoader::Add(RunContext& ctx, LogEntry& entry) {
  char* row = table->AddRows(ctx, 1);
  extent.numRows++;
  for (colnum_t i = 0; i < columns.size(); i++) {
    const MainTableColumn& column = columns[i];
    const TableColumn& cell = table->GetColumn(i);
    std::string_view value = column.field == -1 ? "" : entry.GetValueForDatabaseField(ctx, column.field);
    switch (column.kind) {
      case MainTableColumn::LoadOrder:
        WriteIntCell(row, cell, static_cast<int64_t>(extent.numRows));
        break;
      case MainTableColumn::DateTime: {
        int64_t time = entry.GetDateTimeSeconds(ctx);
        WriteIntCell(row, cell, time);
        extent.firstTime = extent.firstTime == 0 ? time : std::min(extent.firstTime, time);
        extent.lastTime = std::max(extent.lastTime, time);
        break;
      }
      case MainTableColumn::Item:
        WriteIntCell(row, cell,
                     AddItem(ctx, column.field, fields.GetField(column.field).GetLevels().GetStoredItem(value)));
        break;
      case MainTableColumn::Int:
        WriteIntCell(row, cell, ReadNumber<int64_t>(value));
        break;
      case MainTableColumn::Float:
        WriteCell(row, cell, ReadNumber<double>(value));
        break;
    }
  }
}

// Items first, then rows, then what counts them: a run that is killed leaves nothing that refers to what is not there.
void DatabaseLoader::Finish(RunContext& ctx) {
  database.GetFiles().SaveItems(ctx);
  table->Close(ctx);
  database.SetExtent(ctx, extent);
  SaveSeenDataRecords(ctx);
}
