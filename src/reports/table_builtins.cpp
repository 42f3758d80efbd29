// Tables for scripts: those in files, and what queries give.

#include "base/errors.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/server/server_query.h"
#include "database/server/server_table.h"
#include "database/server/server_tables.h"
#include "database/upkeep.h"
#include "engine/items/item_nums.h"
#include "engine/sql/ksql_query.h"
#include "engine/tables/table_cells.h"
#include "reports/open_tables.h"
#include "reports/queried_entries.h"
#include "script/interp/builtin.h"
#include "tasks/database_writing.h"

namespace {

// The tables live in the state of the run context, so one that load_table adds is found by later
// calls in the same context.
OpenTables& GetOpenTables(Call& call) {
  return call.ctx.State<OpenTables>();
}

// The pointer is looked up among the open tables before anything is read through it. A value that
// still names an unloaded table thus raises an error here, and the functions below can use the
// reference without checks of their own.
Table& TableArgument(Call& call, size_t i = 0) {
  Table* table = call.Argument(i).GetTable();
  if (!table || !GetOpenTables(call).tables.contains(table)) {
    throw PlainError(std::string(call.Name()) + "() needs a table that is open");
  }
  return *table;
}

// --- Whole tables

// Scripts describe columns by nodes, as header.cfg does.
Value CreateTable(Call& call) {
  const std::string name(call.Text(0));
  DatabaseFiles& files = GetCurrentDatabase(call.ctx).GetFiles();
  ConfigNode* header = call.Node(1);
  // The nodes become text and are parsed again, so that the one reader of schemas also serves
  // columns that a script describes.
  const TableSchema schema = ReadTableSchema(ToConfigText(header), header->GetFullName());
  return GetOpenTables(call).Add(NewLocalFileTable(files, schema, name));
}

Value LoadTable(Call& call) {
  OpenTables& open = GetOpenTables(call);
  std::string_view name = call.Text(0);
  // Tables of reports come first: one of them hides a table in a file with the same name. They are
  // open already, so nothing is added for them.
  if (auto table = open.ofReports.find(name); table != open.ofReports.end()) return table->second;
  SQLDatabase& database = GetCurrentDatabase(call.ctx);
  if (name == "%main_table") return open.Add(std::move(OpenAllEntries(database).table));
  return open.Add(OpenLocalFileTable(database.GetFiles(), name, false));
}

Value UnloadTable(Call& call) {
  OpenTables& open = GetOpenTables(call);
  // Looks the pointer up itself instead of using TableArgument(), which would raise an error:
  // unloading what is not open, or a second time, does nothing.
  auto table = open.tables.find(call.Argument(0).GetTable());
  if (table == open.tables.end()) return {};
  table->second->Close();
  // A table may also be known by a name for reports. That entry has to go too, or load_table would
  // hand out a closed table. The entry in tables is erased last, since table->first is needed
  // until then.
  std::erase_if(open.ofReports, [&](auto& named) { return named.second == table->first; });
  open.headers.erase(table->first);
  open.tables.erase(table);
  return {};
}

// The header is made from the schema when it is first asked for, then kept. Later calls give the
// same node, with what scripts or NameColumns() changed in it. The node belongs to the open tables
// and goes when UnloadTable() erases it.
ConfigNode* FindHeader(Call& call, const Table& table) {
  const auto [header, isNew] = GetOpenTables(call).headers.try_emplace(&table, NewNode(call.ctx, nullptr, "header"));
  if (isNew) ParseConfigText(header->second.get(), WriteTableSchema(table.GetSchema()), table.GetName());
  return header->second.get();
}

Value GetTableHeader(Call& call) {
  return FindHeader(call, TableArgument(call));
}
Value GetTableName(Call& call) {
  return TableArgument(call).GetName();
}
Value GetNumRows(Call& call) {
  return TableArgument(call).GetNumRows();
}

Value SortTable(Call& call) {
  constexpr std::pair<std::string_view, SortType> types[] = {{"integer", SortType::Integer},
                                                             {"float", SortType::Float},
                                                             {"alphabetical", SortType::ItemText},
                                                             {"chronological", SortType::Chronological}};
  // The column is argument 1, by number, the name of the order argument 2, and argument 4 a flag
  // that goes into the sort key as it is.
  Table& table = TableArgument(call);
  std::string_view wanted = call.Text(2);
  for (auto [name, type] : types) {
    if (name != wanted) continue;
    table.Sort({{static_cast<colnum_t>(call.Int(1)), type, call.Bool(4)}});
    return {};
  }
  // Reached only when no name in the list matches, as a match returns from within the loop.
  throw Error("Evaluation error: $lang_messages.ERROR_UNKNOWN_SORT_TYPE").With("type", wanted);
}

// What the query gives, or the empty text for a statement that gives no rows.
Value RunKsqlQuery(Call& call) {
  // Unlike RunDatabaseQuery(), this also gives a table when the query finds no rows, so a script
  // can still read its header.
  std::unique_ptr<Table> result = GetCurrentDatabase(call.ctx).Query(std::string(call.Text(0)));
  return result ? Value(GetOpenTables(call).Add(std::move(result))) : Value();
}

// Scripts find the columns of an answer by their names. Of several with one name the others keep their numbers.
void NameColumns(ConfigNode* header) {
  for (ConfigNode* column : header->Subnodes()) {
    // Without a table_field_name the column's own node name serves, so field_name is set in every
    // case.
    const std::string name(OptionText(column, "table_field_name", column->GetName()));
    SetNodeString(column, "field_name", name);
    // Names with a dot stay out of node names, since dots part the steps of a path, as in
    // $lang_messages.ERROR_UNKNOWN_SORT_TYPE. With two columns called hits, the first node becomes
    // hits, the second finds it taken; field_name is hits in both.
    if (!Contains(name, '.') && !header->FindSubnode(name)) column->SetName(name);
  }
}

// Where the log entries lie on a server, it answers. An answer without rows is an empty text, too.
Value RunDatabaseQuery(Call& call) {
  const std::string statement(call.Text(0));
  const bool endsWithTable = call.Bool(1), updatesTables = call.Bool(2);
  SQLDatabase& database = GetCurrentDatabase(call.ctx);
  std::unique_ptr<LocalFileTable> result;
  if (!database.IsOnServer()) {
    result = database.Query(statement);  // which brings the tables up to date that it reads
  } else {
    if (updatesTables) {  // as the last update may have left them before settings changed
      // Lives until the end of this block, so it covers both the refresh and the update, and is
      // gone before the query is sent.
      const DatabaseWriting writing(database.GetProfile());
      database.Refresh();
      UpdateAllTables(database);
    }
    // The callback fills result while the server's answer is at hand. If it is not called, result
    // stays null, which the next check takes like an answer without rows.
    QueryServer(database, statement, [&](SQLQueryResult& answer) { result = MakeTableOfAnswer(database, answer); });
  }
  // Checked before the table is added, so an empty answer is dropped with the pointer that owns it
  // and does not stay among the open tables.
  if (!result || result->GetNumRows() == 0) return {};
  // Has to be set before result is moved from. With the flag the table is dropped when it is
  // closed, for instance by unload_table.
  result->SetDropOnClose(endsWithTable);
  Table* const answer = GetOpenTables(call).Add(std::move(result));
  // The names go into the header that FindHeader() keeps, so get_table_header gives them to the
  // script afterwards.
  NameColumns(FindHeader(call, *answer));
  return answer;
}

// Keeps the name and width in bytes of each column for the server. The first column of another
// type raises an error, and as UploadQuery() calls this before it writes, an existing table is
// then left as it was.
std::vector<SQLColumn> GetIntegerColumns(Call& call, Table& table) {
  std::vector<SQLColumn> columns;
  for (const TableColumn& column : table.GetSchema()) {
    if (column.type != tct_int) {
      throw PlainError("Unknown column type in " + std::string(call.Name()) + "(): " + column.GetTypeName());
    }
    columns.push_back({column.name, SQLColumn::Int, static_cast<int>(column.integerBytes)});
  }
  return columns;
}

// Rows are written in ascending order because a new target has none: each row is added behind the
// last one by writing its cells. Nulls are copied as the number that stands for them.
void CopyIntegers(Table& source, Table& target) {
  for (rownum_t row = 0; row < source.GetNumRows(); row++) {
    for (colnum_t col = 0; col < source.GetNumColumns(); col++) {
      target.SetIntCell(row, col, source.GetIntCell(row, col));
    }
  }
}

// The loader gets values without row or column, so their order alone decides where they land: row
// by row, with the columns as GetIntegerColumns() lists them.
void SendIntegers(Table& source, SQLTableLoader& loader) {
  for (rownum_t row = 0; row < source.GetNumRows(); row++) {
    for (colnum_t col = 0; col < source.GetNumColumns(); col++) {
      const int64_t value = source.GetIntCell(row, col);
      // nullInt marks a null only in our own tables; sent as a number it would be an ordinary
      // value on the server.
      value == nullInt ? loader.AddNull() : loader.AddInt(value);
    }
  }
}

// Puts what the query gives, integers alone, into a table of the profile's database: on its server, if it has one. A
// table of this name is replaced.
Value UploadQuery(Call& call) {
  RunContext& ctx = call.ctx;
  SQLDatabase& database = GetCurrentDatabase(ctx);
  const std::unique_ptr<LocalFileTable> result = database.Query(std::string(call.Text(0)));
  // In lower case from here on, so that the check against the database's tables and the new table
  // use the same spelling.
  const std::string name = ToLowerASCII(call.Text(1));
  if (!result) throw PlainError(std::string(call.Name()) + "() needs a query that gives rows");
  const std::vector<SQLColumn> columns = GetIntegerColumns(call, *result);
  // Both branches below replace a table of this name, so this has to come first: otherwise a query
  // could overwrite one of the database's own tables.
  if (IsTableOfDatabase(database, name)) throw Error("$lang_messages.ERROR_TABLE_OF_DATABASE", {name});
  if (database.IsOnServer()) {
    // The lambda refers to result and does not own it. That holds because the rows are sent within
    // this block, while result still exists.
    const ServerTable table = {.name = name,
                               .columns = columns,
                               .isNew = true,
                               .newRows = {0, result->GetNumRows()},
                               .send = [&](SQLTableLoader& loader, UploadProgress*) { SendIntegers(*result, loader); }};
    SendNewRows(database.ConnectToServer(), {table});
  } else {
    const auto table = NewLocalFileTable(database.GetFiles(), result->GetSchema(), name);
    CopyIntegers(*result, *table);
    // The table is closed and not put among the open ones; a script that wants to read it has to
    // load it by its name.
    table->Close();
  }
  return {};
}

// --- Cells

struct Cell {
  // Takes arguments 0 to 2 of the call: table, row and column. The row is read as a floating-point
  // number, which is exact for whole numbers up to 2^53. The column is checked here for everyone,
  // the row only where RequireRow() is called.
  explicit Cell(Call& call)
      : table(TableArgument(call)),
        row(static_cast<rownum_t>(call.Argument(1).Float())),
        column(static_cast<colnum_t>(call.Int(2))) {
    if (column >= table.GetNumColumns()) {
      throw PlainError(std::string("The table ") + table.GetName() + " has no column " + std::to_string(column));
    }
  }
  // Behind the last row there is nothing to read, but rows can be added.
  void RequireRow() const {
    if (row < table.GetNumRows()) return;
    throw PlainError(std::string("The table ") + table.GetName() + " has no row " + std::to_string(row));
  }

