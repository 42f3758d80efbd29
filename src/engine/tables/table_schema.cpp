/*
 * Translates between the columns of a table and the text of its header, in which each column is an
 * entry and the order of the entries is that of the columns. The type names in one list serve both
 * directions: SetType looks up type and width by name, and GetTypeName finds the name again. Where
 * the cells lie in a row is not set here.
 */
#include "engine/tables/table_schema.h"

#include <algorithm>

#include "base/cfg_entry.h"
#include "base/errors.h"

namespace {

struct TypeName {
  const char* name;
  TableColumnType type;
  uint32_t bytes;
};
// Of several names for the same the first one is written.
constexpr TypeName typeNames[] = {
    {"int", tct_int, 4},   {"float", tct_float, 8}, {"database_itemnum", tct_database_itemnum, 4},
    {"set", tct_set, 4},   {"int64", tct_int, 8},   {"custom_itemnum", tct_custom_itemnum, 4},
    {"int32", tct_int, 4}, {"int16", tct_int, 2},   {"int8", tct_int, 1},
};

}  // namespace

const char* TableColumn::GetTypeName() const {
  // The width counts for plain integers only: 8 bytes give "int64", and 4 give "int", which stands
  // before "int32". The search is taken to succeed, so type and width must be a pair from the
  // list, as SetType leaves them.
  return std::ranges::find_if(typeNames,
                              [&](const TypeName& entry) {
                                return entry.type == type && (type != tct_int || entry.bytes == integerBytes);
                              })
      ->name;
}

// The error message names the column, so its name must be set before. An unknown type name leaves
// type and width as they were.
void TableColumn::SetType(std::string_view typeName) {
  const auto found = std::ranges::find(typeNames, typeName, &TypeName::name);
  if (found == std::end(typeNames))
    throw PlainError("Unknown table_field_type: '" + std::string(typeName) + "' of the column " + name);
  type = found->type;
  integerBytes = found->bytes;
}

TableColumn MakeColumn(std::string_view name, std::string_view typeName, std::string_view field) {
  TableColumn column = {.name = std::string(name), .field = std::string(field), .itemsField = std::string(field)};
  column.SetType(typeName);
  return column;
}

std::string WriteTableSchema(const TableSchema& schema) {
  CfgEntry header{"header", "", {}};
  for (const TableColumn& column : schema) {
    CfgEntry& entry = header.Add(column.GetKey());
    entry.Add("table_field_type", column.GetTypeName());
    if (!column.field.empty()) entry.Add("field_name", column.field);
    if (!column.itemsField.empty()) entry.Add("database_field_name", column.itemsField);
    if (column.autoIncrement) entry.Add("auto_increment", "true");
    if (column.type == tct_int) {
      // ReadTableSchema does not look at this number: it takes the width from the type name.
      entry.Add("table_field_integer_bytes", std::to_string(column.integerBytes));
      entry.Add("table_field_integer_is_big_endian", "false");
    }
    // Only a column with a key of its own needs this, because its entry does not bear its name.
    if (!column.key.empty()) entry.Add("table_field_name", column.name);
  }
  return header.ToText();
}

TableSchema ReadTableSchema(std::string_view text, const std::string& path) {
  TableSchema schema;
  for (const CfgEntry& entry : ReadCfgEntry(text, path).entries) {
    const std::string_view type = entry.Get("table_field_type");
    // One entry without a type is enough to refuse the whole header.
    if (type.empty()) throw PlainError("Detected old-style header: " + std::string(text));
    TableColumn& column = schema.emplace_back();
    column.name = entry.name;
    if (const CfgEntry* name = entry.Find("table_field_name")) {
      // An entry "a" with the table_field_name "b" becomes a column with the key "a" and the name
      // "b". Without it the name is "a" and the key stays empty, which WriteTableSchema turns into
      // the same entry again.
      column.key = entry.name;
      column.name = name->value;
    }
    column.SetType(type);
    column.field = entry.Get("field_name");
    column.itemsField = entry.Get("database_field_name");
    column.autoIncrement = entry.Get("auto_increment") == "true";
    // Cells are copied to and from the row without swapping bytes, so numbers in the other order
    // would be misread. A header that does not mention the order is accepted.
    if (type == "int" && entry.Get("table_field_integer_is_big_endian") == "true")
      throw PlainError("Error in " + path + "; endian of column " + column.name +
                       " does not match native machine endian.  This table must have been created on a different "
                       "hardware platform, and cannot be used on this one.  Rebuild the database to fix this.");
  }
  return schema;
}
