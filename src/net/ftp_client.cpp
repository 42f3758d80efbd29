#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <charconv>
#include <initializer_list>

#include "base/descriptor.h"
#include "base/terminal_text.h"
#include "net/ftp_listing.h"
#include "net/remote_file_client.h"
#include "net/server_responses.h"

class RunContext;

namespace {

// FTP, and with the scheme "ftps" the same inside TLS. Every listing and every file has a connection of its own for the
// data: the server waits for it ("passive"), or makes it itself ("active").
class FtpControlClient : public RemoteFileClient {
 public:
  FtpControlClient(RunContext& ctx, ServerAddress address, bool usePassive)
      : RemoteFileClient(ctx, std::move(address)), usePassive(usePassive) {}
  ~FtpControlClient() override { Disconnect(); }

  void CloseFile() override;
  void Disconnect() override;

 protected:
  void Connect() override;
  bool IsConnected() const override { return control != nullptr; }
  std::string FindHome() override;
  std::vector<RemoteFile> ReadDirectory(const std::string& path) override;
  std::optional<RemoteFile> AskForFile(const std::string& path) override;
  std::string RequestFile(const std::string& path, uint64_t& offset) override {
    return StartTransfer("RETR " + path, offset);
  }
  size_t ReadData(char* buffer, size_t size) override;

 private:
  using Answers = std::initializer_list<std::string_view>;

  std::unique_ptr<PISocket> MakeSocket(int descriptor) const;
  // Sends a command and returns the answer, which must begin with one of the texts.
  std::string Send(const std::string& command, Answers expected);
  std::string ReadAnswer(Answers expected);
  void SignIn();
  void StartTLS(PISocket& socket, const PISocket* first);

  // Begins a transfer by the given command, with the data connection for it. Otherwise returns the refusal.
  std::string StartTransfer(const std::string& command, uint64_t& offset);
  void ConnectForData();
  void ListenForData();
  void AcceptData();

