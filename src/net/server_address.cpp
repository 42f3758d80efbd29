#include "net/server_address.h"

#include <arpa/inet.h>

#include <algorithm>
#include <charconv>

#include "base/errors.h"
#include "base/secrets.h"
#include "base/sstring.h"
#include "config/config_node.h"
#include "config/encrypted_values.h"
#include "config/node_access.h"
#include "net/network_name.h"

namespace {

struct Scheme {
  std::string_view name;
  uint16_t port;
};
constexpr Scheme schemes[] = {{"ftp", 21}, {"ftps", 21}, {"sftp", 22}, {"http", 80}, {"https", 443}, {"odbc", 0}};

uint16_t GetUsualPort(std::string_view scheme) {
  return std::ranges::find(schemes, scheme, &Scheme::name)->port;
}

bool IsKnownScheme(std::string_view scheme) {
  return std::ranges::find(schemes, scheme, &Scheme::name) != std::end(schemes);
}

bool IsWeb(const ServerAddress& address) {
  return address.scheme.starts_with("http");
}

// Where user, password and server end in an address without its scheme. Somebody may have written a "/" in the
// password as it is: then the text before it is no server.
size_t FindServerEnd(std::string_view rest) {
  size_t slash = rest.find('/');
  const size_t lastAt = rest.rfind('@');
  if (slash == rest.npos || lastAt == rest.npos || lastAt < slash) return std::min(slash, rest.size());
  std::string_view start = rest.substr(0, slash);
  if (ParseHostAndPort(start.substr(start.rfind('@') + 1))) return slash;
  return std::min(rest.find('/', lastAt), rest.size());
}

[[noreturn]] void RaiseInvalid(const std::string& url) {
  throw Error("$lang_messages.ERROR_INVALID_FTP_URL_FORMAT", {HideAddressPassword(url)});
}

// The address that an entry has in place of a path, if it has one.
std::optional<ServerAddress> FindLogAddress(ConfigNode* entry) {
  const std::string url(OptionText(entry, "pathname"));
  const size_t schemeEnd = url.find("://");
  if (schemeEnd == url.npos || !IsKnownScheme(url.substr(0, schemeEnd))) return {};
  ServerAddress address;
  if (!ParseLogSourceURL(url, address)) RaiseInvalid(url);
  return address;
}

}  // namespace

std::optional<HostAndPort> ParseHostAndPort(std::string_view text) {
  HostAndPort server;
  const bool hasBrackets = text.starts_with('[');
  size_t hostEnd = hasBrackets ? text.find(']') : text.find(':');
  if (!hasBrackets && hostEnd != text.npos && text.find(':', hostEnd + 1) != text.npos) hostEnd = text.npos;
  server.host = text.substr(hasBrackets, hostEnd - hasBrackets);
  if (server.host.empty() || server.host.find_first_of("@/% ") != std::string::npos) return {};
  if (in6_addr address; Contains(server.host, ':') && inet_pton(AF_INET6, server.host.c_str(), &address) != 1)
    return {};
  if (hostEnd == text.npos) return hasBrackets ? std::optional<HostAndPort>() : server;

  text.remove_prefix(hostEnd + hasBrackets);
  if (text.empty()) return server;
  const char* end = text.data() + text.size();
  auto [digitsEnd, error] = std::from_chars(text.data() + 1, end, server.port);
  const bool isPort = text[0] == ':' && error == std::errc() && digitsEnd == end && server.port > 0;
  return isPort ? std::optional(server) : std::nullopt;
}

std::string ServerAddress::GetHostAndPort() const {
  std::string name = Contains(host, ':') ? "[" + host + "]" : host;
  if (port != GetUsualPort(scheme)) name += ":" + std::to_string(port);
  return name;
}

