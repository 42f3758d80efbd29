#pragma once

#include "database/database.h"
#include "database/derived_tables.h"
#include "script/interp/builtin.h"

// Makes a built-in one that finds the tables of the database whole: see WithWholeTables. It may be called again.
template <Value (*builtin)(Call&)>
Value ReadTables(Call& call) {
  Value result;
  WithWholeTables(GetCurrentDatabase(call.ctx), [&] { result = builtin(call); });
  return result;
}
