#pragma once

#include <cstring>
#include <string_view>
#include <vector>

#include "base/mapped_file.h"

// Reads and writes one binary file at any position. Bytes written behind its end are gathered and reach the file in
// large pieces, the last ones with Flush; all others are in the file at once. The file is never longer than what was
// written. One buffer belongs to one thread.
class CachingBuffer {
 public:
  // A file that does not exist is made, also to be read only: it is empty then.
  CachingBuffer(const std::string& path, bool readOnly);
  CachingBuffer(const CachingBuffer&) = delete;
  CachingBuffer& operator=(const CachingBuffer&) = delete;

  // With what was written behind the end of the file.
  uint64_t GetFileSize() const { return file.Size() + tailBytes; }

  // The bytes where they are, good until the next call. Reading behind the end is an error.
  const char* GetBytes(uint64_t position, size_t length) {
    if (position + length <= file.Size()) return file.Data() + position;
    return GetLastBytes(position, length);
  }
  // The same for changing them. Behind the end the file grows; what nobody sets is 0.
  char* GetBytesForWriting(uint64_t position, size_t length) {
    if (readOnly) RaiseReadOnly();
    if (position + length <= file.Size()) return file.Data() + position;
    if (position >= file.Size() && position + length <= file.Size() + tailBytes)
      return tail.data() + (position - file.Size());
    return Extend(position, length);
  }

  void Read(uint64_t position, void* buffer, size_t length) { memcpy(buffer, GetBytes(position, length), length); }
  // From any thread, while nobody writes. False when the bytes cannot be read.
  bool TryRead(uint64_t position, char* buffer, size_t length) const;
  void Write(uint64_t position, const void* buffer, size_t length) {
    memcpy(GetBytesForWriting(position, length), buffer, length);
  }

  // Returns what it has brought to the end of the file, good until the next call.
  std::string_view Flush();
  int GetDescriptor() const { return file.GetDescriptor(); }
  // See MappedFile.
  void ReleaseMemory() const { file.ReleaseMemory(); }
  // Cuts off what lies behind this size. That needs no room on the disk.
  void Truncate(uint64_t size);

 private:
  const char* GetLastBytes(uint64_t position, size_t length);
  char* Extend(uint64_t position, size_t length);
  [[noreturn]] void RaiseReadOnly();

  std::string pathname;
  bool readOnly;
  MappedFile file;
  std::vector<char> tail;  // its first tailBytes follow the end of the file
  size_t tailBytes = 0;
};
