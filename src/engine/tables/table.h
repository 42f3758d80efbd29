#pragma once

#include <cfloat>
#include <cstdint>
#include <memory>
#include <ostream>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "config/config_node.h"

class DatabaseFiles;
class IntegerLists;
class ItemNums;
class UniqueIndex;

using rownum_t = uint64_t;
using colnum_t = uint32_t;
inline constexpr colnum_t noColumn = static_cast<colnum_t>(-1);

// The rows from `first` to the one before `end`.
struct RowRange {
  rownum_t first = 0;
  rownum_t end = static_cast<rownum_t>(-1);
};

// The values of cells that hold nothing.
inline constexpr int64_t nullInt = INT64_MIN;
inline constexpr double nullFloat = DBL_MAX;

enum TableColumnType {
  tct_int,
  tct_float,
  tct_database_itemnum,  // the number of an item of a database field
  tct_custom_itemnum,    // the number of an item in a table that belongs to the column
  tct_set,               // the number of a list in the column's IntegerLists; 0 is the empty set
};

struct TableColumn {
  TableColumnType type = tct_int;
  int dbfieldnum = -1;  // the database field whose items the column holds; -1 without one
  std::string name;
  bool autoIncrement = false;         // a null that is stored becomes the next number
  uint32_t integerBytes = 4;          // 1, 2, 4 or 8
  uint32_t offset = 0;                // of the cell in a row of a file table
  std::string tableFieldName;         // how queries call the column, empty until somebody says so:
  std::string tableName, tableAlias;  // <table or alias>.<field>

  bool IsInteger() const { return type != tct_float; }  // read with GetIntCell
};

// What decides about the order of rows. Nulls come last, in a descending order first.
enum class SortType {
  Integer = 0,  // the number in the cell, also of items
  Float = 1,
  ItemText = 2,       // without regard to case
  Chronological = 3,  // item texts as dates and times, or as numbers
  Natural = 5,        // as suits the column
};
struct SortKey {
  colnum_t column = 0;
  SortType type = SortType::Natural;
  bool ascending = true;
};

// A grid of typed cells. Rows and columns count from 0. Column numbers are not checked.
class Table {
 public:
  virtual ~Table();
  Table(const Table&) = delete;
  Table& operator=(const Table&) = delete;

  // Brings everything to the files and raises when that fails; the table can only be destroyed afterwards.
  virtual void Close(RunContext&) {}

  virtual bool IsLocal() const { return false; }  // a LocalFileTable
  virtual bool IsJoin() const { return false; }   // a JoinTable
  // What messages call a table that refuses changes.
  virtual const char* GetKind() const { return "table"; }

  const char* GetName() const { return name.c_str(); }
  // The database whose items the table refers to.
  DatabaseFiles& GetDatabase() const { return database; }
  rownum_t GetNumRows() const { return numRows; }
  // For tables that do not know their length: makes the row available. Ask for row 0, 1, 2 ... until there is none.
  virtual bool RowExists(rownum_t) { return true; }

  // The description of the columns: a subnode for each, in their order.
  ConfigNode* GetHeader() const { return header.get(); }
  colnum_t GetNumColumns() const { return static_cast<colnum_t>(columns.size()); }
  TableColumn& GetColumn(colnum_t col) { return columns[col]; }
  std::span<const TableColumn> GetColumns() const { return columns; }
  TableColumnType GetColumnType(colnum_t col) const { return columns[col].type; }
  const char* GetColumnName(colnum_t col) const { return columns[col].name.c_str(); }
  // The column that a name stands for: that of its node, its field, the column itself, or what follows the colon in
  // "table:field". noColumn when it stands for none.
  colnum_t GetColumnNumber(RunContext& ctx, std::string_view wanted);
  // A column without which the table is damaged: raises when it is not there.
  const TableColumn& RequireColumn(RunContext& ctx, std::string_view wanted);
  [[noreturn]] void RaiseDamaged() const;

  // For a set the number of its values.
  virtual int64_t GetIntCell(RunContext& ctx, rownum_t row, colnum_t col) = 0;
  virtual double GetFloatCell(RunContext& ctx, rownum_t row, colnum_t col) = 0;
  // The cells of a column in many rows, which costs much less for each.
  virtual void GetIntCells(RunContext& ctx, std::span<const rownum_t> rows, colnum_t col, int64_t* values);
  virtual void GetFloatCells(RunContext& ctx, std::span<const rownum_t> rows, colnum_t col, double* values);
  // The list that holds the values of a set, and where that is. 0 for a set that is empty and has none.
  virtual uint32_t GetSetCellListNum(RunContext& ctx, rownum_t row, colnum_t col) = 0;
  virtual IntegerLists& GetSetColumnIntegerLists(RunContext& ctx, colnum_t col) = 0;
  // The items of a column of type tct_custom_itemnum.
  virtual ItemNums& GetColumnItemNums(RunContext& ctx, colnum_t col) = 0;

  // Changes. Writing behind the last row adds rows; what nobody sets is 0. Tables that are views refuse all of this.
  virtual void SetIntCell(RunContext& ctx, rownum_t row, colnum_t col, int64_t value);
  virtual void SetFloatCell(RunContext& ctx, rownum_t row, colnum_t col, double value);
  virtual void AddSetValue(RunContext& ctx, rownum_t row, colnum_t col, int32_t value);
  virtual void MergeSetCell(RunContext& ctx, rownum_t row, colnum_t col, Table& other, rownum_t otherRow,
                            colnum_t otherCol);
  virtual void Clear(RunContext& ctx);
  // The first key decides, the others where it finds no difference; rows without any keep their order.
  virtual void Sort(RunContext& ctx, const std::vector<SortKey>& keys);

  // For finding the row that has a value in a column. Made when it is missing.
  virtual std::unique_ptr<UniqueIndex> GetUniqueIndex(RunContext& ctx, colnum_t col);

  // Raises when the table is broken.
  virtual void Verify() {}

  // The cell for people: a temporary string, "NULL" for nothing. Items are shown as their numbers, or as their texts
  // when the option "resolve_sql_itemnums" says so.
  std::string GetCellValueAsString(RunContext& ctx, rownum_t row, colnum_t col);
  void ShowItemsAsTexts() { resolveItemnums = true; }
  // Stores the number of an item. An item that is not there is added.
  void SetCellValueAsString(RunContext& ctx, rownum_t row, colnum_t col, std::string_view text);

  // Without a stream to standard output.
  void Dump(RunContext& ctx, std::ostream* out = nullptr);
  // Whether the columns have the same types and all cells the same texts.
  bool TablesEqual(RunContext& ctx, Table& other);

  // The tables of a database, by their names.
  static bool TableExists(const DatabaseFiles& database, std::string_view name);
  static void DropTable(const DatabaseFiles& database, std::string_view name, bool mustExist);

  // "int", "float", "database_itemnum", "custom_itemnum" or "set".
  static const char* TableColumnTypeToString(TableColumnType type);

 protected:
  // Takes over the header, and adds to it what it leaves out.
  Table(RunContext& ctx, DatabaseFiles& database, std::string_view name, ConfigNode* header);

  DatabaseFiles& database;
  std::string name;  // in small letters
  rownum_t numRows = 0;

 private:
  void ReadDescription(RunContext& ctx);
  void ReadColumnType(RunContext& ctx, ConfigNode* node, TableColumn& column);
  [[noreturn]] void RaiseReadOnly(const char* what);

  OwnedNode header;
  std::vector<TableColumn> columns;
  bool resolveItemnums;
};
