/*
 * Puts a look-ahead buffer in front of the reading functions that a kind of file supplies, and
 * opens a file as the text within it. Read, Peek and Skip share that buffer, so bytes that Peek
 * has fetched come again before new ones. OpenLogText relies on this: it peeks at the first bytes,
 * picks an opener by them and hands the file over with nothing lost.
 */
#include "logs/sources/log_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/directories.h"
#include "base/errors.h"
#include "base/system_facts.h"
#include "config/installation.h"
#include "config/permissions.h"

size_t LogFile::Read(char* buffer, size_t size) {
  if (aheadStart == ahead.size()) return ReadData(buffer, size);
  size_t n = ahead.copy(buffer, size, aheadStart);
  aheadStart += n;
  return n < size ? n + ReadData(buffer + n, size - n) : n;
}

std::string_view LogFile::Peek(size_t size) {
  // Drops what Read has given out, so that the kept text starts at index 0 again. This moves the
  // bytes: a view from an earlier Peek must not be used any more.
  ahead.erase(0, std::exchange(aheadStart, 0));
  size_t n = 1;
  for (size_t known = ahead.size(); n > 0 && known < size; known += n) {
    ahead.resize(size);
    n = ReadData(ahead.data() + known, size - known);
    ahead.resize(known + n);
  }
  return std::string_view(ahead).substr(0, size);
}

bool LogFile::Skip(uint64_t bytes) {
  uint64_t known = std::min<uint64_t>(bytes, ahead.size() - aheadStart);
  // With 512 bytes ahead and 2000 to skip, SkipData gets 1488. It comes before aheadStart moves,
  // so that after false the caller can read on from the same place.
  if (bytes > known && !SkipData(bytes - known)) return false;
  aheadStart += known;
  return true;
}

void LogFile::Restart() {
  ahead.clear();
  aheadStart = 0;
  // Must come before RestartData, which may mark the file as incomplete again; StartAnew would
  // wipe that out.
  StartAnew();
  RestartData();
}

namespace {

class PlainFile : public LogFile {
 public:
  explicit PlainFile(int descriptor) : descriptor(descriptor) {}
  ~PlainFile() override { close(descriptor); }

  uint64_t GetPosition() const override { return position; }
  int GetDescriptor() const override { return descriptor; }
  using LogFile::EndEarly;

 protected:
  // What follows a part that could not be read must not be taken for the beginning, or for the rest: a file that has
  // failed gives nothing more.
  size_t ReadData(char* buffer, size_t size) override {
    ssize_t n = 0;
    do {
      if (!hasFailed) n = read(descriptor, buffer, size);
    } while (n < 0 && errno == EINTR);
    if (n < 0) {
      hasFailed = true;
      EndEarly(SystemErrorText(errno));
    }
    if (n <= 0) return 0;
    position += static_cast<uint64_t>(n);
    return static_cast<size_t>(n);
  }

  bool SkipData(uint64_t bytes) override {
    if (lseek(descriptor, static_cast<off_t>(bytes), SEEK_CUR) < 0) return false;
    position += bytes;
    return true;
  }

  void RestartData() override {
    lseek(descriptor, 0, SEEK_SET);
    position = 0;
    if (hasFailed) EndEarly("");
  }

 private:
  int descriptor;
  uint64_t position = 0;
  bool hasFailed = false;
};

// A copy that nobody else sees, and that goes with its descriptor.
std::unique_ptr<LogFile> CopyToTemporaryFile(RunContext& ctx, LogFile& file) {
  const std::string folder = GetLogAnalysisInfoDirectory() + "TempLogs";
  CreateDirectoryPath(folder, true, PermissionsOption(ctx, "security.temporary_profile_permissions"));
  std::string path = folder + "/archive_XXXXXX";
  int descriptor = mkostemp(path.data(), O_CLOEXEC);
  if (descriptor >= 0) unlink(path.c_str());
  // Takes over the descriptor before the copying, so that it is closed when an error is thrown.
  auto copy = std::make_unique<PlainFile>(descriptor);
  std::string block(256 << 10, '\0');
  size_t n;
  bool written = descriptor >= 0;
  while (written && (n = file.Read(block.data(), block.size())) > 0) {
    for (size_t done = 0; written && done < n;) {
      ssize_t part = write(descriptor, block.data() + done, n - done);
      if (part < 0 && errno == EINTR) continue;
      written = part > 0;
      done += written ? static_cast<size_t>(part) : 0;
    }
  }
  if (!written) throw Error("$lang_messages.ERROR_WRITE_FILE", {path, SystemErrorText(errno)});
  // Writing has moved the offset from which the copy will be read.
  lseek(descriptor, 0, SEEK_SET);
  if (!file.IsComplete()) copy->EndEarly(file.TakeDamage());
  return copy;
}

using Opener = std::unique_ptr<LogFile> (*)(std::unique_ptr<LogFile> file);
struct Kind {
  std::string_view firstBytes;
  Opener open;  // null: cannot be read
  const char* name;
};
// No entry's first bytes begin those of another, so the order does not matter. The mark of xz is
// split into two literals because the 7 would else count as part of the hexadecimal escape.
constexpr Kind kinds[] = {
    {"\x1f\x8b", OpenGzipFile, "gzip"},
    {"BZh", OpenBzip2File, "bzip2"},
    {"PK\x03\x04", OpenZipArchive, "zip"},
    {"PK\x05\x06", OpenZipArchive, "zip"},  // an empty one
    {"\xFD"
     "7zXZ",
     nullptr, "xz"},
    {"\x28\xB5\x2F\xFD", nullptr, "zstd"},
    {"\x04\x22\x4D\x18", nullptr, "lz4"},
    {"\x1F\x9D", nullptr, "compress"},
    {"7z\xBC\xAF", nullptr, "7z"},
    {"Rar!", nullptr, "rar"},
};

constexpr size_t firstBlock = 512;  // of a tar archive

bool IsTarArchive(LogFile& file) {
  constexpr size_t markAt = 257;
  std::string_view start = file.Peek(firstBlock);
  // The mark takes the bytes 257 to 261. The size is checked first because substr throws for a
  // start behind the end.
  return start.size() > markAt && start.substr(markAt).starts_with("ustar");
}

}  // namespace

std::unique_ptr<LogFile> OpenPlainFile(const std::string& path) {
  int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) return nullptr;
  posix_fadvise(descriptor, 0, 0, POSIX_FADV_SEQUENTIAL);
  return std::make_unique<PlainFile>(descriptor);
}

std::unique_ptr<LogFile> OpenLogText(RunContext& ctx, std::unique_ptr<LogFile> file, std::string& kind) {
  std::string_view start = file->Peek(firstBlock);
  for (const Kind& known : kinds) {
    if (!start.starts_with(known.firstBytes)) continue;
    kind = known.name;
    if (!known.open) return nullptr;
    if (known.open == OpenZipArchive && file->GetDescriptor() == -1) file = CopyToTemporaryFile(ctx, *file);
    file = known.open(std::move(file));
    // `start` points into the buffer of the file that was just handed over, so the loop must not
    // compare it again.
    break;
  }
  // Looks at the unpacked text: for a tar archive within gzip, `kind` changes from "gzip" to "tar"
  // and the result is null.
  if (!IsTarArchive(*file)) return file;
  kind = "tar";
  return nullptr;
}

std::string DescribeFileState(const struct stat& status) {
  int64_t modified = status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec;
  return std::to_string(status.st_ino) + "_" + std::to_string(status.st_size) + "_" + std::to_string(modified);
}
