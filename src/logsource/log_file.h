#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <memory>
#include <utility>

#include "foundation/sstring.h"

// One file with log data. The contents of a compressed file (.gz, .bz, .bz2, .zip) are read as if they were the file.
class LogFile {
 public:
  virtual ~LogFile() = default;

  // At most `size` bytes; 0 at the end.
  virtual size_t Read(char* buffer, size_t size) = 0;
  // Why the data ended before its real end, such as "unexpected end of the file"; empty when all is well, and when it
  // was asked before. What lies before the damage was read.
  sstring TakeDamage() { return std::exchange(damage, {}); }
  // Leaves out the next bytes without reading them; false where only reading leads on.
  virtual bool Skip(uint64_t) { return false; }
  // Goes on to the next file of an archive. False after the last one.
  virtual bool OpenNextMember() { return false; }
  // How much has been read of the file as it lies on the disk.
  virtual uint64_t GetPosition() const = 0;

 protected:
  sstring damage;
};

// Null, with the reason in errno, when the file cannot be opened. `state` becomes that of DescribeFileState.
std::unique_ptr<LogFile> OpenLogFile(const sstring& path, sstring& state);

// A text that changes whenever the contents of a file do, and stays when it is renamed.
sstring DescribeFileState(const struct stat& status);

// The kinds of files, for OpenLogFile. They take over the descriptor.
std::unique_ptr<LogFile> OpenPlainFile(int descriptor);
std::unique_ptr<LogFile> OpenGzipFile(int descriptor);
std::unique_ptr<LogFile> OpenBzip2File(int descriptor);
std::unique_ptr<LogFile> OpenZipArchive(int descriptor);
