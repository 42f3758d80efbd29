#include "net/sql/mysql/mysql_connection.h"

#include <mariadb/errmsg.h>
#include <mariadb/mysql.h>
#include <mariadb/mysqld_error.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <utility>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/sstring.h"
#include "config/config_node.h"

namespace {

// Ways to sign in that do not send the password itself, and beside them those that encrypt it.
constexpr const char* pluginsWithHashes = "mysql_native_password,client_ed25519,auth_gssapi_client,parsec";
constexpr const char* pluginsWithKeys =
    "mysql_native_password,client_ed25519,auth_gssapi_client,parsec,caching_sha2_password,sha256_password";

class MySQLResult : public SQLQueryResult {
 public:
  MySQLResult(const MySQLConnection& connection, st_mysql* handle, MYSQL_RES* result, std::string_view statement)
      : connection(connection),
        handle(handle),
        result(result),
        numColumns(mysql_num_fields(result)),
        statement(statement) {}
  ~MySQLResult() override { mysql_free_result(result); }

  size_t GetNumColumns() const override { return numColumns; }
  std::string GetColumnName(size_t column) const override { return GetColumn(column).name; }
  SQLColumn::Type GetColumnType(size_t column) const override {
    const MYSQL_FIELD& its = GetColumn(column);
    switch (its.type) {
      case MYSQL_TYPE_TINY:
      case MYSQL_TYPE_SHORT:
      case MYSQL_TYPE_INT24:
      case MYSQL_TYPE_LONG:
      case MYSQL_TYPE_LONGLONG:
      case MYSQL_TYPE_YEAR:
        return SQLColumn::Int;
      case MYSQL_TYPE_DECIMAL:
      case MYSQL_TYPE_NEWDECIMAL:
        return its.decimals == 0 ? SQLColumn::Int : SQLColumn::Float;  // as sums are
      case MYSQL_TYPE_FLOAT:
      case MYSQL_TYPE_DOUBLE:
        return SQLColumn::Float;
      case MYSQL_TYPE_DATETIME:
      case MYSQL_TYPE_TIMESTAMP:
        return SQLColumn::Time;
      default:
        return SQLColumn::Text;
    }
  }
  bool FetchNextRow() override {
    row = mysql_fetch_row(result);
    if (!row && mysql_errno(handle) != 0) connection.RaiseLastError(statement);
    if (row) lengths = mysql_fetch_lengths(result);
    return row;
  }
  bool IsNull(size_t column) const override { return !GetCell(column); }
  std::string_view GetText(size_t column) const override {
    const char* cell = GetCell(column);
    return cell ? std::string_view(cell, lengths[column]) : std::string_view();
  }

 private:
  // Something else than the server may answer in its place.
  void RequireColumn(size_t column) const {
    if (column < numColumns) return;
    throw SQLStatementError(connection.GetServer().GetName(), "Its answer lacks columns.", statement);
  }
  const MYSQL_FIELD& GetColumn(size_t column) const {
    RequireColumn(column);
    return *mysql_fetch_field_direct(result, static_cast<unsigned>(column));
  }
  const char* GetCell(size_t column) const {
    RequireColumn(column);
    return row[column];
  }

  const MySQLConnection& connection;
  st_mysql* const handle;
  MYSQL_RES* const result;
  const size_t numColumns;
  const std::string statement;
  MYSQL_ROW row = nullptr;
  const unsigned long* lengths = nullptr;
};

}  // namespace

MySQLConnection::MySQLConnection(const SQLServer& server, Mode mode) : SQLConnection(server) {
  try {
    Connect();
    SelectDatabase(mode);
  } catch (...) {
    mysql_close(connection);
    throw;
  }
}

MySQLConnection::~MySQLConnection() {
  mysql_close(connection);
}

static thread_local std::string unansweredQuestion;  // of the server, when a connection was tried last

// The client library looks for this function in the program when a server asks for more than the password, such as a
// code. Else it would ask on the terminal, and wait there for ever.
extern "C" char* mysql_authentication_dialog_ask(st_mysql*, int, const char* question, char*, int) {
  unansweredQuestion = TrimTrailingWhitespace(question);
  return nullptr;
}

bool MySQLConnection::TryToConnect(const SignIn& signIn) {
  static const int initialized = mysql_server_init(0, nullptr, nullptr);  // by one thread
  if (connection) mysql_close(std::exchange(connection, nullptr));
  connection = initialized == 0 ? mysql_init(nullptr) : nullptr;
  if (!connection) throw std::bad_alloc();
  SetOptions(signIn);
  unansweredQuestion.clear();
  const bool hasSocket = !server.socket.empty();
  return mysql_real_connect(connection, hasSocket ? "localhost" : server.host.c_str(), server.username.c_str(),
                            server.password.c_str(), nullptr, server.port, hasSocket ? server.socket.c_str() : nullptr,
                            0);
}

