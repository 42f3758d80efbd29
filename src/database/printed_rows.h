#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

class LocalFileTable;
class Profile;
class RunContext;

// The rows of a table as lines for other processes and servers, in which an item is its text: each database gives items
// numbers of its own.
//
//   HEADER:header = {\n  loadorder = {\n ...    the columns as configuration text, with "\n" for its line ends
//   1,1709267106,/docs/a\,b.html,200,{3;5;9}    for each row its cells
//
// In an item "\" and "," have a "\" in front, and so has a blank that begins it; a line end is "\n". No item is an
// empty text. A number has all its digits; none is NULL.
using LineSink = std::function<void(std::string_view line)>;
void PrintRows(LocalFileTable& table, const LineSink& print);

// The same for what a "select" finds in the database of a profile; no other statement is run. Returns the numbering of
// its rows (see SQLDatabase::ReadRowNumbering) and raises when that changes meanwhile.
std::string PrintQuery(Profile& profile, const std::string& statement, const LineSink& print);

constexpr std::string_view printedHeader = "HEADER:";

struct PrintedColumn {
  std::string name;
  std::string type;  // "int64", "float", "database_itemnum" ...
};
// Reads the first line. Raises when it is none.
std::vector<PrintedColumn> ReadPrintedHeader(RunContext& ctx, std::string_view line);
// The cells of a row. They are good as long as the line and the buffer.
void SplitPrintedRow(std::string_view line, std::vector<std::string_view>& cells, std::string& buffer);
