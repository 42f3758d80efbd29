#pragma once

#include <string>

#include "app/update/release_list.h"
#include "net/server_address.h"

// The server that the preferences name, and what the holder of the key that they name has signed there. A FileExchange
// must live: what is downloaded goes through its directory.
class UpdateSource {
 public:
  // Raises when the preferences name none.
  explicit UpdateSource(RunContext& ctx);

  // The version that the server recommends.
  std::string GetCurrentVersion();
  // Chooses the version from which files come.
  const ReleaseList& Open(const std::string& version);
  // The text of its list.
  const std::string& GetListText() const { return listText; }

  // Store a file, or the program for this kind of machine or for that of the option "update_arch", that is known to be
  // the one that was signed.
  void DownloadFile(const std::string& path, const std::string& localPath);
  void DownloadProgram(const std::string& localPath);

 private:
  std::string GetAddress(const std::string& path) const;
  [[noreturn]] void RaiseDamaged(const std::string& path);
  std::string GetText(const std::string& path);
  bool Download(const std::string& path, const std::string& localPath);
  void DownloadSigned(const std::string& path, const std::string& localPath, const std::string& checksum);

  RunContext& ctx;
  ServerAddress server;
  std::string key;
  std::string folder;  // of the version, on the server
  std::string listText;
  ReleaseList list;
};
