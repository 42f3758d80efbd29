#pragma once

#include <cstdint>
#include <string_view>

#include "foundation/sstring.h"

class RunContext;

// What tables ask of the database. The database layer fills this in at start-up.
struct DatabaseItems {
  // The text of an item; null when nothing has this number. Good until the next question.
  const char* (*getItemFromNum)(RunContext& ctx, int databaseField, uint32_t itemnum) = nullptr;
  // The number of an item. One that is not there is added, or has 0 when the database can only be read.
  uint32_t (*getNumFromItem)(RunContext& ctx, int databaseField, std::string_view item) = nullptr;
  // The number of an item, or 0 when it is not there.
  uint32_t (*findNumFromItem)(RunContext& ctx, int databaseField, std::string_view item) = nullptr;
  // Brings a table up to date, before a query reads it, if the database makes it from others.
  void (*updateTable)(RunContext& ctx, const sstring& tableName) = nullptr;
};
extern DatabaseItems databaseItems;

// The field that has the items of a field's column: some fields of sessions take theirs from other fields.
int GetFieldOfItems(RunContext& ctx, int databaseField);
