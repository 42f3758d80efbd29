/*
 * Puts the SQLConnection interface on top of one OdbcConnection, which it owns. OdbcTableLoader
 * borrows that through GetOdbc, so its rows belong to the same transaction as the statements run
 * here.
 */
#pragma once

#include "net/odbc_connection.h"
#include "net/sql/sql_connection.h"

// A connection to an MS SQL or Oracle server.
class OdbcSQLConnection : public SQLConnection {
 public:
  OdbcSQLConnection(const SQLServer& server, Mode mode);

  uint64_t Run(std::string_view statement) override;
  std::unique_ptr<SQLQueryResult> Query(std::string_view statement) override;
  void BeginTransaction() override { connection.BeginTransaction(); }
  void Commit() override { connection.Commit(); }

  OdbcConnection& GetOdbc() { return connection; }

 private:
  void SelectDatabase(Mode mode);

  OdbcConnection connection;
};
