#include <algorithm>
#include <charconv>
#include <cstdio>
#include <ctime>
#include <map>
#include <utility>

#include "base/base64.h"
#include "base/debug_output.h"
#include "base/secrets.h"
#include "base/terminal_text.h"
#include "net/remote_file_client.h"

class RunContext;

namespace {

struct Response {
  int status = 0;
  std::string statusLine;
  std::map<std::string, std::string> headers;  // the names in lower case

  std::string Get(const std::string& name) const {
    auto found = headers.find(name);
    return found == headers.end() ? "" : found->second;
  }
};

// -1 when the text does not begin with a number.
int64_t ParseNumber(std::string_view text, int base = 10) {
  int64_t number = -1;
  std::from_chars(text.data(), text.data() + text.size(), number, base);
  return number;
}

// "Tue, 05 Mar 2024 10:15:00 GMT" in seconds since 1970; 0 when it is no time.
int64_t ParseHttpTime(const std::string& text) {
  tm utc{};
  return strptime(text.c_str(), "%a, %d %b %Y %H:%M:%S GMT", &utc) ? timegm(&utc) : 0;
}

// An address may be written with blanks and accents; on its way it has neither.
std::string EncodePath(std::string_view path) {
  std::string encoded;
  for (unsigned char c : path) {
    char code[4] = {static_cast<char>(c)};
    if (c <= ' ' || c >= 127 || c == '"' || c == '<' || c == '>') std::snprintf(code, sizeof code, "%%%02X", c);
    encoded += code;
  }
  return encoded;
}

// Every request has a connection of its own, which ends with the answer.
class HttpGetClient : public RemoteFileClient {
 public:
  using RemoteFileClient::RemoteFileClient;

  void CloseFile() override { Disconnect(); }
  void Disconnect() override {
    socket.reset();
    hasEnded = true;
  }

 protected:
  void Connect() override {}
  bool IsConnected() const override { return false; }
  std::optional<RemoteFile> AskForFile(const std::string& path) override;
  std::string RequestFile(const std::string& path, uint64_t& offset) override;
  size_t ReadData(char* buffer, size_t size) override;

 private:
  enum class Ending { Length, Chunks, EndOfConnection };
  static constexpr size_t longestHead = 1 << 20;

  // Asks for a range such as "0-0", or for the whole file, also where the server says that it lies now.
  Response Get(const std::string& path, const std::string& range);
  Response Ask(const ServerAddress& place, const std::string& range);
  void SendRequest(const ServerAddress& place, const std::string& range);
  Response ReadHead();
  ServerAddress FollowRedirection(const ServerAddress& place, const std::string& location);
  void CheckAnswer(const std::string& path, const Response& response);
  void StartNextChunk();
  std::string ReadLine();
  bool MayHavePassword(const ServerAddress& place) const;