  Table& table;
  rownum_t row;
  colnum_t column;
};

Value GetCellValue(Call& call) {
  Cell cell(call);
  cell.RequireRow();
  if (cell.table.GetColumnType(cell.column) == tct_float) {
    return cell.table.GetFloatCell(cell.row, cell.column);
  }
  const int64_t value = cell.table.GetIntCell(cell.row, cell.column);
  return value == nullInt ? int64_t{nullInt32} : value;  // scripts know nothing else for null
}

Value SetCellValue(Call& call) {
  Cell cell(call);
  // The row is not checked, as writing may add one. The type of the column decides how the value
  // is read: whole numbers go through Int64(), so large ones do not lose digits as they would in a
  // double.
  switch (cell.table.GetColumnType(cell.column)) {
    case tct_float:
      cell.table.SetFloatCell(cell.row, cell.column, call.Float(3));
      break;
    case tct_set:
      throw PlainError("Internal Error: Unknown column type 4 in table_set_cell_value()");
    default:
      cell.table.SetIntCell(cell.row, cell.column, call.Argument(3).Int64());
  }
  return {};
}

Value GetCellText(Call& call) {
  Cell cell(call);
  cell.RequireRow();
  // A column without items has no texts to look up, so its number is shown instead.
  const bool hasTexts = cell.table.FindItems(cell.column);
  return cell.table.GetCellText(cell.row, cell.column, hasTexts ? ItemsAs::Texts : ItemsAs::Numbers);
}

Value SetCellText(Call& call) {
  Cell cell(call);
  cell.table.SetCellText(cell.row, cell.column, call.Text(3));
  return {};
}

// --- Tables that scripts keep as nodes: "header" with a node for each column, "data" with one for each row

// For each column of the header its place in the rows: that of the cell that is named like its field. -1 without one.
std::vector<int> FindPlaces(ConfigNode* header, ConfigNode* firstRow) {
  // Only the first row is looked at, so all rows must have their cells in the same order. With the
  // fields page and hits and a first row of the cells hits and page, the places are 1 and 0.
  // Without rows, all are -1.
  std::vector<int> places;
  for (ConfigNode* column : header->Subnodes()) {
    const std::string name(GetNodeString(column, "field_name"));
    int place = -1;
    for (size_t i = 0; firstRow && i < firstRow->Subnodes().size(); i++) {
      if (firstRow->Subnodes()[i]->GetName() == name) place = static_cast<int>(i);
    }
    places.push_back(place);
  }
  return places;
}

// The type is a parameter so that columns of whole numbers are added up exactly in int64_t, while
// others use double.
template <class Number>
struct SumAndMaximum {
  void Add(Number value) {
    sum += value;
    maximum = std::max(maximum, value);
  }
  void WriteTo(ConfigNode* sums, ConfigNode* maxima, const std::string& name) const {
    Value(sum).StoreIn(AddSubnode(sums, name));
    Value(maximum).StoreIn(AddSubnode(maxima, name));
  }

