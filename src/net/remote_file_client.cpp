#include "net/remote_file_client.h"

#include "base/debug_output.h"
#include "base/terminal_text.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "tasks/task_progress.h"

// A name that leads out of its folder, or that would change a command, is not asked for.
static bool IsPlainName(const std::string& name) {
  return !name.empty() && name != "." && name != ".." && !Contains(name, '/') && !HasControlCharacter(name);
}

// Servers hang up when nobody asks them anything for a while.
template <class Question>
auto RemoteFileClient::Ask(Question question) {
  if (patience.pace && patience.pace->IsOver()) RaiseLost(patience.DescribeSilence());
  if (IsConnected()) {
    try {
      return question();
    } catch (const ConnectionLost&) {
      Disconnect();
    }
  }
  Connect();
  return question();
}

std::optional<RemoteFile> RemoteFileClient::FindFile(const std::string& path) {
  return Ask([&] { return AskForFile(path); });
}

std::optional<RemoteFile> RemoteFileClient::Locate(std::string& path) {
  if (!path.starts_with('/')) {
    std::string inHome = Ask([this] { return FindHome(); });
    if (!inHome.ends_with('/')) inHome += '/';
    inHome += path;
    if (auto file = FindFile(inHome)) {
      path = std::move(inHome);
      return file;
    }
    path.insert(0, "/");
  }
  return FindFile(path);
}

std::string RemoteFileClient::OpenFile(const std::string& path, uint64_t& offset) {
  return MakePlainLine(Ask([&] { return RequestFile(path, offset); }));
}

size_t RemoteFileClient::ReadFile(char* buffer, size_t size) {
  const size_t n = ReadData(buffer, size);
  if (TaskProgress* progress = FindTaskProgress(ctx)) progress->AddDownloadedBytes(n);
  return n;
}

std::vector<RemoteFile> RemoteFileClient::ListDirectory(const std::string& path) {
  auto files = Ask([&] { return ReadDirectory(path); });
  std::erase_if(files, [](const RemoteFile& file) { return !IsPlainName(file.name); });
  return files;
}

std::vector<RemoteFile> RemoteFileClient::ReadDirectory(const std::string&) {
  throw Error("$lang_messages.ERROR_NO_REMOTE_LISTING", {address.GetServerName() + address.pathname});
}

int RemoteFileClient::ConnectToPort(const std::string& host, uint16_t port) {
  std::string reason;
  const int descriptor = ConnectDescriptor(host, port, false, reason, patience);
  if (descriptor >= 0) return descriptor;
  Disconnect();
  throw ConnectionLost("$lang_messages.ERROR_CANT_CREATE_SOCKET", {std::to_string(port), host, reason});
}

void RemoteFileClient::RaiseLost(std::string_view reason) {
  const std::string text = MakePlainLine(reason);  // it may be part of what is closed now
  Disconnect();
  throw ConnectionLost("$lang_messages.ERROR_CONNECTION_LOST", {address.GetServerName(), text});
}

void RemoteFileClient::RaiseUnreadable(const std::string& directory, std::string_view reason) {
  const std::string text = MakePlainLine(reason);  // it may be part of what is closed now
  Disconnect();
  throw Error("$lang_messages.ERROR_READ_DIR_CONTENTS", {address.GetServerName() + directory, text});
}

std::unique_ptr<RemoteFileClient> CreateRemoteFileClient(ConfigNode* entry) {
  RunContext& ctx = entry->GetContext();
  ServerAddress address = ReadServerAddress(entry);
  std::unique_ptr<RemoteFileClient> client;
  if (address.scheme == "sftp") {
    client = CreateSftpClient(ctx, std::move(address));
  } else if (address.scheme.starts_with("http")) {
    client = CreateHttpClient(ctx, std::move(address));
  } else {
    client = CreateFtpClient(ctx, std::move(address), OptionBool(entry, "use_passive", true));
  }
  client->patience.timeoutSeconds = static_cast<unsigned>(std::max(1, OptionInt(entry, "timeout", 60)));
  client->patience.ExpectPace();
  return client;
}