// The server says how it wants to get the password. Whoever listens on the way must not read it there, nor another user
// of this machine who has taken the port of a server that is away.
void MySQLConnection::Connect() {
  const bool hasSocket = !server.socket.empty() || (server.host == "localhost" && server.port == 0);
  auto isRefusedHere = [&] { return mysql_errno(connection) == CR_PLUGIN_NOT_ALLOWED; };
  bool isConnected = TryToConnect({.plugins = hasSocket ? nullptr : pluginsWithHashes});
  if (!isConnected && isRefusedHere()) {
    // These encrypt it themselves, but not when they are told to use TLS and the server has none.
    const bool offersTLS = connection->server_capabilities & CLIENT_SSL;
    isConnected = TryToConnect({.usesTLS = offersTLS, .plugins = pluginsWithKeys});
    if (!isConnected && isRefusedHere()) {
      if (offersTLS) isConnected = TryToConnect({.checksCertificate = true});
      if (!isConnected)
        throw Error("$lang_messages.ERROR_SQL_CLEAR_PASSWORD", {server.GetName(), mysql_error(connection)});
    }
  }
  if (!isConnected && !unansweredQuestion.empty()) {
    throw Error("$lang_messages.ERROR_SQL_QUESTION", {server.GetName(), server.username, unansweredQuestion});
  }
  if (!isConnected) {
    throw ConnectionLost("$lang_messages.ERROR_SQL_NO_CONNECTION", {server.GetName(), mysql_error(connection)});
  }
  // Firewalls forget connections that are silent for minutes, as some are while a log is read.
  const int secondsOfSilence = 60, secondsBetween = 10;
  setsockopt(mysql_get_socket(connection), IPPROTO_TCP, TCP_KEEPIDLE, &secondsOfSilence, sizeof secondsOfSilence);
  setsockopt(mysql_get_socket(connection), IPPROTO_TCP, TCP_KEEPINTVL, &secondsBetween, sizeof secondsBetween);
  NoticeLostMachine(true);
}

// When the other machine is gone without a word, its system confirms nothing any more.
void MySQLConnection::NoticeLostMachine(bool isOn) {
  const int longestSilence = isOn ? 30'000 : 0;  // milliseconds; 0: the one that SetOptions has set
  setsockopt(mysql_get_socket(connection), IPPROTO_TCP, TCP_USER_TIMEOUT, &longestSilence, sizeof longestSilence);
}

void MySQLConnection::SetOptions(const SignIn& signIn) {
  const unsigned longestSilence = server.timeout, longestGreeting = std::min(longestSilence, 30u);
  mysql_options(connection, MYSQL_OPT_CONNECT_TIMEOUT, &longestGreeting);
  mysql_options(connection, MYSQL_OPT_READ_TIMEOUT, &longestSilence);
  mysql_options(connection, MYSQL_OPT_WRITE_TIMEOUT, &longestSilence);
  mysql_options(connection, MYSQL_SET_CHARSET_NAME, "utf8mb4");
  const unsigned overNetwork = MYSQL_PROTOCOL_TCP;  // or else the usual socket stands for "localhost", with any port
  if (server.port != 0) mysql_options(connection, MYSQL_OPT_PROTOCOL, &overNetwork);
  // TLS where the server offers it. Its certificate is mostly not checked: most servers make one for themselves.
  const my_bool on = 1;
  if (server.socket.empty() && signIn.usesTLS) mysql_options(connection, MYSQL_OPT_SSL_ENFORCE, &on);
  if (signIn.checksCertificate) mysql_options(connection, MYSQL_OPT_SSL_VERIFY_SERVER_CERT, &on);
  if (signIn.plugins) mysql_options(connection, MARIADB_OPT_RESTRICTED_AUTH, signIn.plugins);
  // Whatever the server is set to: what cannot be stored as it is gets refused, each statement counts at once and gives
  // all of its rows, and the server waits for us as long as we do. When other programs keep a table from being deleted
  // it says so, before we give up waiting.
  mysql_options(connection, MYSQL_INIT_COMMAND,
                "set session sql_mode = 'STRICT_ALL_TABLES,NO_ENGINE_SUBSTITUTION', autocommit = 1, "
                "sql_select_limit = 18446744073709551615, sql_safe_updates = 0, lock_wait_timeout = 300, "
                "wait_timeout = 86400, net_read_timeout = 600, net_write_timeout = 600");
  OfferTextToLoad();
}