  Number sum = 0;
  Number maximum = 0;
};

// Sums and largest values of the columns, as nodes 0, 1 ...
Value SumAndMaxTable(Call& call) {
  ConfigNode* rows = call.Node(0);
  ConfigNode* sums = call.NodeToFill(1);
  ConfigNode* maxima = call.NodeToFill(2);
  const std::vector<ConfigNode*>& data = rows->Subnodes();
  ConfigNode* firstRow = data.empty() ? nullptr : data[0];
  // The header is a sibling of the data node, so it is found through the parent. It is looked for
  // before the two results are cleared: if it is missing, they keep what they had.
  const std::vector<int> places = FindPlaces(rows->GetParent()->GetSubnodeByPath("header", IfMissing::Raise), firstRow);
  sums->DeleteAllSubnodes();
  maxima->DeleteAllSubnodes();
  for (size_t column = 0; column < places.size(); column++) {
    // Whether a column is real is known only after its last cell, so both sums are kept. For 3, 4
    // and 2.5 the whole sum ends at 7 and the real one at 9.5; the 2.5 makes the column real, so
    // 9.5 is written. A cell with a text does the same.
    SumAndMaximum<int64_t> whole;
    SumAndMaximum<double> real;
    bool isReal = false;
    // A column without a place goes through no rows and gets 0 for both, so that the numbers of
    // the result nodes still match those of the header's columns.
    for (ConfigNode* row : places[column] == -1 ? std::vector<ConfigNode*>() : data) {
      ConfigNode* cell = row->GetSubnodeByNumber(places[column]);
      if (cell->GetType() == NodeType::Float || cell->GetType() == NodeType::String) {
        isReal = true;
        real.Add(cell->GetFloatValue());
      } else if (cell->GetType() == NodeType::Int || cell->GetType() == NodeType::Uint64) {
        whole.Add(cell->GetInt64Value());
        real.Add(cell->GetFloatValue());
      }
    }
    const std::string name = std::to_string(column);
    isReal ? real.WriteTo(sums, maxima, name) : whole.WriteTo(sums, maxima, name);
  }
  return {};
}

// Scripts call by the names on the left, so changing one breaks the scripts that use it, while the
// functions can be renamed freely.
const BuiltinFamily tableBuiltins{
    {"create_table", CreateTable},
    {"load_table", LoadTable},
    {"unload_table", UnloadTable},
    {"get_table_header", GetTableHeader},
    {"get_table_name", GetTableName},
    {"table_get_num_rows", GetNumRows},
    {"table_get_cell_value", GetCellValue},
    {"table_set_cell_value", SetCellValue},
    {"table_get_cell_string_value", GetCellText},
    {"table_set_cell_string_value", SetCellText},
    {"sort_table", SortTable},
    {"ksql_query", RunKsqlQuery},
    {"database_sql_query", RunDatabaseQuery},
    {"ksql_query_upload_to_database", UploadQuery},
    {"sum_and_max_table", SumAndMaxTable},
};

}  // namespace
