// Newer versions of the library want other functions for reading ahead, which Debian 12 does not have.
#define SSH_SUPPRESS_DEPRECATED

#include <fcntl.h>
#include <libssh/libssh.h>
#include <libssh/sftp.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <future>
#include <thread>
#include <utility>

#include "base/files.h"
#include "base/threads.h"
#include "config/installation.h"
#include "net/remote_file_client.h"

namespace {

class SftpClient : public RemoteFileClient {
 public:
  SftpClient(RunContext& ctx, ServerAddress address) : RemoteFileClient(ctx, std::move(address)) { EnableThreads(); }
  ~SftpClient() override { Disconnect(); }

  void CloseFile() override { isAbandoned = file != nullptr; }
  void Disconnect() override;

 protected:
  void Connect() override;
  bool IsConnected() const override { return sftp != nullptr; }
  std::string FindHome() override;
  std::vector<RemoteFile> ReadDirectory(const std::string& path) override;
  std::optional<RemoteFile> AskForFile(const std::string& path) override;
  std::string RequestFile(const std::string& path, uint64_t& offset) override;
  size_t ReadData(char* buffer, size_t size) override;

 private:
  static constexpr uint32_t blockSize = 32 << 10;  // the most that every server sends at once
  static constexpr size_t mostRequests = 64;       // on their way: a distant server answers late
  static constexpr size_t usualRead = 256 << 10;
  static constexpr size_t sizeOfAnswer = 100;  // around what it says

  enum class End { Done, Closed, Silent };

  void Run(const std::function<void()>& work);
  End AwaitEnd(const std::future<void>& result);
  uint64_t NotePace(size_t more = 0);
  void SetOptions();
  std::string GetFingerprint() const;
  void CheckHostKey();
  void SignIn();
  void CheckRefusal();
  std::string GetError() const { return ssh_get_error(session); }
  static std::string GetKnownHostsFile() { return GetLogAnalysisInfoDirectory() + "ssh_known_hosts"; }

  // --- In the thread of Run
  int SendPassword(int methods);
  bool ReadBlock();
  void DropRequests();
  void FinishFile();

  int connection = -1;                 // that of the session
  std::atomic<uint64_t> answered = 0;  // bytes of the server's answers, in the thread of Run
  uint64_t noted = 0;                  // how many of them NotePace has seen, and when
  std::chrono::steady_clock::time_point lastNote;
  ssh_session session = nullptr;
  sftp_session sftp = nullptr;