// Whatever file of this machine the server asks for, it gets `textToLoad`, and that only while Load runs.
void MySQLConnection::OfferTextToLoad() {
  const unsigned on = 1;
  mysql_options(connection, MYSQL_OPT_LOCAL_INFILE, &on);
  mysql_set_local_infile_handler(
      connection,
      [](void** reader, const char*, void* owner) {
        *reader = owner;
        return static_cast<MySQLConnection*>(owner)->isLoading ? 0 : 1;
      },
      [](void* reader, char* buffer, unsigned size) {
        std::string_view& text = static_cast<MySQLConnection*>(reader)->textToLoad;
        const size_t n = text.copy(buffer, size);
        text.remove_prefix(n);
        return static_cast<int>(n);
      },
      [](void*) {},
      [](void*, char* message, unsigned size) {
        message[std::string_view("The server asks for a file.").copy(message, size - 1)] = '\0';
        return CR_UNKNOWN_ERROR;
      },
      this);
}

void MySQLConnection::SelectDatabase(Mode mode) {
  if (server.database.empty()) return;
  if (mysql_select_db(connection, server.database.c_str()) == 0) return;
  const std::string name = server.QuoteName(server.database);
  if (mode == ExistingDatabase || mysql_errno(connection) != ER_BAD_DB_ERROR) RaiseLastError("use " + name);
  Run("create database if not exists " + name + " character set utf8mb4");
  Run("use " + name);
}

void MySQLConnection::RaiseLastError(std::string_view statement) const {
  const unsigned code = mysql_errno(connection);
  const std::string reason = mysql_error(connection);
  const bool isOfClient = (code >= CR_MIN_ERROR && code <= CR_MAX_ERROR) || IS_MARIADB_ERROR(code);
  if (isOfClient || code == ER_SERVER_SHUTDOWN || code == ER_CONNECTION_KILLED) {
    throw ConnectionLost("$lang_messages.ERROR_SQL_CONNECTION_LOST", {server.GetName(), reason});
  }
  throw SQLStatementError(server.GetName(), reason, statement);
}

bool MySQLConnection::Send(std::string_view statement) {
  DebugLine(Debug::Statements, "Running SQL query [conn=", this, "]: ", statement);
  return mysql_real_query(connection, statement.data(), statement.size()) == 0;
}

uint64_t MySQLConnection::Run(std::string_view statement) {
  if (!Send(statement)) RaiseLastError(statement);
  if (MYSQL_RES* result = mysql_use_result(connection)) mysql_free_result(result);
  return mysql_affected_rows(connection);
}

std::unique_ptr<SQLQueryResult> MySQLConnection::Query(std::string_view statement) {
  if (!Send(statement)) RaiseLastError(statement);
  MYSQL_RES* result = mysql_use_result(connection);
  if (result) return std::make_unique<MySQLResult>(*this, connection, result, statement);
  if (mysql_errno(connection) != 0) RaiseLastError(statement);
  return nullptr;
}

// Each server says it with a code of its own. MySQL 8 refuses unless it is set up otherwise.
static bool RefusesLocalData(unsigned code) {
  constexpr unsigned ofMySQL = 3948;
  return code == ER_NOT_ALLOWED_COMMAND || code == ER_LOAD_INFILE_CAPABILITY_DISABLED || code == ofMySQL;
}

void MySQLConnection::Load(std::string_view statement, std::string_view text, uint64_t numRows) {
  textToLoad = text;
  isLoading = true;
  NoticeLostMachine(false);  // a server that waits for a lock of others takes none of the text, and looks the same
  const bool isDone = Send(statement);
  NoticeLostMachine(true);
  isLoading = false;
  if (!isDone && RefusesLocalData(mysql_errno(connection))) {
    throw Error("$lang_messages.ERROR_SQL_NO_LOCAL_DATA", {server.GetName()});
  }
  if (!isDone) RaiseLastError(statement);
  // What is wrong with data from a client does not end the statement.
  if (mysql_affected_rows(connection) == numRows && mysql_warning_count(connection) == 0) return;
  auto warnings = Query("show warnings");
  const std::string reason(warnings->FetchNextRow() ? warnings->GetText(2) : "Rows are missing.");
  throw SQLStatementError(server.GetName(), reason, statement);
}