  std::unique_ptr<PISocket> socket;
  Ending ending = Ending::Length;
  uint64_t left = 0;  // of the answer or of its current chunk
  bool isFirstChunk = true;
  bool hasEnded = true;
};

std::string HttpGetClient::ReadLine() {
  std::string line = socket->ReadLine();
  if (line.empty() && (socket->timedOut || !socket->IsOpen())) RaiseLost(socket->DescribeEnd());
  return line;
}

// It is for the server that it was written for, not for whoever has another port there. Many servers lead from HTTP to
// HTTPS.
bool HttpGetClient::MayHavePassword(const ServerAddress& place) const {
  const bool isSecureTwin = place.scheme == "https" && place.port == 443 && address.port == 80;
  return place.host == address.host && (place.port == address.port || isSecureTwin);
}

Response HttpGetClient::Ask(const ServerAddress& place, const std::string& range) {
  socket = std::make_unique<PISocket>(ConnectToPort(place.host, place.port));
  static_cast<Patience&>(*socket) = patience;
  if (place.scheme == "https") {
    const std::string reason = socket->StartTLS(place.host);
    if (!reason.empty()) throw Error("$lang_messages.ERROR_TLS", {place.GetServerName(), reason});
  }
  SendRequest(place, range);
  return ReadHead();
}

void HttpGetClient::SendRequest(const ServerAddress& place, const std::string& range) {
  std::string request = "GET " + EncodePath(place.pathname) + " HTTP/1.1\r\nHost: " + place.GetHostAndPort();
  request += "\r\nUser-Agent: Korvane\r\nAccept-Encoding: identity\r\nConnection: close\r\n";
  if (!range.empty()) request += "Range: bytes=" + range + "\r\n";
  DebugLine(Debug::Connections, "Sent request: ", request);
  if (!address.username.empty() && MayHavePassword(place)) {
    request += "Authorization: Basic " + EncodeBase64(address.username + ":" + address.password) + "\r\n";
  }
  if (!socket->WriteBytes(request + "\r\n")) RaiseLost(socket->DescribeEnd());
}

Response HttpGetClient::ReadHead() {
  size_t length = 0;
  const auto readLine = [&] {
    std::string line = ReadLine();
    length += line.size() + 1;
    if (length > longestHead) RaiseLost("its answer has no end");
    return line;
  };
  Response response;
  do {
    response = {};
    response.statusLine = MakePlainLine(readLine());
    response.status = static_cast<int>(ParseNumber(response.statusLine.substr(response.statusLine.find(' ') + 1)));
    for (std::string line = readLine(); !line.empty(); line = readLine()) {
      const size_t colon = std::min(line.find(':'), line.size());
      const size_t value = std::min(line.find_first_not_of(" \t", colon + 1), line.size());
      response.headers[ToLowerASCII(line.substr(0, colon))] = line.substr(value);
    }
  } while (response.status / 100 == 1);  // "wait"
  return response;
}

ServerAddress HttpGetClient::FollowRedirection(const ServerAddress& place, const std::string& location) {
  ServerAddress next = place;
  std::string target = location.substr(0, location.find('#'));
  if (target.starts_with("//")) target.insert(0, place.scheme + ":");
  bool isValid = true;
  if (target.find("://") < target.find('?')) {
    next.pathname = "/";
    isValid = ParseLogSourceURL(target, next) && next.scheme.starts_with("http");
  } else {
    next.pathname = target.starts_with('/') ? target : place.pathname.substr(0, place.pathname.rfind('/') + 1) + target;
  }
  const bool becomesUnsafe = place.scheme == "https" && next.scheme != "https";
  if (isValid && !becomesUnsafe) return next;
  throw Error("$lang_messages.ERROR_HTTP_ANSWER",
              {place.GetServerName() + place.pathname, "Location: " + MakePlainLine(HideAddressPassword(location))});
}

Response HttpGetClient::Get(const std::string& path, const std::string& range) {
  constexpr int mostRedirections = 5;
  ServerAddress place = address;
  place.pathname = path;
  Response response = Ask(place, range);
  for (int i = 0; i < mostRedirections && response.status / 100 == 3 && !response.Get("location").empty(); i++) {
    place = FollowRedirection(place, response.Get("location"));
    response = Ask(place, range);
  }
  // The server may be overloaded, or start just now.
  if (response.status / 100 == 5) RaiseLost(response.statusLine);

  const int64_t length = ParseNumber(response.Get("content-length"));
  const bool hasChunks = ToLowerASCII(response.Get("transfer-encoding")).ends_with("chunked");
  ending = hasChunks ? Ending::Chunks : length >= 0 ? Ending::Length : Ending::EndOfConnection;
  left = ending == Ending::Length ? static_cast<uint64_t>(length) : 0;
  isFirstChunk = true;
  hasEnded = false;
  return response;
}

// A folder's index and a sign-in page come like any file.
void HttpGetClient::CheckAnswer(const std::string& path, const Response& response) {
  const std::string place = address.GetServerName() + path;
  if (response.status == 401) {
    const std::string_view user = address.username.empty() ? "(none)" : std::string_view(address.username);
    throw Error("$lang_messages.ERROR_SIGN_IN", {place, user, response.statusLine});
  }
  if (response.status / 100 != 2) throw Error("$lang_messages.ERROR_HTTP_ANSWER", {place, response.statusLine});
  const std::string file = ToLowerASCII(path.substr(0, path.find('?')));
  const bool isPage = ToLowerASCII(response.Get("content-type")).starts_with("text/html");
  if (isPage && !file.ends_with(".htm") && !file.ends_with(".html")) {
    throw Error("$lang_messages.ERROR_HTTP_WEB_PAGE", {place});
  }
}

std::optional<RemoteFile> HttpGetClient::AskForFile(const std::string& path) {
  const Response response = Get(path, "0-0");
  Disconnect();
  if (response.status == 404 || response.status == 410) return {};
  RemoteFile file;
  file.name = path;
  file.modified = ParseHttpTime(response.Get("last-modified"));
  if (response.status == 416) return file;  // it is empty
  CheckAnswer(path, response);
  // "bytes 0-0/12345" where a part was sent
  const std::string range = response.Get("content-range");
  const std::string size = response.status == 206 ? range.substr(range.find('/') + 1) : response.Get("content-length");
  file.size = static_cast<uint64_t>(std::max<int64_t>(0, ParseNumber(size)));
  return file;
}

std::string HttpGetClient::RequestFile(const std::string& path, uint64_t& offset) {
  const Response response = Get(path, offset > 0 ? std::to_string(offset) + "-" : "");
  if (response.status == 416) {  // nothing is there, or not any more
    Disconnect();
    return "";
  }
  if (response.status == 404 || response.status == 410) return response.statusLine;
  CheckAnswer(path, response);
  if (response.status != 206) offset = 0;
  return "";
}

void HttpGetClient::StartNextChunk() {
  if (!std::exchange(isFirstChunk, false)) ReadLine();  // the end of the one before
  const int64_t size = ParseNumber(ReadLine(), 16);
  if (size < 0) RaiseLost("it sends no chunks, as it said");
  left = static_cast<uint64_t>(size);
}

size_t HttpGetClient::ReadData(char* buffer, size_t size) {
  if (hasEnded) return 0;
  if (left == 0 && ending == Ending::Chunks) StartNextChunk();
  if (left == 0 && ending != Ending::EndOfConnection) {
    Disconnect();
    return 0;
  }
  if (ending != Ending::EndOfConnection) size = std::min<uint64_t>(size, left);
  const size_t n = socket->Read(buffer, size);
  if (n == 0 && (socket->timedOut || ending != Ending::EndOfConnection)) RaiseLost(socket->DescribeEnd());
  if (n == 0) Disconnect();
  left -= std::min<uint64_t>(left, n);
  return n;
}

}  // namespace

std::unique_ptr<RemoteFileClient> CreateHttpClient(RunContext& ctx, ServerAddress address) {
  return std::make_unique<HttpGetClient>(ctx, std::move(address));
}
