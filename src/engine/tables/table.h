#pragma once

#include <cfloat>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tables/table_schema.h"

class DatabaseFiles;
class IntegerLists;
class ItemNums;
class LocalFileTable;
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

enum class ItemsAs { Numbers, Texts };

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
  virtual void Close() {}

  virtual bool IsJoin() const { return false; }  // a JoinTable
  // The file table in which the column has the same number, and row r is row r here. Null when there is none.
  virtual LocalFileTable* FindFileTable(colnum_t) { return nullptr; }
  // What messages call a table that refuses changes.
  virtual const char* GetKind() const { return "table"; }

  const char* GetName() const { return name.c_str(); }
  // The database whose items the table refers to.
  DatabaseFiles& GetDatabase() const { return database; }
  rownum_t GetNumRows() const { return numRows; }

  colnum_t GetNumColumns() const { return static_cast<colnum_t>(columns.size()); }
  TableColumn& GetColumn(colnum_t col) { return columns[col]; }
  const TableSchema& GetSchema() const { return columns; }
  TableColumnType GetColumnType(colnum_t col) const { return columns[col].type; }
  const char* GetColumnName(colnum_t col) const { return columns[col].name.c_str(); }
  // The column that a name stands for: its own, its key or its field, or what follows the colon in the key
  // "table:name". noColumn when it stands for none.
  colnum_t GetColumnNumber(std::string_view wanted) const;
  // Raises unless equal numbers in the two columns mean the same: both hold numbers, or texts of the same items.
  // Integers of four bytes may be numbers of texts, as in the tables of hierarchies, unless they belong to another
  // field.
  static void RequireSameMeaning(const DatabaseFiles& database, const TableColumn& a, const TableColumn& b);
  // A column without which the table is damaged: raises when it is not there.
  const TableColumn& RequireColumn(std::string_view wanted) const;
  [[noreturn]] void RaiseDamaged() const { RaiseDamaged(name); }
  // Raises a DamagedFile, so that somebody makes the table anew; the main table cannot be, and gets another error.
  [[noreturn]] static void RaiseDamaged(std::string_view name);

  // For a set the number of its values.
  virtual int64_t GetIntCell(rownum_t row, colnum_t col) = 0;
  virtual double GetFloatCell(rownum_t row, colnum_t col) = 0;
  // The cells of a column in many rows, which costs much less for each. Item 0 is no text, and comes as null.
  virtual void GetIntCells(std::span<const rownum_t> rows, colnum_t col, int64_t* values);
  virtual void GetFloatCells(std::span<const rownum_t> rows, colnum_t col, double* values);
  // The list that holds the values of a set, and where that is. 0 for a set that is empty and has none.
  virtual uint32_t GetSetCellListNum(rownum_t row, colnum_t col) = 0;
  virtual IntegerLists& GetSetColumnIntegerLists(colnum_t col) = 0;
  // The items of a column of type tct_custom_itemnum.
  virtual ItemNums& GetColumnItemNums(colnum_t col) = 0;
  // The texts whose numbers a column holds. Null for a column of other values, or when nobody knows its field.
  ItemNums* FindItems(colnum_t col);

  // Changes. Writing behind the last row adds rows; what nobody sets is 0. Tables that are views refuse all of this.
  virtual void SetIntCell(rownum_t row, colnum_t col, int64_t value);
  virtual void SetFloatCell(rownum_t row, colnum_t col, double value);
  virtual void AddSetValue(rownum_t row, colnum_t col, int32_t value);
  virtual void MergeSetCell(rownum_t row, colnum_t col, Table& other, rownum_t otherRow, colnum_t otherCol);
  virtual void Clear();
  // The first key decides, the others where it finds no difference; rows without any keep their order.
  virtual void Sort(const std::vector<SortKey>& keys);

  // For finding the row that has a value in a column. Made when it is missing.
  virtual std::unique_ptr<UniqueIndex> GetUniqueIndex(colnum_t col);

  // Raises when the table is broken.
  virtual void Verify() {}

  // The cell for people: "NULL" for nothing.
  std::string GetCellText(rownum_t row, colnum_t col, ItemsAs itemsAs);
  // Stores the number of an item. An item that is not there is added.
  void SetCellText(rownum_t row, colnum_t col, std::string_view text);
  // Whether the columns have the same types and all cells the same texts.
  bool TablesEqual(Table& other);

  // The tables of a database, by their names.
  static bool TableExists(const DatabaseFiles& database, std::string_view name);
  static void DropTable(const DatabaseFiles& database, std::string_view name, bool mustExist);

 protected:
  Table(DatabaseFiles& database, std::string_view name, TableSchema schema);

  DatabaseFiles& database;
  std::string name;  // in small letters
  rownum_t numRows = 0;

 private:
  [[noreturn]] void RaiseReadOnly(const char* what);

  TableSchema columns;
};
