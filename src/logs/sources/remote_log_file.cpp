#include "logs/sources/remote_log_file.h"

#include <algorithm>

#include "config/messages.h"
#include "logs/sources/log_source.h"

namespace {

class RemoteLogFile : public LogFile {
 public:
  RemoteLogFile(RunContext& ctx, std::shared_ptr<RemoteFileClient> client, const std::string& path)
      : ctx(ctx), client(std::move(client)), path(path) {}
  ~RemoteLogFile() override { client->CloseFile(); }

  // False, with what the server says, when it does not let us read the file, or when it is another one now.
  bool Open(std::string& reason);
  uint64_t GetPosition() const override { return position; }

 protected:
  size_t ReadData(char* buffer, size_t size) override;
  bool SkipData(uint64_t bytes) override;
  void RestartData() override;

 private:
  // What is read again after a break, to see whether it is the same file.
  static constexpr size_t overlap = 1024;
  static constexpr int mostAttempts = 3;

  size_t TryToRead(char* buffer, size_t size);
  std::string ReadFully(uint64_t size);
  void KeepLastBytes(std::string_view text);
  void GiveUp(const std::string& reason);

  RunContext& ctx;
  const std::shared_ptr<RemoteFileClient> client;
  const std::string path;
  uint64_t position = 0;
  std::string lastBytes;  // before the position
  bool isOpen = false;
};

bool RemoteLogFile::Open(std::string& reason) {
  const uint64_t start = position - lastBytes.size();
  uint64_t offset = start;
  reason = client->OpenFile(path, offset);
  if (!reason.empty()) return false;
  isOpen = true;
  for (std::string skipped(1, ' '); offset < start && !skipped.empty(); offset += skipped.size()) {
    skipped = ReadFully(std::min<uint64_t>(start - offset, 1 << 20));
  }
  if (ReadFully(lastBytes.size()) == lastBytes) return true;
  reason = "it was replaced while it was read";
  return false;
}

// Less at the end of the file.
std::string RemoteLogFile::ReadFully(uint64_t size) {
  std::string text(size, '\0');
  size_t done = 0, n = 1;
  for (; n > 0 && done < size; done += n) n = client->ReadFile(text.data() + done, size - done);
  text.resize(done);
  return text;
}

void RemoteLogFile::KeepLastBytes(std::string_view text) {
  lastBytes.append(text.substr(text.size() - std::min(text.size(), overlap)));
  lastBytes.erase(0, lastBytes.size() - std::min(lastBytes.size(), overlap));
}

size_t RemoteLogFile::ReadData(char* buffer, size_t size) {
  for (int attempts = 0; IsComplete();) {
    try {
      return TryToRead(buffer, size);
    } catch (const ConnectionLost& lost) {
      isOpen = false;
      if (++attempts == mostAttempts) {
        GiveUp(GetErrorText(ctx, lost));
      } else {  // a server that is being restarted needs some seconds
        WaitForInput(-1, {client->patience.timeoutSeconds / 20, client->patience.whenIdle});
      }
    }
  }
  return 0;
}

size_t RemoteLogFile::TryToRead(char* buffer, size_t size) {
  std::string reason;
  if (!isOpen && !Open(reason)) {
    GiveUp(reason);
    return 0;
  }
  const size_t n = client->ReadFile(buffer, size);
  position += n;
  KeepLastBytes({buffer, n});
  return n;
}

void RemoteLogFile::GiveUp(const std::string& reason) {
  ReportMissingLogData(ctx, "$lang_messages.MSG_LOG_FILE_BROKE_OFF", {client->address.GetServerName() + path, reason});
  EndEarly("");
}

// A new request costs more time than a short text.
bool RemoteLogFile::SkipData(uint64_t bytes) {
  if (bytes < 1 << 20) return false;
  client->CloseFile();
  isOpen = false;
  position += bytes;
  lastBytes.clear();
  return true;
}

void RemoteLogFile::RestartData() {
  client->CloseFile();
  isOpen = false;
  position = 0;
  lastBytes.clear();
}

}  // namespace

std::unique_ptr<LogFile> OpenRemoteLogFile(RunContext& ctx, std::shared_ptr<RemoteFileClient> client,
                                           const std::string& path, std::string& reason) {
  auto file = std::make_unique<RemoteLogFile>(ctx, std::move(client), path);
  return file->Open(reason) ? std::move(file) : nullptr;
}
