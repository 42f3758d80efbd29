#pragma once

#include "net/sql/sql_connection.h"

struct st_mysql;

// A connection to a MySQL or MariaDB server.
class MySQLConnection : public SQLConnection {
 public:
  MySQLConnection(const SQLServer& server, Mode mode);
  ~MySQLConnection() override;

  uint64_t Run(std::string_view statement) override;
  std::unique_ptr<SQLQueryResult> Query(std::string_view statement) override;
  void BeginTransaction() override { Run("start transaction"); }
  void Commit() override { Run("commit"); }

  // Runs a "load data local" statement, which gets this text whatever file it names. Raises unless the server takes
  // that many rows as they are. No other statement gets any data of this machine, nor does the server on its own.
  void Load(std::string_view statement, std::string_view text, uint64_t numRows);

  // Raises what the server or the library said last, as SQLStatementError or ConnectionLost.
  [[noreturn]] void RaiseLastError(std::string_view statement) const;

 private:
  struct SignIn {
    bool usesTLS = true;  // where the server offers it
    bool checksCertificate = false;
    const char* plugins = nullptr;  // of the client library, with commas; null: all
  };
  void Connect();
  bool TryToConnect(const SignIn& signIn);  // false: see the last error
  void SetOptions(const SignIn& signIn);
  void NoticeLostMachine(bool isOn);
  void SelectDatabase(Mode mode);
  void OfferTextToLoad();
  bool Send(std::string_view statement);  // false: see the last error

  st_mysql* connection = nullptr;
  std::string_view textToLoad;  // what is left of it
  bool isLoading = false;
};
