#pragma once

#include <cstdlib>
#include <string>

#include "support/server_process.h"

// A real MariaDB server, which lets everybody do everything: at GetOwnAddress(), port 3399, and at a socket. Starting
// it takes a second, so the tests of a process share one; each uses databases of its own.
class MariaDBServer {
 public:
  static MariaDBServer& Get() {
    static MariaDBServer server;
    return server;
  }

  // For the option "hostname" of a profile.
  static std::string GetHostName() { return GetOwnAddress() + ":3399"; }
  std::string GetSocket() const { return directory + "socket"; }

  // Runs statements, without double quotes in them, in the client program.
  void Run(const std::string& statements) const { ASSERT_EQ(std::system(GetCommand(statements).c_str()), 0); }

  // The last statement of a process that was killed may still be on its way. Nobody else may be connected.
  void AwaitEndOfConnections() const {
    const std::string count =
        "select count(*) from information_schema.processlist where command <> 'Daemon' and id <> connection_id()";
    ASSERT_EQ(std::system(("until " + GetCommand(count) + " | grep -qx 0; do :; done").c_str()), 0);
  }

  const ScratchDirectory directory;

 private:
  // It opens the port before the socket, and serves when both are open.
  MariaDBServer() { Run("do 0"); }

  static std::string GetCommand(const std::string& statements) {
    return "mariadb --no-defaults --default-character-set=utf8mb4 -h " + GetOwnAddress() + " -P 3399 -e \"" +
           statements + "\"";
  }

  std::string MakeCertificate() const {
    const std::string path = directory + "tls.pem";
    const std::string command =
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 -subj /CN=test -keyout " + path +
        " -out " + path + ".crt 2>/dev/null && cat " + path + ".crt >>" + path;
    EXPECT_EQ(std::system(command.c_str()), 0);
    return path;
  }

  const std::string certificate = MakeCertificate();  // with its key
  const ServerProcess process{
      directory,
      {"/usr/sbin/mariadbd", "--no-defaults", "--skip-grant-tables", "--skip-name-resolve",
       "--user=" + std::string(getuid() == 0 ? "root" : ""), "--datadir=" + directory.Path(), "--socket=" + GetSocket(),
       "--port=3399", "--bind-address=" + GetOwnAddress(), "--innodb-flush-log-at-trx-commit=0",
       "--ssl-cert=" + certificate, "--ssl-key=" + certificate,
       "--tmpdir=" + directory.Path()},  // in a common one each new server deletes what others have there
      3399};
};
