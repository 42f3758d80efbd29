#include <ctime>
#include <set>
#include <utility>

#include "base/digests.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "logs/sources/file_log_source.h"
#include "logs/sources/file_pattern.h"
#include "logs/sources/log_source_type.h"
#include "logs/sources/remote_log_file.h"
#include "logs/sources/seen_data.h"

namespace {

constexpr int64_t nanoseconds = 1'000'000'000;

// Finds the files that a pattern names on a server.
class RemoteFileSearch {
 public:
  RemoteFileSearch(RemoteFileClient& client, const FilePattern& pattern) : client(client), pattern(pattern) {}

  void SearchPattern();
  // All files of a folder, or this file alone where there cannot be others of its name further down.
  bool SearchName(std::string path, bool isOneFile);
  // A link to a file that is taken anyway is left out: the same size and time tell.
  std::vector<ListedFile> TakeFiles();

 private:
  static constexpr size_t longestPath = 4096;  // folders in folders must end somewhere

  void Search(const std::string& directory, bool takesAll);
  void Add(const std::string& path, const RemoteFile& file) {
    (file.isLink ? links : files).push_back({path, file.size, file.modified * nanoseconds});
  }

  RemoteFileClient& client;
  const FilePattern& pattern;
  std::vector<ListedFile> files, links;
  static constexpr size_t mostNames = 1'000'000;
  size_t names = 0;  // of files and folders, seen so far
};

bool RemoteFileSearch::SearchName(std::string path, bool isOneFile) {
  const std::optional<RemoteFile> file = client.Locate(path);
  if (file && file->isDirectory) {
    Search(path.ends_with('/') ? path : path + "/", true);
    return true;
  }
  if (!file || !isOneFile) return false;
  Add(path, *file);
  return true;
}

void RemoteFileSearch::SearchPattern() {
  std::string directory = pattern.directory;
  if (!directory.starts_with('/')) client.Locate(directory);
  Search(directory, false);
}

void RemoteFileSearch::Search(const std::string& directory, bool takesAll) {
  std::vector<RemoteFile> listed = client.ListDirectory(directory);
  names += listed.size();
  if (names > mostNames) client.RaiseUnreadable(pattern.directory, "it has no end");
  for (RemoteFile& file : listed) {
    const std::string path = directory + file.name;
    if (file.isDirectory) {
      if (pattern.inSubdirectories && path.size() < longestPath) Search(path + "/", takesAll);
      continue;
    }
    if (!takesAll && !pattern.Matches(file.name)) continue;
    if (file.isLink || file.modified == 0) {
      const std::optional<RemoteFile> known = client.FindFile(path);
      if (file.isLink && (!known || known->isDirectory)) continue;
      if (known) std::tie(file.size, file.modified) = std::tie(known->size, known->modified);
    }
    Add(path, file);
  }
}

std::vector<ListedFile> RemoteFileSearch::TakeFiles() {
  std::set<std::pair<uint64_t, int64_t>> taken;
  for (const ListedFile& file : files) taken.emplace(file.size, file.modified);
  for (ListedFile& link : links) {
    if (taken.emplace(link.size, link.modified).second) files.push_back(std::move(link));
  }
  return std::move(files);
}

// Files of another machine, by FTP, SFTP or HTTP. Their names begin with that of the server.
class RemoteFileLogSource : public FileLogSource {
 public:
  RemoteFileLogSource(ConfigNode* entry, ReadMode mode)
      : FileLogSource(entry, mode),
        client(CreateRemoteFileClient(entry)),
        server(client->address.GetServerName()),
        pattern(entry, client->address.pathname) {
    client->patience.whenIdle = [this] {
      if (whenIdle) whenIdle();
    };
  }

  std::string GetReadingMessage() override {
    return GetMessageText(ctx, "$lang_messages.MSG_READING_LOG_FILE", {GetAddress(), ""});
  }
  std::string GetProgressLabel() override {
    return GetMessageText(ctx, "$lang_stats.progress.reading_log_file", {current.path});
  }

 protected:
  std::vector<ListedFile> ListFiles() override;
  std::string FindFileState(ListedFile& listed) override;
  std::unique_ptr<LogFile> OpenFile(const ListedFile& listed, std::string& reason) override {
    return OpenRemoteLogFile(ctx, client, GetPath(listed), reason);
  }
  int64_t GetUsualPause() const override { return 3600; }  // the clocks of two machines may differ
  std::string GetAddress() const override {
    const std::string& path = client->address.pathname;
    return server + (path.starts_with('/') ? "" : "/") + path;
  }
  // Web servers have no lists of their files, and a "?" in an address is no wildcard.
  bool IsOneFile() const override {
    return pattern.IsOneFile() ||
           (client->address.scheme.starts_with("http") && !Contains(client->address.pathname, '*'));
  }

 private:
  std::string GetPath(const ListedFile& listed) const { return listed.path.substr(server.size()); }

  const std::shared_ptr<RemoteFileClient> client;
  const std::string server;
  const FilePattern pattern;
};

std::vector<ListedFile> RemoteFileLogSource::ListFiles() {
  RemoteFileSearch search(*client, pattern);
  const bool isName = IsOneFile() || pattern.IsOneName();
  const bool isFound = isName && search.SearchName(client->address.pathname, IsOneFile());
  if (!isFound && !IsOneFile()) search.SearchPattern();
  client->Disconnect();  // it may take hours until the first file is read
  auto found = search.TakeFiles();
  for (ListedFile& file : found) file.path.insert(0, server);
  return found;
}

std::string RemoteFileLogSource::FindFileState(ListedFile& listed) {
  const std::string path = GetPath(listed);
  const std::optional<RemoteFile> file = client->FindFile(path);
  if (!file) return "";
  listed.size = file->size;
  listed.modified = file->modified * nanoseconds;
  // Many small files are alike.
  if (file->size < SeenData::beginningSize || file->modified == 0) return "";
  return ComputeMD5HexOfString(server + path.substr(0, path.rfind('/') + 1) + "\n" + std::to_string(file->size) + "\n" +
                               std::to_string(file->modified));
}

std::unique_ptr<LogSource> CreateRemoteSource(ConfigNode* entry, ReadMode mode) {
  return std::make_unique<RemoteFileLogSource>(entry, mode);
}

}  // namespace

static const LogSourceType ftpType("ftp", CreateRemoteSource);
static const LogSourceType sftpType("sftp", CreateRemoteSource);
static const LogSourceType httpType("http", CreateRemoteSource);
