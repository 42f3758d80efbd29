/*
 * Builds an SQLServer from the options of a profile or of a bare node, and writes names and texts
 * as its statements need them. Both GetSQLServer functions go through ReadServer and differ only
 * in the function that looks up an option. QuoteName depends on the type and the keywords, so it
 * gives the right answer only after ReadServer has filled them in.
 */
#include "net/sql/sql_server.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/encrypted_values.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "net/server_address.h"

std::string SQLServer::GetName() const {
  if (type != SQLServerType::MySQL) return dataSource;
  // A socket takes the place of host and port, as in ReadServer, which does not even ask for a
  // host name then.
  if (!socket.empty()) return socket;
  return port == 0 ? host : host + ":" + std::to_string(port);
}

std::string SQLServer::GetFullTableName(std::string_view name) const {
  return ToLowerASCII(tablePrefix + std::string(name) + tableSuffix);
}

size_t SQLServer::GetLongestName() const {
  // 64 is the limit of MySQL. MS SQL would take 128 but is held to the same.
  return type == SQLServerType::Oracle ? 30 : 64;
}

static SQLServer ReadServer(RunContext& ctx, std::string_view profileName,
                            const std::function<std::string(const std::string& option)>& get) {
  auto need = [&](const char* option) {
    std::string value = get(option);
    if (value.empty()) {
      throw Error("$lang_messages.ERROR_SQL_OPTION_MISSING",
                  {profileName, std::string("database.options.server.") + option});
    }
    return value;
  };
  SQLServer server{.type = GetSQLServerType(get("type"))};
  // Callers must sort out profiles with the internal database before they ask for a server. The
  // choice of fileMethods below also relies on this.
  if (server.type == SQLServerType::Internal) throw InternalError();
  if (server.type != SQLServerType::MySQL) {
    server.dataSource = need("dsn");
  } else if (server.socket = get("socket"); server.socket.empty()) {
    const std::string name = need("hostname");
    const auto address = ParseHostAndPort(name);
    // The client library would take "x=y" for an option of its own.
    if (!address || Contains(name, '=')) {
      throw Error("$lang_messages.ERROR_SQL_INVALID_HOST", {profileName, name});
    }
    server.host = address->host;
    server.port = address->port;
  }
  server.username = get("username");
  server.password = DecryptIfEncrypted(get("password"));
  server.database = get("database_name");
  // Stays empty when the profile has no name either, which TryLoading's caller has to test.
  if (server.database.empty()) server.database = profileName;
  server.tablePrefix = get("sql_table_name_prefix");
  server.tableSuffix = get("sql_table_name_suffix");
  // For an empty or unreadable text atoi gives 0, so the default of 600 seconds stays, as it does
  // for a negative number.
  if (const int timeout = std::atoi(get("timeout").c_str()); timeout > 0) server.timeout = timeout;
  // The index is server.type, so the order must be that of SQLServerType. A method of another
  // server does not match: "sqlldr" with MS SQL leaves readsLoadFiles false, and the rows go
  // through ODBC.
  constexpr std::string_view fileMethods[] = {"load_data_server_infile", "bulk_insert", "sqlldr"};
  server.readsLoadFiles = get("bulk_import_method") == fileMethods[static_cast<size_t>(server.type)];
  // The program sqlldr runs on our side and reads files of ours, so Oracle needs no directory that
  // the server can see.
  if (server.readsLoadFiles && server.type != SQLServerType::Oracle) {
    server.loadDirectory = need("load_data_directory");
    server.loadDirectoryOnServer = get("load_data_directory_on_server");
    if (server.loadDirectoryOnServer.empty()) server.loadDirectoryOnServer = server.loadDirectory;
  }
  // QuoteName looks names up in capitals, so these must be in capitals too.
  for (ConfigNode* word : GetSqlKeywords(ctx)->Subnodes()) server.keywords.insert(word->GetName());
  return server;
}

SQLServer GetSQLServer(const Profile& profile) {
  return ReadServer(profile.GetContext(), profile.GetName(), [&](const std::string& option) {
    return std::string(profile.GetOption("database.options.server." + option));
  });
}

SQLServer GetSQLServer(std::string_view profileName, ConfigNode* options) {
  return ReadServer(options->GetContext(), profileName,
                    [&](const std::string& option) { return std::string(OptionText(options, option)); });
}

static bool IsPlainName(std::string_view name) {
  // Only ASCII letters count, whatever the locale. A name that starts with a digit or an
  // underscore gets quotes.
  auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
  return !name.empty() && isLetter(name[0]) &&
         std::ranges::all_of(name, [&](char c) { return isLetter(c) || IsDigit(c) || c == '_'; });
}

std::string SQLServer::QuoteName(std::string_view name) const {
  if (IsPlainName(name) && !keywords.contains(ToUpperASCII(name))) return std::string(name);
  const std::string quote = type == SQLServerType::MySQL ? "`" : "\"";
  // A quote inside the name is doubled so that it does not end the name: a"b becomes "a""b".
  return quote + ReplaceAll(name, quote, quote + quote) + quote;
}

std::string QuoteText(SQLServerType type, std::string_view text) {
  const std::string quoted = "'" + ReplaceAll(text, "'", "''") + "'";
  // In MySQL a backslash starts an escape, so each is doubled: C:\x becomes 'C:\\x'. For the
  // others it is a plain character.
  return type == SQLServerType::MySQL ? ReplaceAll(quoted, "\\", "\\\\") : quoted;
}
