/*
 * Opens a log file and chooses a reader by the ending of its name; any other ending gets the plain
 * reader, which works directly on the descriptor and closes it when destroyed.
 */
#include "logsource/log_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "foundation/system_facts.h"

namespace {

class PlainFile : public LogFile {
 public:
  explicit PlainFile(int descriptor) : descriptor(descriptor) {}
  ~PlainFile() override { close(descriptor); }

  // An error returns 0 like the end of the file, and only TakeDamage tells them apart. A read that
  // a signal interrupted is repeated.
  size_t Read(char* buffer, size_t size) override {
    ssize_t n;
    do {
      n = read(descriptor, buffer, size);
    } while (n < 0 && errno == EINTR);
    if (n < 0) damage = SystemErrorText(errno);
    if (n <= 0) return 0;
    position += static_cast<uint64_t>(n);
    return static_cast<size_t>(n);
  }

  bool Skip(uint64_t bytes) override {
    // This fails for a pipe, and the caller then has to read instead.
    if (lseek(descriptor, static_cast<off_t>(bytes), SEEK_CUR) < 0) return false;
    position += bytes;
    return true;
  }

  uint64_t GetPosition() const override { return position; }

 private:
  int descriptor;
  uint64_t position = 0;
};

}  // namespace

std::unique_ptr<LogFile> OpenPlainFile(int descriptor) {
  return std::make_unique<PlainFile>(descriptor);
}

sstring DescribeFileState(const struct stat& status) {
  int64_t modified = status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec;
  return std::to_string(status.st_ino) + "_" + std::to_string(status.st_size) + "_" + std::to_string(modified);
}

std::unique_ptr<LogFile> OpenLogFile(const sstring& path, sstring& state) {
  static constexpr struct {
    const char* ending;
    std::unique_ptr<LogFile> (*open)(int descriptor);
  } kinds[] = {{".gz", OpenGzipFile}, {".bz", OpenBzip2File}, {".bz2", OpenBzip2File}, {".zip", OpenZipArchive}};

  int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) return nullptr;
  struct stat status {};
  // Asking the descriptor rather than the path describes the very file that is read, even if
  // another has taken its name meanwhile.
  if (fstat(descriptor, &status) == 0) state = DescribeFileState(status);
  sstring name = path;
  // "ACCESS.GZ" is to count as ".gz" too.
  name = ToLowerASCII(name);
  for (const auto& kind : kinds) {
    if (name.ends_with(kind.ending)) return kind.open(descriptor);
  }
  posix_fadvise(descriptor, 0, 0, POSIX_FADV_SEQUENTIAL);
  return OpenPlainFile(descriptor);
}
