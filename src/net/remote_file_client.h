#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors.h"
#include "net/server_address.h"
#include "net/sockets.h"

class RunContext;

// What a server says of a file or folder.
struct RemoteFile {
  std::string name;
  bool isDirectory = false;
  bool isLink = false;  // FindFile tells what is behind it
  uint64_t size = 0;
  int64_t modified = 0;  // seconds since 1970; 0 when nobody knows
};

// Reads files on another machine. Connects when it is first asked something, and again when the server has hung up
// meanwhile. What the server refuses for good, such as a password, raises an error of another kind than ConnectionLost.
// Paths begin with "/".
class RemoteFileClient {
 public:
  RemoteFileClient(RunContext& ctx, ServerAddress address) : address(std::move(address)), ctx(ctx) {}
  virtual ~RemoteFileClient() = default;

  // What a folder holds, in any order, without "." and "..".
  std::vector<RemoteFile> ListDirectory(const std::string& path);
  // What is behind a link, not the link itself. Nothing when the server knows no such file, or does not show it.
  std::optional<RemoteFile> FindFile(const std::string& path);
  // The same for a path that need not begin with "/", which it does afterwards: it begins in the folder in which the
  // server puts the user, or else at the top.
  std::optional<RemoteFile> Locate(std::string& path);
  // Begins to read a file, `offset` bytes behind its start; sets it to 0 where the server only gives whole files.
  // Otherwise returns what the server says.
  std::string OpenFile(const std::string& path, uint64_t& offset);
  // Some of the next bytes; 0 at the end of the file, and only there.
  size_t ReadFile(char* buffer, size_t size);
  // --- Never wait, nor raise
  virtual void CloseFile() = 0;  // read to its end or not
  virtual void Disconnect() = 0;

  [[noreturn]] void RaiseUnreadable(const std::string& directory, std::string_view reason);

  const ServerAddress address;
  Patience patience;

 protected:
  static constexpr size_t longestListing = 64 << 20;  // in bytes: servers without an end exist

  virtual void Connect() = 0;
  virtual bool IsConnected() const = 0;
  virtual std::string FindHome() { return "/"; }
  // Raises where servers do not tell.
  virtual std::vector<RemoteFile> ReadDirectory(const std::string& path);
  virtual std::optional<RemoteFile> AskForFile(const std::string& path) = 0;
  virtual std::string RequestFile(const std::string& path, uint64_t& offset) = 0;
  virtual size_t ReadData(char* buffer, size_t size) = 0;

  // The descriptor of a new connection.
  int ConnectToServer() { return ConnectToPort(address.host, address.port); }
  int ConnectToPort(const std::string& host, uint16_t port);

  [[noreturn]] void RaiseLost(std::string_view reason);

  RunContext& ctx;

 private:
  template <class Question>
  auto Ask(Question question);
};

// For an entry of the type "ftp", "sftp" or "http" in "log.source".
std::unique_ptr<RemoteFileClient> CreateRemoteFileClient(ConfigNode* entry);

// The clients, for CreateRemoteFileClient.
std::unique_ptr<RemoteFileClient> CreateFtpClient(RunContext& ctx, ServerAddress address, bool usePassive);
std::unique_ptr<RemoteFileClient> CreateSftpClient(RunContext& ctx, ServerAddress address);
std::unique_ptr<RemoteFileClient> CreateHttpClient(RunContext& ctx, ServerAddress address);
