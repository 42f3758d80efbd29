#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

class ConfigNode;

// Where an entry of the type "ftp", "sftp" or "http" in "log.source" says that its logs lie.
struct ServerAddress {
  std::string scheme;  // "ftp", "ftps", "sftp", "http" or "https"
  std::string host;
  uint16_t port = 0;
  std::string username;
  std::string password;  // in clear
  std::string hostKey;   // the fingerprint of the key that an SFTP server must have; "": as known_hosts says
  std::string pathname;

  // As in "ftp://www.example.com:2121", for messages and for the names of files.
  std::string GetServerName() const { return scheme + "://" + GetHostAndPort(); }
  // The port is left out where it is the usual one.
  std::string GetHostAndPort() const;
};

struct HostAndPort {
  std::string host;
  uint16_t port = 0;  // 0: the usual one
};
// "host", "host:port", "[IPv6 address]:port"; an IPv6 address may stand alone.
std::optional<HostAndPort> ParseHostAndPort(std::string_view text);

// The option "pathname" of an entry of "log.source". It may hold code between "{=" and "=}", such as for names with a
// date.
std::string GetPathname(ConfigNode* entry);

// The option "hostname" may be an address such as "ftp://user:password@host/directory/file", whose parts go before the
// other options of the entry. Raises when it is none.
ServerAddress ReadServerAddress(ConfigNode* entry);

// An entry may name a log by an address instead of a path, such as the above, or "odbc://user:password@source/database"
// for a table. TakeLoginFromAddress moves user and password from there into the options "username" and "password",
// which hold without them, and encrypts the password. SplitLogAddress does the same and then turns the address into the
// options of its type.
void TakeLoginFromAddress(ConfigNode* entry);
void SplitLogAddress(ConfigNode* entry);

// Sets what the address says. False when it is not valid.
bool ParseLogSourceURL(std::string_view url, ServerAddress& address);
