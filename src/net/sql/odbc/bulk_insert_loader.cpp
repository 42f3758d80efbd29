#include "net/sql/odbc/bulk_insert_loader.h"

#include "base/charsets.h"
#include "base/errors.h"
#include "net/sql/load_file.h"

// A value that is a NUL is an empty text, and one without anything a null.
BulkInsertLoader::BulkInsertLoader(SQLConnection& connection, std::string_view table, std::vector<SQLColumn> columns)
    : TextTableLoader(connection, table, std::move(columns),
                      {.hasBackslashes = false, .lineEnd = "\r\n", .emptyText = std::string_view("\0", 1)}) {
  connection.Run("set dateformat ymd");  // in some languages 2024-03-05 is a day in May
}

// In characters of 16 bits, which every version reads in the same way. Nor does it skip rows that it does not like.
void BulkInsertLoader::Send(std::string_view lines, uint64_t numRows) {
  const std::u16string wide = ConvertUTF8ToUCS2(lines);
  LoadFile file(connection.GetServer(), {reinterpret_cast<const char*>(wide.data()), 2 * wide.size()});
  const std::string statement =
      "bulk insert " + table + " from " + file.GetQuotedPath() + " with (datafiletype = 'widechar', maxerrors = 0)";
  const uint64_t numLoaded = connection.Run(statement);
  if (numLoaded == numRows) return;
  const std::string reason = std::to_string(numLoaded) + " rows of " + std::to_string(numRows) + " were loaded.";
  throw SQLStatementError(connection.GetServer().GetName(), reason, statement);
}
