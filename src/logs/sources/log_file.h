#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

class RunContext;

// One file with log data, on this machine or on another one. What is in a compressed file is read as if it were the
// file.
class LogFile {
 public:
  virtual ~LogFile() = default;

  // At most `size` bytes; 0 at the end.
  size_t Read(char* buffer, size_t size);
  // The next bytes, fewer than `size` only at the end. They come again with the next Read, until which the text lives.
  std::string_view Peek(size_t size);
  // Leaves out the next bytes without reading them; false where only reading leads on.
  bool Skip(uint64_t bytes);

  // Begins the file again, or the current one of an archive.
  void Restart();

  // False when the data ended before its real end.
  bool IsComplete() const { return complete; }
  // Why, such as "unexpected end of the file"; empty when all is well, and when the user knows already.
  std::string TakeDamage() { return std::exchange(damage, {}); }

  // Goes on to the next file of an archive. False after the last one.
  virtual bool OpenNextMember() { return false; }
  // The path of the current one in its archive; else empty.
  virtual std::string GetMemberName() const { return {}; }
  virtual bool HasMember(const std::string& /*path*/) const { return false; }
  // How much has been read of the file as it is stored.
  virtual uint64_t GetPosition() const = 0;
  // Whether its text is stored compressed: nobody writes on in such a file.
  virtual bool IsPacked() const { return false; }
  // When the text was written last, in seconds since 1970, where the file knows it better than its folder does; else 0.
  virtual int64_t GetTimeOfText() const { return 0; }
  // The descriptor of a file that can be read in any order; else -1.
  virtual int GetDescriptor() const { return -1; }

 protected:
  virtual size_t ReadData(char* buffer, size_t size) = 0;
  virtual bool SkipData(uint64_t) { return false; }
  virtual void RestartData() = 0;
  void EndEarly(std::string reason) {
    damage = std::move(reason);
    complete = false;
  }
  // For the next file of an archive.
  void StartAnew() {
    damage.clear();
    complete = true;
  }

 private:
  std::string ahead;  // read, but not by Read
  size_t aheadStart = 0;
  std::string damage;
  bool complete = true;
};

// A file of this machine as it is. Null, with the reason in errno, when it cannot be opened.
std::unique_ptr<LogFile> OpenPlainFile(const std::string& path);

// The text of a file: its first bytes tell whether it is compressed, and how. Null for archives that cannot be read;
// `kind` is their name then.
std::unique_ptr<LogFile> OpenLogText(RunContext& ctx, std::unique_ptr<LogFile> file, std::string& kind);

// The kinds of compressed files, for OpenLogText.
std::unique_ptr<LogFile> OpenGzipFile(std::unique_ptr<LogFile> file);
std::unique_ptr<LogFile> OpenBzip2File(std::unique_ptr<LogFile> file);
// The file must have a descriptor.
std::unique_ptr<LogFile> OpenZipArchive(std::unique_ptr<LogFile> file);

// A text that changes whenever the contents of a file do, and stays when it is renamed.
std::string DescribeFileState(const struct stat& status);