  const bool usePassive;
  std::unique_ptr<PISocket> control;
  std::unique_ptr<PISocket> data;
  Descriptor listener;  // of active connections
  bool isTransferring = false;
  bool owesAnswer = false;  // about a transfer that we have ended
  std::string lastAnswer;   // about one that went to its end
  bool hasMachineListings = false;
};

std::string FtpControlClient::ReadAnswer(Answers expected) {
  const std::string answer = ReadFTPResponse(*control);
  if (answer.empty()) RaiseLost(control->DescribeEnd());
  if (answer.starts_with("421")) RaiseLost(answer);  // the server hangs up
  if (std::ranges::any_of(expected, [&](std::string_view start) { return answer.starts_with(start); })) return answer;
  Disconnect();
  throw Error("$lang_messages.ERROR_UNEXPECTED_SERVER_RESPONSE", {address.GetServerName(), MakePlainLine(answer)});
}

std::string FtpControlClient::Send(const std::string& command, Answers expected) {
  if (std::exchange(owesAnswer, false)) ReadAnswer({"2", "4", "5"});
  if (!control->WriteString(command + "\r\n")) RaiseLost(control->DescribeEnd());
  return ReadAnswer(expected);
}

std::unique_ptr<PISocket> FtpControlClient::MakeSocket(int descriptor) const {
  auto socket = std::make_unique<PISocket>(descriptor);
  static_cast<Patience&>(*socket) = patience;
  return socket;
}

void FtpControlClient::Connect() {
  control = MakeSocket(ConnectToServer());
  ReadAnswer({"220"});
  if (address.scheme == "ftps") {
    Send("AUTH TLS", {"234"});
    StartTLS(*control, nullptr);
  }
  SignIn();
  if (address.scheme == "ftps") {
    Send("PBSZ 0", {"200"});
    Send("PROT P", {"200"});
  }
  Send("TYPE I", {"200"});
  hasMachineListings = Send("FEAT", {"2", "5"}).find(" MLST") != std::string::npos;
}

void FtpControlClient::SignIn() {
  const std::string user = address.username.empty() ? "anonymous" : address.username;
  const std::string password = address.username.empty() ? "korvane@localhost" : address.password;
  std::string answer = Send("USER " + user, {"230", "331", "5"});
  if (answer.starts_with('5')) {
    Disconnect();
    const char* message =
        address.scheme == "ftp" ? "$lang_messages.ERROR_FTP_USER_REFUSED" : "$lang_messages.ERROR_SIGN_IN";
    throw Error(message, {address.GetServerName(), user, MakePlainLine(answer)});
  }
  if (answer.starts_with("230")) return;  // without a password

  // Debug output shows what WriteString writes.
  if (!control->WriteBytes("PASS " + password + "\r\n")) RaiseLost(control->DescribeEnd());
  answer = ReadAnswer({"2", "5"});
  if (answer.starts_with('2')) return;
  Disconnect();
  throw Error("$lang_messages.ERROR_SIGN_IN", {address.GetServerName(), user, MakePlainLine(answer)});
}

void FtpControlClient::StartTLS(PISocket& socket, const PISocket* first) {
  const std::string reason = socket.StartTLS(address.host, first);
  if (reason.empty()) return;
  Disconnect();
  throw Error("$lang_messages.ERROR_TLS", {address.GetServerName(), reason});
}

void FtpControlClient::Disconnect() {
  isTransferring = owesAnswer = false;
  data.reset();
  listener.Close();
  short events;
  if (control && control->IsOpen()) control->TryToSend("QUIT\r\n", events);
  control.reset();
}

// The answer has the folder in quotes: 257 "/home/logs" is the current directory.
std::string FtpControlClient::FindHome() {
  const std::string answer = Send("PWD", {"257", "5"});
  const size_t start = answer.find('"') + 1;
  const size_t end = answer.rfind('"');
  return start > 0 && end > start ? answer.substr(start, end - start) : "/";
}

std::vector<RemoteFile> FtpControlClient::ReadDirectory(const std::string& path) {
  std::string refusal = Send("CWD " + path, {"2", "5"});
  uint64_t offset = 0;
  if (refusal.starts_with('2')) refusal = StartTransfer(hasMachineListings ? "MLSD" : "LIST", offset);
  if (refusal.find("No files") != std::string::npos) return {};  // so some servers say that a folder is empty
  if (!refusal.empty()) RaiseUnreadable(path, refusal);
  std::string listing;
  std::string block(64 << 10, '\0');
  while (size_t n = ReadData(block.data(), block.size())) {
    listing.append(block, 0, n);
    if (listing.size() > longestListing) RaiseUnreadable(path, "the list has no end");
  }
  // "226 Transfer done (but failed to open directory)."
  if (listing.empty() && lastAnswer.find("failed") != std::string::npos) RaiseUnreadable(path, lastAnswer);
  if (hasMachineListings) return ParseMachineListing(listing);
  std::string strangeLine;
  auto files = ParseListing(listing, strangeLine);
  if (!strangeLine.empty()) {
    throw Error("$lang_messages.ERROR_FTP_LISTING", {address.GetServerName() + path, MakePlainLine(strangeLine)});
  }
  return files;
}

std::optional<RemoteFile> FtpControlClient::AskForFile(const std::string& path) {
  RemoteFile file;
  file.name = path;
  const std::string size = Send("SIZE " + path, {"2", "5"});
  if (size.starts_with("213 ")) {
    std::from_chars(size.data() + 4, size.data() + size.size(), file.size);
    const std::string time = Send("MDTM " + path, {"2", "5"});
    if (time.starts_with("213 ")) file.modified = ParseFtpTime(std::string_view(time).substr(4));
    return file;
  }
  file.isDirectory = Send("CWD " + path, {"2", "5"}).starts_with('2');
  // Some servers do not know the first command. Whether there is such a file turns out when it is read.
  const bool isUnknownCommand = size.starts_with("50");
  return file.isDirectory || isUnknownCommand ? std::optional(file) : std::nullopt;
}

std::string FtpControlClient::StartTransfer(const std::string& command, uint64_t& offset) {
  if (usePassive) {
    ConnectForData();
  } else {
    ListenForData();
  }
  if (offset > 0 && !Send("REST " + std::to_string(offset), {"3", "5"}).starts_with('3')) offset = 0;
  const std::string answer = Send(command, {"1", "4", "5"});
  if (!answer.starts_with('1')) {
    data.reset();
    listener.Close();
    return answer;
  }
  isTransferring = true;
  if (!usePassive) AcceptData();
  if (address.scheme == "ftps") StartTLS(*data, control.get());
  return "";
}

// "227 Entering Passive Mode (192,0,2,5,19,137)" stands for port 19 * 256 + 137, "229 ... (|||5001|)" for 5001. Any
// other number is none.
unsigned ReadDataPort(std::string_view answer, bool isIPv6) {
  std::vector<unsigned> numbers;
  const char* const end = answer.data() + answer.size();
  for (const char* at = answer.data() + std::min(answer.find('('), answer.size()); at < end;) {
    unsigned number;
    const auto [next, error] = std::from_chars(at, end, number);
    if (error == std::errc()) numbers.push_back(number);
    at = std::max(next, at + 1);
  }
  if (isIPv6) return numbers.size() == 1 ? numbers[0] : 0;
  return numbers.size() == 6 ? numbers[4] * 256 + numbers[5] : 0;
}

// Only the port comes from the answer: its address may be that of a network behind the server, or anybody's.
void FtpControlClient::ConnectForData() {
  const SocketAddress server = GetRemoteEnd(control->Descriptor());
  const std::string answer = Send(server.isIPv6 ? "EPSV" : "PASV", {"22"});
  const unsigned port = ReadDataPort(answer, server.isIPv6);
  if (port == 0 || port > 65535) {
    Disconnect();
    throw Error("$lang_messages.ERROR_UNEXPECTED_SERVER_RESPONSE", {address.GetServerName(), MakePlainLine(answer)});
  }
  data = MakeSocket(ConnectToPort(server.host, static_cast<uint16_t>(port)));
}

void FtpControlClient::ListenForData() {
  sockaddr_storage own{};
  socklen_t size = sizeof own;
  getsockname(control->Descriptor(), reinterpret_cast<sockaddr*>(&own), &size);
  reinterpret_cast<sockaddr_in&>(own).sin_port = 0;  // any free one; it stands at the same place for IPv6
  listener = Descriptor(socket(own.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (bind(listener.Get(), reinterpret_cast<sockaddr*>(&own), size) != 0 || listen(listener.Get(), 1) != 0) {
    throw PlainError("Couldn't find an available port for FTP data socket");
  }
  SocketAddress place = GetLocalEnd(listener.Get());
  if (place.isIPv6) {
    Send("EPRT |2|" + place.host + "|" + std::to_string(place.port) + "|", {"200"});
  } else {
    std::ranges::replace(place.host, '.', ',');
    Send("PORT " + place.host + "," + std::to_string(place.port / 256) + "," + std::to_string(place.port % 256),
         {"200"});
  }
}

// Anybody may connect to a port: only the server is let in.
void FtpControlClient::AcceptData() {
  const std::string server = GetRemoteEnd(control->Descriptor()).host;
  do {
    if (!WaitForInput(listener.Get(), patience)) RaiseLost("it made no connection for the data");
    data = MakeSocket(accept4(listener.Get(), nullptr, nullptr, SOCK_CLOEXEC));
  } while (!data->IsOpen() || GetRemoteEnd(data->Descriptor()).host != server);
  listener.Close();
}

size_t FtpControlClient::ReadData(char* buffer, size_t size) {
  if (!isTransferring) return 0;
  if (const size_t n = data->Read(buffer, size)) return n;
  if (data->timedOut) RaiseLost(data->DescribeEnd());
  data.reset();
  isTransferring = false;
  // Only the server knows whether that was all.
  lastAnswer = ReadAnswer({"2", "4", "5"});
  if (!lastAnswer.starts_with('2')) RaiseLost(lastAnswer);
  return 0;
}

void FtpControlClient::CloseFile() {
  if (!isTransferring) return;
  data.reset();
  isTransferring = false;
  owesAnswer = true;
}

}  // namespace

std::unique_ptr<RemoteFileClient> CreateFtpClient(RunContext& ctx, ServerAddress address, bool usePassive) {
  return std::make_unique<FtpControlClient>(ctx, std::move(address), usePassive);
}
