// Built-ins with which pages and report files get their numbers.

#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/standard_output.h"
#include "config/display_format.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "database/database.h"
#include "engine/tables/temporary_tables.h"
#include "reports/csv_table.h"
#include "reports/open_tables.h"
#include "reports/report_query.h"
#include "reports/table_readers.h"
#include "script/interp/builtin.h"

namespace {

// Puts the rows into a table, which ends with the run: items as their numbers.
std::unique_ptr<LocalFileTable> MakeTable(DatabaseFiles& files, ReportFields& fields, ElementAnswer& answer) {
  TableSchema schema;
  for (const ReportColumn& column : answer.GetColumns()) {
    // A column with field -1 belongs to no database field, so the field set must not be asked for
    // it; unless it holds items, it becomes int64.
    const bool isFloat =
        column.field != -1 && fields.fields.GetField(column.field).GetType() == DatabaseFieldType::Float;
    TableColumn& added = schema.emplace_back(MakeColumn(column.name,
                                                        column.isItem ? "database_itemnum"
                                                        : isFloat     ? "float"
                                                                      : "int64",
                                                        column.name));
    // Item numbers mean something only within their own field, so the column records the name of
    // the field whose items they are.
    added.itemsField = column.isItem ? fields.fields.GetField(column.field).GetName() : "";
  }
  std::unique_ptr<LocalFileTable> table = NewLocalFileTable(files, schema, NewTemporaryTableName());
  // The table goes when its last owner lets go of it, which for a named table is the entry in
  // OpenTables.
  table->SetDropOnClose(true);
  rownum_t row = 0;
  answer.GiveRows([&](std::span<const ReportCell> cells) {
    for (colnum_t col = 0; col < cells.size(); col++) {
      const ReportCell& cell = cells[col];
      // The type of the table's column decides, not the kind of the cell, so an empty cell becomes
      // the null of that type and differs from a real 0.
      if (table->GetColumnType(col) == tct_float) {
        table->SetFloatCell(row, col, cell.kind == ReportCell::Nothing ? nullFloat : cell.AsFloat());
      } else {
        table->SetIntCell(row, col, cell.kind == ReportCell::Nothing ? nullInt : cell.integer);
      }
    }
    row++;
  });
  return table;
}

// With a name, the rows of an element are also left in a table, which load_table opens; those of the elements of a
// whole report in "name_element".
Value QueryDbForReport(Call& call) {
  RunContext& ctx = call.ctx;
  ConfigNode* node = call.Node(0);
  ConfigNode* result = call.NodeToFill(1);
  const std::string tableName(call.Text(2));
  // Emptied before the query runs, so that nothing of an earlier answer stays among the new rows.
  result->DeleteAllSubnodes();
  SQLDatabase& database = GetCurrentDatabase(ctx);
  ReportQuery query(database, node, GetCurrentView(ctx));
  query.WriteTo(result);
  if (tableName.empty()) return {};

  OpenTables& open = ctx.State<OpenTables>();
  for (const ReportQuery::Element& element : query.GetElements()) {
    // With the table name "sales", a report with the elements "pages" and "days" leaves
    // "sales_pages" and "sales_days", while a single element leaves just "sales".
    const bool isWholeReport = node->FindSubnode("report_elements") != nullptr;
    const std::string name = isWholeReport ? tableName + "_" + element.definition->name : tableName;
    // Using a name again points it to the new table. The earlier one stays in OpenTables, so
    // values of a script that point to it remain valid.
    open.ofReports[name] = open.Add(MakeTable(database.GetFiles(), query.GetFields(), *element.answer));
  }
  return {};
}

// An element of a report that a built-in asks for itself.
OwnedNode NewElement(RunContext& ctx, const char* type) {
  ConfigNode* element = NewNode(ctx, nullptr, "element");
  AddSubnode(element, "report_element_type", type);
  return OwnedNode(element);
}

Value QueryOneDbItem(Call& call) {
  ReportView view = GetCurrentView(call.ctx);
  // Filters given by the caller replace those of the current view rather than adding to them; an
  // empty text keeps the view's own. Only this copy of the view changes.
  if (!call.Text(0).empty()) view.filters = call.Text(0);
  ConfigNode* result = call.NodeToFill(1);
  result->DeleteAllSubnodes();
  // The temporary element lives until the end of this whole statement, so it is still there while
  // WriteTo runs.
  ReportQuery(GetCurrentDatabase(call.ctx), NewElement(call.ctx, "overview").get(), view).WriteTo(result);
  return {};
}

// The days of which there are log entries: 0 = "05/Mar/2024 __:__:__" ...
Value QueryDbCalendar(Call& call) {
  RunContext& ctx = call.ctx;
  ConfigNode* result = call.NodeToFill(0);
  result->DeleteAllSubnodes();
  SQLDatabase& database = GetCurrentDatabase(ctx);
  const DatabaseFieldSet& fields = database.GetFields();
  if (fields.Numbers().dateTime == -1) throw Error("$lang_messages.ERROR_NO_DATETIME_FIELD_FOR_CALENDAR");
  const std::string dateTime = fields.GetField(fields.Numbers().dateTime).GetName();
  OwnedNode element = NewElement(ctx, "table");
  // At level 3 the items are days, so each day with entries gives one row, whatever the number of
  // its entries.
  SetNodeString(element.get(), "header." + dateTime + ".subitems_level", "3");
  SetNodeString(element.get(), "sort_by", dateTime);
  // An empty view is passed in place of the current one, so the filters a user has chosen do not
  // thin out the calendar.
  ReportQuery query(database, element.get(), {});
  const FieldItems& days = query.GetFields().GetItems(fields.Numbers().dateTime);
  query.GetElements()[0].answer->GiveRows([&](std::span<const ReportCell> cells) {
    // The count before the addition serves as the name, which numbers the days from 0 in the order
    // of the rows.
    AddSubnode(result, std::to_string(result->GetSubnodeCount()), days.GetText(cells[0].integer));
  });
  return {};
}

// Into a file, or to the standard output when the path is empty.
Value WriteCsvTable(Call& call) {
  const std::string path(call.Text(1));
  std::optional<FileReplacement> file;
  if (!path.empty()) file.emplace(path);
  auto write = [&](std::string_view text) {
    if (file) {
      file->Write(text);
    } else {
      // The length is passed along because a string_view need not end with a zero byte.
      fwrite(text.data(), 1, text.size(), stdout);
      FlushStandardOutput();
    }
  };
  WriteReportAsCsv(call.ctx, call.Node(0), {.isForSpreadsheets = call.Bool(2)}, write);
  // Reached only when the whole report has been written; an exception on the way leaves the
  // replacement unfinished.
  if (file) file->Finish();
  return {};
}

const BuiltinFamily reportBuiltins{
    {"query_db_calendar", ReadTables<QueryDbCalendar>},
    {"query_one_db_item", ReadTables<QueryOneDbItem>},
    {"write_csv_table", ReadTables<WriteCsvTable>},
    {"query_db_for_report", ReadTables<QueryDbForReport>},
};

}  // namespace