void TakeLoginFromAddress(ConfigNode* entry) {
  const std::optional<ServerAddress> address = FindLogAddress(entry);
  if (!address) return;
  std::string url(OptionText(entry, "pathname"));
  const size_t start = url.find("://") + 3;
  const size_t login = std::string_view(url).substr(start, FindServerEnd(url.substr(start))).rfind('@') + 1;
  SetNodeString(entry, "pathname", url.erase(start, login));
  const std::string username(OptionText(entry, "username"));
  SetNodeString(entry, "username", address->username.empty() ? username : address->username);
  // The one beside the address may be encrypted already.
  const std::string password =
      address->password.empty() ? DecryptIfEncrypted(OptionText(entry, "password")) : address->password;
  SetNodeString(entry, "password", password.empty() ? "" : EncryptText(password));
}

void SplitLogAddress(ConfigNode* entry) {
  TakeLoginFromAddress(entry);
  const std::optional<ServerAddress> address = FindLogAddress(entry);
  if (!address) return;
  if (address->scheme == "odbc") {
    SetNodeString(entry, "type", "odbc");
    SetNodeString(entry, "server.dsn", address->host);
    SetNodeString(entry, "server.database_name", address->pathname);
    for (const std::string name : {"username", "password"}) {
      SetNodeString(entry, "server." + name, GetNodeString(entry, name));
      entry->DeleteNodeByPath(name.c_str());
    }
    SetNodeString(entry, "pathname", "");
    return;
  }
  const char* type = address->scheme == "ftps" ? "ftp" : IsWeb(*address) ? "http" : address->scheme.c_str();
  SetNodeString(entry, "type", type);
  SetNodeString(entry, "hostname", address->GetServerName());
  SetNodeString(entry, "pathname", address->pathname);
}

bool ParseLogSourceURL(std::string_view url, ServerAddress& address) {
  const size_t schemeEnd = url.find("://");
  if (schemeEnd != url.npos) {
    address.scheme = url.substr(0, schemeEnd);
    url.remove_prefix(schemeEnd + 3);
  }
  if (!IsKnownScheme(address.scheme)) return false;
  const size_t serverEnd = FindServerEnd(url);
  std::string_view path = url.substr(std::min(serverEnd + 1, url.size()));
  if (!path.empty()) address.pathname = IsWeb(address) ? "/" + std::string(path) : UrlDecode(path);

  url = url.substr(0, serverEnd);
  if (const size_t at = url.rfind('@'); at != url.npos) {
    const size_t colon = std::min(url.find(':'), at);
    address.username = UrlDecode(url.substr(0, colon));
    if (colon < at) address.password = UrlDecode(url.substr(colon + 1, at - colon - 1));
    url.remove_prefix(at + 1);
  }
  std::optional<HostAndPort> server = ParseHostAndPort(url);
  if (!server) return false;
  address.host = server->host;
  address.port = server->port != 0 ? server->port : GetUsualPort(address.scheme);
  return true;
}

std::string GetPathname(ConfigNode* entry) {
  ConfigNode* pathname = entry->GetSubnodeByPath("pathname", IfMissing::Raise);
  const std::string_view text = pathname->GetText();
  return Contains(text, "{=") ? GetShownText(pathname) : std::string(text);
}

ServerAddress ReadServerAddress(ConfigNode* entry) {
  ServerAddress address;
  address.scheme = GetNodeString(entry, "type");
  address.username = OptionText(entry, "username");
  address.password = DecryptIfEncrypted(OptionText(entry, "password"));
  address.hostKey = TrimLeadingWhitespace(TrimTrailingWhitespace(OptionText(entry, "host_key")));
  if (entry->FindSubnode("pathname")) address.pathname = GetPathname(entry);
  const std::string url = GetNodeString(entry, "hostname");
  bool isValid = ParseLogSourceURL(url, address) && address.scheme != "odbc";
  for (const std::string* text : {&address.host, &address.username, &address.password, &address.pathname}) {
    isValid = isValid && !HasControlCharacter(*text);
  }
  if (!isValid) RaiseInvalid(url);
  address.host = ToNetworkName(address.host);
  if (IsWeb(address) && !address.pathname.starts_with('/')) address.pathname.insert(0, "/");
  return address;
}
