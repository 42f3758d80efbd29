#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

enum TableColumnType {
  tct_int,
  tct_float,
  tct_database_itemnum,  // the number of an item of a database field
  tct_custom_itemnum,    // the number of an item in a table that belongs to the column
  tct_set,               // the number of a list in the column's IntegerLists; 0 is the empty set
};

struct TableColumn {
  std::string name;  // as queries call it
  TableColumnType type = tct_int;
  uint32_t integerBytes = 4;   // of the cell, unless it is a float: 1, 2, 4 or 8
  std::string field;           // the database field that the column stands for; empty without one
  std::string itemsField;      // the one whose items it holds, if that is another
  bool autoIncrement = false;  // a null that is stored becomes the next number
  std::string key;             // by which header.cfg and info.cfg know it, if that is not its name

  // In an open table:
  int dbfieldnum = -1;                // the number of the field whose items it holds; -1 without one
  uint32_t offset = 0;                // of the cell in a row of a file table
  std::string tableName, tableAlias;  // as queries call the table from which it comes

  bool IsInteger() const { return type != tct_float; }  // read with GetIntCell
  // Whether it holds texts, as numbers. 0 is none, as null is.
  bool HoldsItems() const { return type == tct_database_itemnum || type == tct_custom_itemnum; }
  const std::string& GetKey() const { return key.empty() ? name : key; }

  // The type as header.cfg and queries name it: int, int8, int16, int32, int64, float, database_itemnum, custom_itemnum
  // or set.
  const char* GetTypeName() const;
  // Raises for a name that means nothing.
  void SetType(std::string_view typeName);
};

// A column of the type. With a field, it holds values or items of that field.
TableColumn MakeColumn(std::string_view name, std::string_view typeName, std::string_view field = "");

// The columns of a table, in their order.
using TableSchema = std::vector<TableColumn>;

// The text of header.cfg:
//
//   header = {
//     visitors = {                                         the key of the column
//       table_field_type = "int"                           see TableColumn::SetType
//       field_name = "visitors"                            its field,
//       database_field_name = "host"                       and the one whose items it holds
//       auto_increment = "true"
//       table_field_integer_bytes = "4"                    of integers
//       table_field_integer_is_big_endian = "false"
//       table_field_name = "count(visitors)"               its name, when it has a key besides
//     } # visitors
//   } # header
std::string WriteTableSchema(const TableSchema& schema);
// The path is that of the file, for messages.
TableSchema ReadTableSchema(std::string_view text, const std::string& path);