  sftp_file file = nullptr;
  bool isAbandoned = false;       // the file is to be closed before anything else is asked
  std::deque<uint32_t> requests;  // of blocks of the file, in their order
  size_t window = 1;              // how many there may be; grows while the file goes on
  uint64_t position = 0;          // behind what was received
  bool hasEnded = false;
  std::string received;
  size_t receivedStart = 0;
};

// The library waits for ever where a server falls silent. So it works in a thread of its own, and closing the
// connection sets it free.
void SftpClient::Run(const std::function<void()>& work) {
  std::packaged_task<void()> task([&] {
    if (isAbandoned) FinishFile();
    work();
  });
  std::future<void> result = task.get_future();
  lastNote = std::chrono::steady_clock::now();
  std::thread worker = StartThread([&task] { task(); });
  End end;
  try {
    end = AwaitEnd(result);
  } catch (...) {
    shutdown(connection, SHUT_RDWR);
    worker.join();
    throw;
  }
  if (end != End::Done) shutdown(connection, SHUT_RDWR);
  worker.join();
  NotePace(sizeOfAnswer);
  result.get();
  if (end == End::Closed) RaiseLost(GetError());
  if (end == End::Silent) RaiseLost(patience.DescribeSilence());
}

// Waits for the thread of Run, as long as there is hope.
SftpClient::End SftpClient::AwaitEnd(const std::future<void>& result) {
  using namespace std::chrono;
  auto lastAnswer = steady_clock::now(), lastOpen = lastAnswer;
  while (result.wait_for(milliseconds(100)) != std::future_status::ready) {
    char next;
    const auto now = steady_clock::now();
    if (NotePace() > 0) lastAnswer = now;
    if (recv(connection, &next, 1, MSG_PEEK | MSG_DONTWAIT) != 0) lastOpen = now;
    if (patience.whenIdle) patience.whenIdle();
    if (now - lastOpen > seconds(1)) return End::Closed;  // the library has had time to see it
    if (now - lastAnswer >= seconds(patience.timeoutSeconds)) return End::Silent;
    if (patience.pace && patience.pace->IsOver()) return End::Silent;
  }
  return End::Done;
}

// Returns how many bytes have come since the last call.
uint64_t SftpClient::NotePace(size_t more) {
  const auto now = std::chrono::steady_clock::now();
  const uint64_t news = answered - noted;
  if (patience.pace) patience.pace->Note(now - lastNote, news + more);
  noted += news;
  lastNote = now;
  return news;
}

void SftpClient::Connect() {
  connection = ConnectToServer();
  const int yes = 1;  // else small questions wait for each other
  setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
  session = ssh_new();
  SetOptions();
  int result = SSH_ERROR;
  Run([&] { result = ssh_connect(session); });
  if (result != SSH_OK) RaiseLost(GetError());
  CheckHostKey();
  SignIn();
  Run([&] {
    sftp = sftp_new(session);
    result = sftp ? sftp_init(sftp) : SSH_ERROR;
  });
  if (result != SSH_OK) RaiseLost(GetError());
}

void SftpClient::SetOptions() {
  const unsigned port = address.port;
  // For where ours has no effect: the agent's connection. Elsewhere ours comes first, also on a busy machine.
  const long timeout = patience.timeoutSeconds + 10L;
  const int libraryConnection = dup(connection);  // which the library closes
  const int no = 0;  // the user's own settings may lead to another server, or run a command
  ssh_options_set(session, SSH_OPTIONS_PROCESS_CONFIG, &no);
  ssh_options_set(session, SSH_OPTIONS_HOST, address.host.c_str());
  ssh_options_set(session, SSH_OPTIONS_PORT, &port);
  ssh_options_set(session, SSH_OPTIONS_TIMEOUT, &timeout);
  ssh_options_set(session, SSH_OPTIONS_FD, &libraryConnection);
  if (!address.username.empty()) ssh_options_set(session, SSH_OPTIONS_USER, address.username.c_str());
  const std::string knownHosts = GetKnownHostsFile();
  if (FileExists(knownHosts)) ssh_options_set(session, SSH_OPTIONS_GLOBAL_KNOWNHOSTS, knownHosts.c_str());
}

std::string SftpClient::GetFingerprint() const {
  ssh_key key = nullptr;
  unsigned char* hash = nullptr;
  size_t size = 0;
  std::string fingerprint;
  if (ssh_get_server_publickey(session, &key) == SSH_OK &&
      ssh_get_publickey_hash(key, SSH_PUBLICKEY_HASH_SHA256, &hash, &size) == SSH_OK) {
    char* text = ssh_get_fingerprint_hash(SSH_PUBLICKEY_HASH_SHA256, hash, size);
    fingerprint = text;
    ssh_string_free_char(text);
  }
  ssh_clean_pubkey_hash(&hash);
  ssh_key_free(key);
  return fingerprint;
}

void SftpClient::CheckHostKey() {
  const std::string fingerprint = GetFingerprint();
  bool isRight = !fingerprint.empty() && fingerprint == address.hostKey;
  bool isUnknown = false;
  if (address.hostKey.empty()) {
    const ssh_known_hosts_e known = ssh_session_is_known_server(session);
    isRight = known == SSH_KNOWN_HOSTS_OK;
    isUnknown = known == SSH_KNOWN_HOSTS_UNKNOWN || known == SSH_KNOWN_HOSTS_NOT_FOUND;
  }
  if (isRight) return;
  const std::string command =
      "ssh-keyscan -p " + std::to_string(address.port) + " " + address.host + " >> " + GetKnownHostsFile();
  Disconnect();
  throw Error(isUnknown ? "$lang_messages.ERROR_SSH_KEY_UNKNOWN" : "$lang_messages.ERROR_SSH_KEY_CHANGED",
              {address.GetServerName(), fingerprint, command});
}

void SftpClient::SignIn() {
  int result = SSH_AUTH_ERROR, methods = 0;
  Run([&] {
    result = ssh_userauth_none(session, nullptr);
    methods = ssh_userauth_list(session, nullptr);
    if (result != SSH_AUTH_DENIED) return;
    result = address.password.empty() ? ssh_userauth_publickey_auto(session, nullptr, nullptr) : SendPassword(methods);
  });
  if (result == SSH_AUTH_SUCCESS) return;
  if (result == SSH_AUTH_ERROR) RaiseLost(GetError());

  char* user = nullptr;
  ssh_options_get(session, SSH_OPTIONS_USER, &user);
  const std::string name = user ? user : "";
  ssh_string_free_char(user);
  Disconnect();
  const char* message =
      address.password.empty() ? "$lang_messages.ERROR_SSH_NO_KEY" : "$lang_messages.ERROR_SSH_PASSWORD";
  throw Error(message, {address.GetServerName(), name});
}

// Once: a server may lock the account when a password is wrong several times. Some servers take it only as the answer
// to a question.
int SftpClient::SendPassword(int methods) {
  if (methods & SSH_AUTH_METHOD_PASSWORD) return ssh_userauth_password(session, nullptr, address.password.c_str());
  int result = ssh_userauth_kbdint(session, nullptr, nullptr);
  for (bool isAnswered = false; result == SSH_AUTH_INFO; result = ssh_userauth_kbdint(session, nullptr, nullptr)) {
    const int questions = ssh_userauth_kbdint_getnprompts(session);
    if (questions > 0 && std::exchange(isAnswered, true)) return SSH_AUTH_DENIED;
    for (int i = 0; i < questions; i++) {
      ssh_userauth_kbdint_setanswer(session, static_cast<unsigned>(i), address.password.c_str());
    }
  }
  return result;
}

// Without a word to the server, which may not listen.
void SftpClient::Disconnect() {
  if (connection >= 0) shutdown(connection, SHUT_RDWR);
  if (file) sftp_close(file);
  if (sftp) sftp_free(sftp);
  if (session) ssh_free(session);
  if (connection >= 0) close(connection);
  connection = -1;
  session = nullptr;
  sftp = nullptr;
  file = nullptr;
  isAbandoned = false;
  requests.clear();
}

std::string SftpClient::FindHome() {
  char* home = nullptr;
  Run([&] { home = sftp_canonicalize_path(sftp, "."); });
  if (!home) RaiseLost(GetError());
  std::string path = home;
  ssh_string_free_char(home);
  return path;
}

static RemoteFile Describe(const sftp_attributes attributes) {
  RemoteFile file;
  if (attributes->name) file.name = attributes->name;
  file.isDirectory = attributes->type == SSH_FILEXFER_TYPE_DIRECTORY;
  file.isLink = attributes->type == SSH_FILEXFER_TYPE_SYMLINK;
  file.size = attributes->size;
  file.modified = attributes->mtime;
  return file;
}

std::vector<RemoteFile> SftpClient::ReadDirectory(const std::string& path) {
  std::vector<RemoteFile> files;
  bool isComplete = false;
  size_t length = 0;
  Run([&] {
    sftp_dir directory = sftp_opendir(sftp, path.c_str());
    if (!directory) return;
    while (sftp_attributes attributes = length > longestListing ? nullptr : sftp_readdir(sftp, directory)) {
      RemoteFile file = Describe(attributes);
      const size_t size = sizeof file + file.name.size();
      answered += size;
      length += size;
      if (attributes->type != SSH_FILEXFER_TYPE_SPECIAL) files.push_back(std::move(file));
      sftp_attributes_free(attributes);
    }
    isComplete = sftp_dir_eof(directory);
    sftp_closedir(directory);
  });
  if (isComplete) return files;
  if (length > longestListing) RaiseUnreadable(path, "the list has no end");
  CheckRefusal();
  RaiseUnreadable(path, GetError());
}

// What the server says of a path is final, all else not.
void SftpClient::CheckRefusal() {
  const int reason = sftp_get_error(sftp);
  if (!ssh_is_connected(session) || reason == SSH_FX_OK || reason == SSH_FX_CONNECTION_LOST) RaiseLost(GetError());
}

std::optional<RemoteFile> SftpClient::AskForFile(const std::string& path) {
  std::optional<RemoteFile> found;
  Run([&] {
    sftp_attributes attributes = sftp_stat(sftp, path.c_str());
    if (!attributes) return;
    found = Describe(attributes);
    sftp_attributes_free(attributes);
  });
  if (!found) CheckRefusal();
  return found;
}

std::string SftpClient::RequestFile(const std::string& path, uint64_t& offset) {
  Run([&] {
    file = sftp_open(sftp, path.c_str(), O_RDONLY, 0);
    if (file) sftp_seek64(file, offset);
  });
  position = offset;
  window = 1;
  received.clear();
  receivedStart = 0;
  if (file) return "";
  CheckRefusal();
  return GetError();
}

// Asks for several blocks before the first one comes.
bool SftpClient::ReadBlock() {
  while (requests.size() < window) {
    const int request = sftp_async_read_begin(file, blockSize);
    if (request < 0) return false;
    requests.push_back(static_cast<uint32_t>(request));
  }
  window = std::min(window * 2, mostRequests);
  const size_t before = received.size();
  received.resize(before + blockSize);
  const int n = sftp_async_read(file, received.data() + before, blockSize, requests.front());
  requests.pop_front();
  received.resize(before + static_cast<size_t>(std::max(0, n)));
  answered += received.size() - before;
  position += received.size() - before;
  if (n > 0 && static_cast<uint32_t>(n) < blockSize) {  // the others have left a gap
    DropRequests();
    sftp_seek64(file, position);
  }
  hasEnded = n == 0;
  return n >= 0;
}

void SftpClient::DropRequests() {
  std::string block(blockSize, '\0');
  for (uint32_t request : requests) sftp_async_read(file, block.data(), blockSize, request);
  requests.clear();
}

void SftpClient::FinishFile() {
  DropRequests();
  sftp_close(file);
  file = nullptr;
  isAbandoned = false;
}

size_t SftpClient::ReadData(char* buffer, size_t size) {
  if (receivedStart == received.size() && file) {
    received.clear();
    receivedStart = 0;
    bool isSound = true;
    hasEnded = false;
    Run([&] {
      while (isSound && !hasEnded && received.size() < usualRead) isSound = ReadBlock();
      if (hasEnded) FinishFile();
    });
    if (!isSound) RaiseLost(GetError());
  }
  const size_t n = received.copy(buffer, size, receivedStart);
  receivedStart += n;
  return n;
}

}  // namespace

std::unique_ptr<RemoteFileClient> CreateSftpClient(RunContext& ctx, ServerAddress address) {
  return std::make_unique<SftpClient>(ctx, std::move(address));
}
