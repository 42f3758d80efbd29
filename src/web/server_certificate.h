#pragma once

#include <openssl/ssl.h>

#include <memory>
#include <string>

class RunContext;

// With what the server speaks HTTPS: the files server.crt and server.key beside the preferences.
class ServerCertificate {
 public:
  explicit ServerCertificate();  // raises when they cannot be used

  // For a new connection; the older ones go on with theirs.
  SSL_CTX* GetContext() const { return context.get(); }
  // Certificates last for months only. Whoever renews one replaces the files, and this reads them then. Files that
  // cannot be used are reported, and change nothing.
  void ReadIfRenewed(RunContext& ctx);

 private:
  std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context{nullptr, SSL_CTX_free};
  std::string identity;  // of the files that were read last
};
