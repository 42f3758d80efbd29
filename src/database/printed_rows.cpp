/*
 * Turns tables and query results into lines of text and takes such lines apart again. PrintRows
 * sends the schema as the first line and then builds each row in one reused string, with a
 * ColumnPrinter for each column. The reading side begins with ReadPrintedHeader for the first line
 * and goes on with SplitPrintedRow for the others. The escapes that AppendItem writes are those
 * that SplitPrintedRow undoes, so both must change together.
 */
#include "database/printed_rows.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <sstream>

#include "base/errors.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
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
  // The shortest text that reads back as the same double has at most 24 characters and an int64_t
  // at most 20, so the room suffices and the error code of to_chars is not needed.
  char text[40];
  line.append(text, std::to_chars(text, text + sizeof text, value).ptr);
}

constexpr bool IsSpecial(char c) {
  return c == ',' || c == '\\' || c == '\n';
}

void AppendItem(std::string& line, std::string_view item) {
  if (item.starts_with(' ')) line += '\\';
  if (std::ranges::none_of(item, IsSpecial)) {
    line += item;
    return;
  }
  for (const char c : item) {
    if (IsSpecial(c)) line += '\\';
    line += c == '\n' ? 'n' : c;
  }
}

// The cells of one column.
class ColumnPrinter {
 public:
  ColumnPrinter(LocalFileTable& table, colnum_t number)
      : table(table), number(number), column(table.GetColumn(number)), items(table.FindItems(number)) {}

  void Append(std::string& line, rownum_t row, const char* cells) const {
    // Floats come first because their cells must not be read as integers. Each type has its own
    // null value, and both are printed as NULL.
    if (column.type == tct_float) {
      const auto value = ReadCell<double>(cells, column);
      return value == nullFloat ? void(line += "NULL") : AppendNumber(line, value);
    }
    const int64_t value = ReadIntCell(cells, column);
    if (column.type == tct_int) return value == nullInt ? void(line += "NULL") : AppendNumber(line, value);
    if (column.type == tct_set) return AppendSet(line, row);
    // Numbers of 0 or less stand for no item and leave the cell empty, as does a number for which
    // no text is found.
    const char* item = items && value > 0 ? items->GetItemFromNum(static_cast<uint32_t>(value)) : nullptr;
    if (item) AppendItem(line, item);
  }

 private:
  void AppendSet(std::string& line, rownum_t row) const {
    std::ostringstream values;
    // List number 0 is a set without values, printed as "{}".
    if (const uint32_t list = table.GetSetCellListNum(row, number))
      table.GetSetColumnIntegerLists(number).PrintValue(list, values);
    line += "{" + values.str() + "}";
  }

  LocalFileTable& table;
  const colnum_t number;
  const TableColumn& column;
  ItemNums* const items;  // see Table::FindItems
};

}  // namespace

void PrintRows(LocalFileTable& table, const LineSink& print) {
  print(std::string(printedHeader) + ToConfigLine(WriteTableSchema(table.GetSchema())));
  std::vector<ColumnPrinter> columns;
  for (colnum_t number = 0; number < table.GetNumColumns(); number++) columns.emplace_back(table, number);
  // The pointer is asked for only when there are rows, and then moves on by one row size in each
  // round.
  const char* cells = table.GetNumRows() > 0 ? table.GetRows() : nullptr;
  std::string line;
  for (rownum_t row = 0; row < table.GetNumRows(); row++, cells += table.GetRowSize()) {
    line.clear();
    for (const ColumnPrinter& column : columns) {
      column.Append(line, row, cells);
      line += ',';
    }
    line.pop_back();
    print(line);
  }
}

// The statement is checked before the database is opened. The lines reach the sink before the
// numbering is compared, so a caller must discard what it has received when this raises.
std::string PrintQuery(Profile& profile, const std::string& statement, const LineSink& print) {
  if (KSQLQuery(statement).queryType != KSQLQueryType::Select) throw Error("$lang_messages.ERROR_ONLY_SELECT");
  if (profile.IsMerged()) throw Error("$lang_messages.ERROR_SUBPROFILE_IS_MERGED", {profile.GetName()});
  SQLDatabase database(profile, DatabaseFiles::ReadOnly);
  std::string numbering = database.ReadRowNumbering();
  PrintRows(*database.Query(statement), print);
  if (database.ReadRowNumbering() != numbering)
    throw Error("$lang_messages.ERROR_DATABASE_REPLACED", {profile.GetName()});
  return numbering;
}

std::vector<PrintedColumn> ReadPrintedHeader(RunContext& ctx, std::string_view line) {
  if (!line.starts_with(printedHeader)) throw PlainError("Rows of a table begin with " + std::string(printedHeader));
  const OwnedNode header(NewNode(ctx, nullptr, "header"));
  ReadConfigFromString(header.get(), FromConfigLine(line.substr(printedHeader.size())), "HEADER", CfgKind::Option);
  std::vector<PrintedColumn> columns;
  // A column without a "table_field_name" of its own goes by the name of its node.
  for (ConfigNode* column : header.get()->Subnodes())
    columns.push_back({std::string(OptionText(column, "table_field_name", column->GetName())),
                       std::string(OptionText(column, "table_field_type"))});
  return columns;
}

// A cell without a backslash is a view into the line itself; one with a backslash is decoded into
// the buffer. The line "1,a\,b," gives the three cells "1", "a,b" and an empty one, and an empty
// line gives one empty cell.
void SplitPrintedRow(std::string_view line, std::vector<std::string_view>& cells, std::string& buffer) {
  cells.clear();
  buffer.clear();
  // Decoding never makes a text longer, so the buffer never grows beyond this and the views into
  // it stay valid.
  buffer.reserve(line.size());  // so that the cells in it stay where they are
  for (;;) {
    size_t end = 0;
    while (end < line.size() && line[end] != ',' && line[end] != '\\') end++;
    if (end == line.size() || line[end] == ',') {
      cells.push_back(line.substr(0, end));
    } else {
      const size_t start = buffer.size();
      for (end = 0; end < line.size() && line[end] != ','; end++) {
        const bool isEscaped = line[end] == '\\' && end + 1 < line.size();
        // The condition steps over the backslash before either result is read, so the last part
        // sees the character behind it. A backslash at the very end of the line is kept as it is.
        buffer += isEscaped && line[++end] == 'n' ? '\n' : line[end];
      }
      cells.push_back(std::string_view(buffer).substr(start));
    }
    if (end >= line.size()) return;
    line.remove_prefix(end + 1);
  }
}
