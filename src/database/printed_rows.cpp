#include "database/printed_rows.h"

#include <charconv>
#include <cstring>
#include <sstream>

#include "base/errors.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/node_access.h"
#include "database/database.h"
#include "engine/items/integer_lists.h"
#include "engine/items/item_nums.h"
#include "engine/sql/ksql_query.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/table_cells.h"

namespace {

template <class Number>
void AppendNumber(std::string& line, Number value) {
  char text[40];
  line.append(text, std::to_chars(text, text + sizeof text, value).ptr);
}

void AppendItem(std::string& line, std::string_view item) {
  if (item.starts_with(' ')) line += '\\';
  for (size_t end; (end = item.find_first_of("\\,\n")) != item.npos; item.remove_prefix(end + 1)) {
    line.append(item.substr(0, end)) += '\\';
    line += item[end] == '\n' ? 'n' : item[end];
  }
  line += item;
}

void AppendCell(RunContext& ctx, LocalFileTable& table, rownum_t row, const char* cells, colnum_t number,
                std::string& line) {
  const TableColumn& column = table.GetColumn(number);
  if (column.type == tct_float) {
    const auto value = ReadCell<double>(cells, column);
    return value == nullFloat ? void(line += "NULL") : AppendNumber(line, value);
  }
  const int64_t value = ReadIntCell(cells, column);
  if (column.type == tct_int) return value == nullInt ? void(line += "NULL") : AppendNumber(line, value);
  if (column.type == tct_set) {
    std::ostringstream list;
    if (value != 0) {
      IntegerLists& lists = table.GetSetColumnIntegerLists(ctx, number);
      lists.PrintValue(ctx, table.GetSetCellListNum(ctx, row, number), list);
    }
    line += "{" + list.str() + "}";
  } else if (value > 0) {
    ItemNums& items = column.type == tct_custom_itemnum ? table.GetColumnItemNums(ctx, number)
                                                        : table.GetDatabase().GetItems(ctx, column.dbfieldnum);
    if (const char* item = items.GetItemFromNum(static_cast<uint32_t>(value))) AppendItem(line, item);
  }
}

}  // namespace

void PrintRows(RunContext& ctx, LocalFileTable& table, const LineSink& print) {
  print(std::string(printedHeader) + ToConfigLine(ToConfigText(ctx, table.GetHeader(), {.name = "header"})));
  const char* cells = table.GetNumRows() > 0 ? table.GetRows(ctx) : nullptr;
  std::string line;
  for (rownum_t row = 0; row < table.GetNumRows(); row++, cells += table.GetRowSize()) {
    line.clear();
    for (colnum_t column = 0; column < table.GetNumColumns(); column++) {
      if (column > 0) line += ',';
      AppendCell(ctx, table, row, cells, column, line);
    }
    print(line);
  }
}

std::string PrintQuery(RunContext& ctx, Profile& profile, const std::string& statement, const LineSink& print) {
  if (KSQLQuery(statement).queryType != KSQLQueryType::Select) throw Error("$lang_messages.ERROR_ONLY_SELECT");
  if (profile.IsMerged(ctx)) throw Error("$lang_messages.ERROR_SUBPROFILE_IS_MERGED", {profile.GetName()});
  SQLDatabase database(ctx, profile, DatabaseFiles::ReadOnly);
  std::string numbering = database.ReadRowNumbering(ctx);
  PrintRows(ctx, *database.Query(ctx, statement), print);
  if (database.ReadRowNumbering(ctx) != numbering)
    throw Error("$lang_messages.ERROR_DATABASE_REPLACED", {profile.GetName()});
  return numbering;
}

std::vector<PrintedColumn> ReadPrintedHeader(RunContext& ctx, std::string_view line) {
  if (!line.starts_with(printedHeader)) throw PlainError("Rows of a table begin with " + std::string(printedHeader));
  const OwnedNode header(ctx, NewNode(ctx, nullptr, "header"));
  ReadConfigFromString(ctx, header.get(), FromConfigLine(line.substr(printedHeader.size())), "HEADER", CfgKind::Option);
  std::vector<PrintedColumn> columns;
  for (ConfigNode* column : header.get()->Subnodes(ctx))
    columns.push_back({std::string(OptionText(ctx, column, "table_field_name", column->GetName())),
                       std::string(OptionText(ctx, column, "table_field_type"))});
  return columns;
}

void SplitPrintedRow(std::string_view line, std::vector<std::string_view>& cells, std::string& buffer) {
  cells.clear();
  buffer.clear();
  buffer.reserve(line.size());  // so that the cells in it stay where they are
  for (;;) {
    size_t end = line.find_first_of(",\\");
    if (end == line.npos || line[end] == ',') {
      cells.push_back(line.substr(0, end));
    } else {
      const size_t start = buffer.size();
      for (end = 0; end < line.size() && line[end] != ','; end++) {
        const bool isEscaped = line[end] == '\\' && end + 1 < line.size();
        buffer += isEscaped && line[++end] == 'n' ? '\n' : line[end];
      }
      cells.push_back(std::string_view(buffer).substr(start));
    }
    if (end >= line.size()) return;
    line.remove_prefix(end + 1);
  }
}
