/*
 * Loads the certificate and its key into an OpenSSL context, and loads them again when the files
 * have changed. The constructor and ReadIfRenewed both use MakeContext, which finishes a new
 * context before it replaces the present one, so a failed renewal leaves the server with what it
 * had.
 */
#include "web/server_certificate.h"

#include <openssl/err.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "base/errors.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/installation.h"
#include "tasks/error_report.h"

namespace {

using TlsContext = std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)>;

std::string GetCertificatePath() {
  return GetLogAnalysisInfoDirectory() + "server.crt";
}
std::string GetKeyPath() {
  return GetLogAnalysisInfoDirectory() + "server.key";
}

// Raises what openssl would not say. The files may be links to those of another program, in folders that are closed.
void RequireReadable(const std::string& path) {
  // Only a refused permission raises here. A missing file passes, and the OpenSSL calls in
  // MakeContext then fail with their own messages.
  if (access(path.c_str(), R_OK) == 0 || errno != EACCES) return;
  throw PlainError("HTTPS needs '" + path + "', which the user '" + GetCurrentUserName() +
                   "' may not read. Let him: \"The web server\" in Help tells how.");
}

TlsContext MakeContext() {
  const std::string certificate = GetCertificatePath(), key = GetKeyPath();
  for (const std::string& path : {certificate, key}) RequireReadable(path);
  TlsContext tls(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
  if (!tls) throw PlainError("Error creating SSL context");
  SSL_CTX_set_min_proto_version(tls.get(), TLS1_2_VERSION);
  SSL_CTX_set_mode(tls.get(), SSL_MODE_RELEASE_BUFFERS);  // an idle connection takes little memory then
  SSL_CTX_set_default_passwd_cb(tls.get(), [](char*, int, int, void*) { return 0; });  // nobody is there to be asked
  if (SSL_CTX_use_certificate_chain_file(tls.get(), certificate.c_str()) != 1) {
    throw PlainError("Error using SSL certificate file '" + certificate +
                     "': HTTPS needs a certificate there, in PEM form. To do without, set server.https to false.");
  }
  // Has to come after the certificate: OpenSSL compares the key with the one already loaded, and
  // only so can a key that belongs to another certificate be told from an unreadable file.
  if (SSL_CTX_use_PrivateKey_file(tls.get(), key.c_str(), SSL_FILETYPE_PEM) != 1) {
    const bool isOther = ERR_GET_REASON(ERR_peek_last_error()) == X509_R_KEY_VALUES_MISMATCH;
    throw PlainError(
        isOther ? "SSL private key check failed: '" + key + "' is not the key of the certificate '" + certificate + "'."
                : "Error loading SSL key file '" + key +
                      "': HTTPS needs the key of the certificate there, in PEM form and without a password.");
  }
  return tls;
}

}  // namespace

// The identity is taken before the files are read. If they are replaced in between, the next
// ReadIfRenewed sees a difference and reads them again.
ServerCertificate::ServerCertificate() : identity(GetFileIdentity({GetCertificatePath(), GetKeyPath()})) {
  context = MakeContext();
}

void ServerCertificate::ReadIfRenewed(RunContext& ctx) {
  std::string present = GetFileIdentity({GetCertificatePath(), GetKeyPath()});
  if (present == identity) return;
  // Stored before the attempt, so that broken files are reported once and not at each call. They
  // are tried again when they change again.
  identity = std::move(present);
  try {
    // Frees only this object's hold on the old context: OpenSSL counts references, and open
    // connections have their own.
    context = MakeContext();
  } catch (const Error& error) {
    ERR_clear_error();  // or the next connection would take it for its own
    ReportError(ctx, error);
  }
}
