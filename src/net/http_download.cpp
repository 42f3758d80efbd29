#include "net/http_download.h"

#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/system_facts.h"
#include "base/terminal_text.h"
#include "net/remote_file_client.h"

bool DownloadFileByHTTP(RunContext& ctx, const ServerAddress& address, const std::string& localPath) {
  constexpr int mostAttempts = 10;
  constexpr uint64_t longestFile = 1 << 30;
  const auto client = CreateHttpClient(ctx, address);
  client->patience.ExpectPace();
  std::string buffer(100'000, '\0');
  bool hasAnswered = false;
  for (int attempt = 1;; attempt++) {
    try {
      uint64_t start = 0;
      if (!client->OpenFile(address.pathname, start).empty()) return false;
      hasAnswered = true;
      FileReplacement file(localPath);
      uint64_t size = 0;
      while (const size_t n = client->ReadFile(buffer.data(), buffer.size())) {
        size += n;
        if (size > longestFile) throw PlainError(address.GetServerName() + address.pathname + " has no end");
        file.Write({buffer.data(), n});
      }
      file.Finish();
      return true;
    } catch (const ConnectionLost&) {
      if (!hasAnswered || attempt == mostAttempts) throw;
      SleepMilliseconds(100 * attempt);  // a server that is being restarted needs some seconds
    }
  }
}

std::string RequestStatus(const ServerAddress& address, Certificates accepted) {
  const auto socket = ConnectUnixSocket(address.host, address.port);
  socket->ExpectPace();
  if (address.scheme == "https") {
    const std::string reason = socket->StartTLS(address.host, nullptr, accepted);
    if (!reason.empty()) throw Error("$lang_messages.ERROR_TLS", {address.GetServerName(), reason});
  }
  const std::string path = address.pathname.empty() ? "/" : address.pathname;
  socket->WriteString("GET " + path + " HTTP/1.1\r\nHost: " + address.GetHostAndPort() +
                      "\r\nConnection: close\r\n\r\n");
  return MakePlainLine(socket->ReadLine());
}
