#pragma once

#include "net/sql/odbc/odbc_sql_connection.h"
#include "net/sql/sql_table_loader.h"

// Inserts many rows with one call. All values go as texts, which every driver turns into what the column holds.
class OdbcTableLoader : public SQLTableLoader {
 public:
  OdbcTableLoader(OdbcSQLConnection& connection, std::string_view table, std::vector<SQLColumn> columns);
  ~OdbcTableLoader() override;

  void AddText(std::string_view text) override;
  void AddNull() override;
  void Finish() override;

 private:
  // The values of a column, each with the same space.
  struct Values {
    size_t size = 0;              // bytes of that space
    std::vector<char> space;      // one value after the other
    std::vector<SQLLEN> lengths;  // or SQL_NULL_DATA
  };

  void Prepare();
  void Bind(size_t column);
  void AddValue(std::string_view bytes) override;
  void EndValue(SQLLEN length);
  void SendRows();
  void Check(SQLRETURN result) const;

  OdbcConnection& connection;
  const std::vector<SQLColumn> columns;
  std::string query;
  SQLHANDLE statement = nullptr;
  std::vector<Values> values;  // by column
  size_t numRowsOfBlock;
  size_t numRows = 0;  // that are not sent yet
  size_t column = 0;   // of the next value
};
